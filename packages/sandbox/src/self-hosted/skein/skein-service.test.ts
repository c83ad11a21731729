/*
 * Runs the peer network on a real HTTP server with an in-memory state and real links as its
 * devices. `startNetwork` builds it and registers the cleanup, `join` admits a device at the relay
 * and makes its link, and `steer` calls the control routes that make the network misbehave. The
 * tests cover presence and removal, a directory that lies, proofs used twice, access to media, and
 * enrollment with a key that didn't join.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { SkeinLink } from 'computer/skein/skein-link'
import { systemClock } from 'tamber-shared/clock'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { createRelaySigningKey } from 'tamber-shared/own-relay/relay-certificates'
import { uploadNativeMedia } from 'tamber-shared/skein/client/media-upload'
import type { UplinkWebSocket } from 'tamber-shared/skein/uplink'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { createDevices } from '../../cloud/devices/devices.ts'
import { startHttpServer } from '../../server/http-server.ts'
import { Router } from '../../server/router.ts'
import { openState } from '../../state.ts'
import { createMembers } from '../members.ts'
import { relayCrypto } from '../relay-crypto.ts'
import { createSkeinService } from './skein-service.ts'

/** The network alone, with devices that the relay's owner let in. */
async function startNetwork() {
  const folder = mkdtempSync(join(tmpdir(), 'skein-'))
  const state = openState(':memory:')
  const members = createMembers(state, systemClock, 'ada')
  const devices = createDevices(state, systemClock)
  const people = { accountId: 'ada', ownerName: 'Ada', origin: () => '' }
  const options = { state, clock: systemClock, members, devices, folder, askOwner() {}, ...people }
  const service = createSkeinService(options)
  const router = new Router()
  service.addRoutes(router)
  const server = await startHttpServer({ port: 0, router, onUpgrade: service.upgrade })
  const origin = `http://localhost:${server.port}`
  // The service goes first, which cuts its sockets before the server is closed; the folder goes
  // last, when nothing uses it.
  onTestFinished(async () => {
    service.close()
    await server.close()
    rmSync(folder, { recursive: true })
  })

  // Owner is the default role because enrollment compares a member's key with the one that joined
  // the relay. The relay key made here is not the link's, so a plain member would be refused.
  function admit(deviceId: string, role: 'owner' | 'member' = 'owner') {
    const { credential } = members.admit(deviceId, createRelaySigningKey(relayCrypto), role)
    const { networkId, rootPublicKey } = service
    const authorization = `ZephynRelay ${credential}`
    // The name fills up to 32 characters: `desk` gets 28 dots. The same name thus gives the same
    // keys in each run.
    const seed = Buffer.from(deviceId.padEnd(32, '.')).toString('base64url')
    const membership = { baseUrl: () => origin, networkId, rootPublicKey, accountId: 'ada', name: deviceId }
    const link = new SkeinLink(
      { ...membership, deviceId, seed, authorization },
      { createWebSocket: (url, headers) => new WebSocket(url, { headers }) as unknown as UplinkWebSocket },
    )
    // The listeners are attached before the hello is sent, so nothing that answers it is missed.
    const connect = () => {
      const connection = link.connect()
      onTestFinished(() => connection.close())
      const heard: DeviceLinkEnvelope[] = []
      const closed = vi.fn()
      connection.onEnvelope((envelope) => heard.push(envelope))
      connection.onClose(closed)
      const payload = { deviceName: deviceId, remoteControlEnabled: true, capabilities: [] }
      connection.send({ v: 1, kind: 'hello', payload })
      return { connection, heard, closed }
    }
    return { link, connect, authorization }
  }
  const steer = (path: string, body: object) =>
    fetch(`${origin}/__sandbox/skein/${path}`, { method: 'POST', body: JSON.stringify(body) })
  return { origin, members, join: admit, steer }
}

