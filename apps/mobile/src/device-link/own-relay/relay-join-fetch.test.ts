/*
 * Checks against a real local HTTP server that the time limit covers the body of an answer, not
 * just its headers.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { fetchRelayInfo } from '../client/self-hosted/relay-pairing'
import { createRelayJoinFetch } from './relay-join-fetch'

test('a server that never ends its answer is given up in time', async () => {
  // Sends the status and one brace, and never calls end, so reading the body can't finish by
  // itself.
  const server = createServer((_request, response) => void response.writeHead(200).write('{'))
  onTestFinished(() => {
    server.closeAllConnections()
    server.close()
  })
  // Port 0 lets the system choose a free one.
  await new Promise<void>((resolve) => server.listen(0, resolve))
  const origin = `http://localhost:${(server.address() as AddressInfo).port}`
  await expect(fetchRelayInfo(createRelayJoinFetch(100), origin)).rejects.toMatchObject({ code: 'UNREACHABLE' })
})
