/*
 * Pairs a test phone with a relay and can place a TCP proxy between the two. The proxy's origin
 * takes the place of the relay's, and both directions pass through one `operator` object. Pairing
 * reads the relay's id, makes a key and a proof for the join link, submits them, and has the
 * owner's side approve through the sandbox control. The returned route and signing data are what a
 * caller needs to save the relay.
 */
import { connect, createServer } from 'node:net'
import { parseRelayJoinLink, type RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { expect, onTestFinished } from 'vitest'
import { httpRequest } from '@/platform/network/http'
import { createSandboxControl } from '../../../../../../packages/sandbox/src/control-client.ts'
import { mobileRelayAuthCrypto } from '../../client/self-hosted/relay-auth-crypto'
import {
  acceptRelayDeviceCert,
  createRelayJoinIdentity,
  fetchRelayInfo,
  submitRelayPairRequest,
  waitForRelayApproval,
} from '../../client/self-hosted/relay-pairing'

/** Whoever runs the relay's machine: hears every byte, and may change what goes to the phone. */
export async function listenIn(origin: string) {
  // The caller gets this same object, so an `alter` replaced in the middle of a test applies from
  // the next chunk on.
  const operator = { heard: '', alter: (text: string) => text }
  const server = createServer({ noDelay: true }, (phone) => {
    const relay = connect({ port: Number(new URL(origin).port), host: '127.0.0.1', noDelay: true })
    phone.on('data', (data) => {
      operator.heard += data.toString('latin1')
      relay.write(data)
    })
    // What comes from the phone is masked by its WebSocket; what goes there is not.
    relay.on('data', (data) => {
      // Latin-1 maps each byte to one character and back, so binary frames survive the trip
      // through a string, where UTF-8 would replace invalid bytes. `alter` sees chunks as TCP
      // delivers them: a text it looks for may be split over two.
      const text = data.toString('latin1')
      operator.heard += text
      phone.write(Buffer.from(operator.alter(text), 'latin1'))
    })
    for (const [one, other] of [
      [phone, relay],
      [relay, phone],
    ] as const) {
      // When either side goes, the other goes too, so the phone notices a lost relay. The error
      // listener also keeps a socket error from ending the process as an uncaught one.
      one.on('close', () => other.destroy())
      one.on('error', () => other.destroy())
    }
  })
  // Port 0 lets the system pick a free one, which `address()` knows only after listening has
  // begun.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  onTestFinished(() => void server.close())
  return { operator, origin: `http://127.0.0.1:${(server.address() as { port: number }).port}` }
}

async function join(link: RelayJoinLink, deviceId: string, decide: () => Promise<void>) {
  const { relayId, name } = await fetchRelayInfo(httpRequest, link.baseUrl)
  const { seed, publicKey, proof } = createRelayJoinIdentity(mobileRelayAuthCrypto, link, relayId, deviceId)
  const device = { deviceId, deviceName: 'Phone', platform: 'android', appVersion: '1.0.0' }
  const fields = { ...device, accountUserId: 'ada', publicKey, proof }
  const ticket = await submitRelayPairRequest(httpRequest, link, fields)
  expect(ticket.verifyCode).toMatch(/^\d{4}$/)
  // Both have to run together: the approval comes only through `decide`, so waiting for it first
  // would never get that far.
  const [{ credential, cert }] = await Promise.all([waitForRelayApproval(httpRequest, link, ticket), decide()])
  acceptRelayDeviceCert(mobileRelayAuthCrypto, link, { relayId, deviceId, publicKey, cert })
  const signing = { deviceId, ownerPublicKey: link.ownerPublicKey, seed }
  return { relayId, name, baseUrl: link.baseUrl, credential, signing }
}

/** A phone that the relay's owner lets in. */
export async function joinAsPhone(origin: string) {
  const owner = createSandboxControl(origin)
  const link = parseRelayJoinLink(await owner.createJoinLink()) as RelayJoinLink
  return join(link, crypto.randomUUID(), async () => {
    // Takes the first request in the list, so no other phone should be waiting at this relay.
    const [request] = await owner.pairings()
    await owner.decidePairing(request?.id as string, true)
  })
}