test('devices meet, and one that is put out hears so at once and is not let in again', async () => {
  const { join, members } = await startNetwork()
  const [desk, phone] = [join('desk').connect(), join('phone').connect()]
  // Matches an envelope by its device and online state and leaves the rest open.
  const isThere = (deviceId: string) =>
    expect.objectContaining({ payload: expect.objectContaining({ deviceId, online: true }) })
  // Both have to see each other before the call below, since a frame to a device without a socket
  // is lost.
  await vi.waitFor(() => expect(phone.heard).toContainEqual(isThere('desk')))
  await vi.waitFor(() => expect(desk.heard).toContainEqual(isThere('phone')))
  phone.connection.send({ v: 1, kind: 'invoke', id: 'i1', dst: 'desk', payload: 'basil' })
  // The phone sent no `src`; the desk learns the sender all the same.
  await vi.waitFor(() => expect(desk.heard.at(-1)).toMatchObject({ id: 'i1', src: 'phone', payload: 'basil' }))
  members.dismiss('phone')
  // 4410 is the code with which the uplinks close the socket of a device that is no longer
  // admitted.
  await vi.waitFor(() => expect(phone.closed).toHaveBeenCalledWith(4410, ''))
})

test('a network that lies about its devices is believed by nobody', async () => {
  const { join, steer } = await startNetwork()
  const desk = join('desk').connect()
  await vi.waitFor(() => expect(desk.heard.length).toBeGreaterThan(0))
  // The lie starts after the desk is in and before the phone joins, so the phone's first directory
  // is already a false one.
  await steer('lie', { lies: true })
  const phone = join('phone')
  const { closed } = phone.connect()
  await vi.waitFor(() => expect(closed).toHaveBeenCalled())
  // The phone is turned away at its connection and again when it asks for the directory over HTTP:
  // both ways check what the network says.
  const { client } = await phone.link.open()
  await expect(client.directory()).rejects.toThrow('UNTRUSTED_DIRECTORY')
})

test('a request counts once, for whoever signed it, and an object opens to its two ends alone', async () => {
  const { join, origin } = await startNetwork()
  const [desk, phone, other] = await Promise.all(['desk', 'phone', 'other'].map((id) => join(id).link.open()))
  // `open` may yield nothing, so this also narrows the types for the lines below.
  if (!desk || !phone || !other) throw new Error('not enrolled')
  // Signed once and sent three times, which is the point of the test.
  const authorization = await phone.client.header('GET', '/api/skein/directory')
  const ask = async (path = '/api/skein/directory') =>
    (await fetch(origin + path, { headers: { authorization } })).status
  // The order matters. The query changes the signed path, so the first is refused without using up
  // the nonce; the second is the proof's first valid use; the third repeats it.
  expect([await ask('/api/skein/directory?x'), await ask(), await ask()]).toEqual([401, 200, 401])

  const recipient = { id: 'desk', transportKey: desk.client.identity.transportKey }
  const source = { size: 3, read: async () => new Uint8Array([1, 2, 3]) }
  const { id } = await uploadNativeMedia(phone.client, phone.signer, recipient, source)
  // A refused read is turned into its status, so all three results can be compared in one list.
  const read = ({ client }: typeof desk) =>
    client.withMediaResponse(id, 'bytes=0-9', async ({ status }) => status).catch((error) => error.status)
  // The recipient and the sender may read. A third device gets 404, which doesn't tell it that the
  // object exists.
  expect([await read(desk), await read(phone), await read(other)]).toEqual([206, 206, 404])
  // Knowing the id is not enough to write to an object either.
  await expect(other.client.putMediaChunk(id, 0, new Uint8Array(1))).rejects.toThrow('SKEIN_MEDIA_REQUEST_FAILED')
})

test('a phone’s credential alone, which others in the Wi-Fi may have read, gives no place in the network', async () => {
  const { join } = await startNetwork()
  // As a member, the phone is held to the key that joined the relay, and its link signs with
  // another one.
  await expect(join('phone', 'member').link.open()).rejects.toThrow('SKEIN_IDENTITY_MISMATCH')
})
