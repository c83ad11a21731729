/*
 * Starts a relay that is open to the network and asks it through the address in its join link: the
 * relay info must answer, the owner's routes must refuse.
 */
import { createHost } from 'computer/create-host'
import { parseRelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { expect, onTestFinished, test } from 'vitest'
import { createSandboxControl } from '../control-client.ts'
import { startSelfHostedRelay } from './self-hosted-relay.ts'

test('neighbours reach the relay by the link, and can’t steer it', async () => {
  const relay = await startSelfHostedRelay({ port: 0, accountId: 'ada', createHost, inNetwork: true })
  onTestFinished(() => relay.close())
  const link = parseRelayJoinLink(await createSandboxControl(relay.origin).createJoinLink())
  const ask = async (path: string, method = 'GET') => (await fetch(link?.baseUrl + path, { method })).status
  expect(await ask('/api/device-link/relay/info')).toBe(200)
  // A machine without a network is its own neighbour.
  if (link?.baseUrl.includes('127.0.0.1')) return
  // The join link above came from one of these same routes, asked for through relay.origin; here
  // only the address differs.
  expect([await ask('/__sandbox/pairings'), await ask('/__sandbox/join-links', 'POST')]).toEqual([403, 403])
})
