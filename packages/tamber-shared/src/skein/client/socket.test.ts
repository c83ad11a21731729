/*
 * These tests run real sockets against an in-memory network and a fake clock, so reconnecting and
 * dialling are checked to the millisecond. A test certifies devices, lists them in the directory,
 * opens a socket for each and greets; after that it sends envelopes with say() and reads what came
 * back with of(), refusals() and sees(). Sends, dials and closes finish in later microtasks or
 * timers, so a test settles before it looks at their outcome. The last test leaves the network
 * aside and feeds bytes straight into Frames.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MAX_FRAME_BYTES } from '../../protocol.ts'
import { sharedTaskHostPeer } from '../../sharing/scoped-peers.ts'
import { utf8 } from '../encodings.ts'
import { encodeFrame, Frames } from './frames.ts'
import { type TestDevice, TestNetwork } from './testing/test-network.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
/**
 * Even settle() with 0 ms does work: it runs the timers that are due now and lets pending promises
 * and microtasks finish, and the test channels deliver by microtask.
 */
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)
const open = { protocolVersion: 1, appVersion: '1', controllerName: 'Phone' }

/**
 * Both certificates are listed before either socket opens, so each device finds the other in its
 * first directory. The computer greets with remote control on and the phone with it off, which
 * decides who may send an invoke to whom.
 */
async function phoneAndComputer(phoneId = 'a-phone', computerId = 'b-computer') {
  const network = new TestNetwork()
  const certificates = [network.certify(phoneId), network.certify(computerId)] as const
  for (const { certificate } of certificates) network.list(certificate)
  const [phone, computer] = await Promise.all(certificates.map(({ certificate }) => network.open(certificate)))
  ;(computer as TestDevice).greet(true)
  ;(phone as TestDevice).greet()
  await settle()
  return { network, phone: phone as TestDevice, computer: computer as TestDevice, certificates }
}

test('devices talk past a service that is gone, and find each other again when their channel breaks', async () => {
  const { network, phone, computer } = await phoneAndComputer()
  expect([phone.sees('b-computer'), computer.sees('a-phone')]).toEqual([true, true])

  // From here on nothing can pass through the service: its uplinks are closed and new attempts
  // fail. Whatever still arrives has come over the channel between the two devices.
  network.isServiceThere = false
  network.closeUplinks(1006)
  phone.say({ kind: 'link-open', id: 'one', dst: 'b-computer', payload: open })
  await settle()
  expect(computer.of('link-open')).toMatchObject([{ id: 'one', src: 'a-phone' }])
  computer.say({ kind: 'link-accept', id: 'one', dst: 'a-phone', payload: { appVersion: '1', allowlistHash: '' } })
  await settle()
  expect(phone.of('link-accept')).toMatchObject([{ id: 'one', src: 'b-computer' }])

  // This request is still unanswered when the channel breaks, so it is refused. Request 'one' was
  // accepted before and must not show up among the refusals.
  phone.say({ kind: 'link-open', id: 'lost', dst: 'b-computer', payload: open })
  network.breakChannels()
  await settle(1)
  expect([phone.sees('b-computer'), phone.refusals()]).toEqual([false, ['lost DEVICE_OFFLINE']])
  // The service is still away here, so the devices find each other by dialling again from the
  // roster they already hold.
  await settle(500)
  expect(phone.sees('b-computer')).toBe(true)
})

test('an uplink that died without a word gives way to a new one once there is reason to doubt it', async () => {
  const { network, phone } = await phoneAndComputer()
  const before = network.attempts
  network.breakChannels()
  await settle(500)
  // A broken channel alone costs no new uplink: silentMs is still 0, well below the ten seconds at
  // which the socket starts to doubt it.
  expect([phone.sees('b-computer'), network.attempts - before]).toEqual([true, 0])
  network.silence()
  await phone.socket.wake()
  expect(network.attempts - before).toBe(1)
  network.breakChannels()
  await settle(500)
  // The first attempt was the phone's, made by wake(), and its new uplink starts with silentMs 0.
  // The computer's old uplink still reports 60,000 ms, so losing the channel makes the computer
  // renew too, which gives 2.
  expect([phone.sees('b-computer'), network.attempts - before]).toEqual([true, 2])
})

test('when both dial at once they keep one channel, and a device taken off the network is gone at once', async () => {
  const { network, phone, computer } = await phoneAndComputer('b-phone', 'a-computer')
  network.breakChannels()
  await settle(1)
  const dialled = network.dials
  phone.say({ kind: 'link-open', id: 'mine', dst: 'a-computer', payload: open })
  computer.say({ kind: 'push', dst: 'b-phone', payload: { channel: 'x', payload: 1 } })
  await settle(1_000)
  // Both dials must really have happened, otherwise the test would not show that two crossing
  // dials end in one channel with each message delivered once.
  expect(network.dials - dialled).toBe(2)
  expect([phone.sees('a-computer'), computer.of('link-open').length, phone.of('push').length]).toEqual([true, 1, 1])

  network.remove('a-computer')
  await settle()
  expect(phone.sees('a-computer')).toBe(false)
  // No settling is needed before the refusal: the roster no longer authorizes the target, so
  // route() rejects within the same call.
  phone.say({ kind: 'invoke', id: 'late', dst: 'a-computer', payload: { channel: 'x', args: [] } })
  expect(phone.refusals()).toEqual(['late DEVICE_OFFLINE'])
})

test('a phone that died without a word is let in again at once', async () => {
  const { network, computer, certificates } = await phoneAndComputer()
  // The first phone socket is never closed. The restarted one has the same device id and transport
  // key, so the computer has to give up a channel that still looks alive.
  const restarted = await network.open(certificates[0].certificate)
  restarted.greet()
  await settle()
  expect(restarted.sees('b-computer')).toBe(true)
  computer.say({ kind: 'push', dst: 'a-phone', payload: { channel: 'x', payload: 1 } })
  await settle()
  expect(restarted.of('push')).toHaveLength(1)
})

test('what can’t be sent is refused to its sender, and a phone takes no orders', async () => {
  const { phone, computer } = await phoneAndComputer()
  const sharedTask = { sharedTaskId: 't', target: { role: 'host' as const } }
  const payload = { channel: 'x', args: [] }
  // Neither socket was opened as scoped and the phone has no delegation, so an envelope that names
  // a shared task is turned down before a target is looked up.
  phone.say({ kind: 'invoke', id: 'scoped', dst: 'b-computer', sharedTask, payload })
  phone.say({ kind: 'invoke', id: 'stranger', dst: 'c-nobody', payload })
  phone.say({ kind: 'ping' })
  // The channel is up and the phone is known, yet it greeted without remote control, so the
  // computer gets REMOTE_DISABLED and the phone's client never hears of the invoke.
  computer.say({ kind: 'invoke', id: 'order', dst: 'a-phone', payload })
  await settle()
  expect(phone.refusals()).toEqual(['scoped FORBIDDEN', 'stranger DEVICE_OFFLINE'])
  expect(phone.of('pong')).toEqual([{ v: 1, kind: 'pong' }])
  expect([computer.refusals(), phone.of('invoke')]).toEqual([['order REMOTE_DISABLED'], []])
})

test('a device that is still being dialled holds back 64 messages; they arrive in order or are all refused', async () => {
  const network = new TestNetwork()
  const [phone, computer] = [network.certify('b-phone').certificate, network.certify('a-computer').certificate]
  for (const certificate of [phone, computer]) network.list(certificate)
  const device = await network.open(phone)
  device.greet()
  const send = () => {
    for (let id = 0; id < 65; id++)
      device.say({ kind: 'invoke', id: `${id}`, dst: 'a-computer', payload: { channel: 'x', args: [] } })
  }
  send()
  await settle()
  const offline = Array.from({ length: 64 }, (_, id) => `${id} DEVICE_OFFLINE`)
  // Message 64 is the 65th and is refused at once, so it comes first. The 64 held ones follow in
  // order when the dial fails, as the computer has no socket yet.
  expect(device.refusals()).toEqual(['64 BACKPRESSURE', ...offline])
  const other = await network.open(computer)
  other.greet(true)
  // The same ids are used again. That works because a refused request is forgotten, which leaves
  // room for another 64.
  send()
  await settle()
  expect(other.of('invoke').map(({ id }) => id)).toEqual(Array.from({ length: 64 }, (_, id) => `${id}`))
})

test('without its service a socket opens from what it knew, tries ever more rarely, and ends when it was removed', async () => {
  const network = new TestNetwork()
  const { certificate } = network.certify('a-phone')
  network.isServiceThere = false
  // With neither service nor cached directory there is no device to reach, so opening fails with
  // the service's own error.
  await expect(network.open(certificate)).rejects.toThrow('SKEIN_SOCKET_ERROR')
  const known = { certificate, name: '', online: false, remoteControlEnabled: false, capabilities: [] }
  const device = await network.open(certificate, { cachedDirectory: [known], directoryExpiresAt: Date.now() + 1_000 })
  device.greet()
  expect(device.of('hello-ack')).toHaveLength(1)
  const before = network.attempts
  const made: number[] = []
  // The pauses probe both sides of each retry: nothing after 499 ms, one attempt at 500. The waits
  // then double through 1, 2, 4 and 8 seconds and stay at 15 seconds, which makes 7 attempts in
  // all.
  for (const pause of [499, 1, 999, 1, 1_999, 1, 4_000, 8_000, 15_000, 15_000]) {
    await settle(pause)
    made.push(network.attempts - before)
  }
  expect(made).toEqual([0, 1, 1, 2, 2, 3, 4, 5, 6, 7])
  network.isServiceThere = true
  await settle(15_000)
  network.closeUplinks(4403)
  await settle()
  expect(device.closeCode).toBe(4410)

  network.refuses = true
  const removed = await network.open(certificate, { cachedDirectory: [known] })
  // The close event waits for a timer, so the device, which subscribes after open() has resolved,
  // still hears it.
  await settle()
  expect(removed.closeCode).toBe(4410)
})

test('a guest reaches the one task it was let into, as itself, and nothing once that right is taken back', async () => {
  const network = new TestNetwork()
  const [host, guest] = [network.certify('host'), network.certify('guest', 'grace')]
  const delegation = network.delegate(host, guest.certificate, 'task')
  network.delegations = [delegation]
  network.list(host.certificate)
  const computer = await network.open(host.certificate, { scoped: true })
  const phone = await network.open(host.certificate, { scoped: true, delegation })
  computer.greet(true)
  phone.greet()
  const ask = (id: string, sharedTaskId: string) => {
    // The guest claims to be the host here. The computer must see the guest role and member id
    // from the delegation instead of this claim.
    const sharedTask = { sharedTaskId, target: { role: 'host' as const }, source: { role: 'host' as const } }
    phone.say({ kind: 'invoke', id, dst: 'host', sharedTask, payload: { channel: 'x', args: [] } })
  }
  ask('in', 'task')
  ask('out', 'other')
  await settle()
  const source = { role: 'guest', memberId: 'grace' }
  expect(computer.of('invoke')).toMatchObject([
    { id: 'in', src: 'guest', sharedTask: { sharedTaskId: 'task', source } },
  ])
  expect(phone.refusals()).toEqual(['out FORBIDDEN'])
  expect(phone.socket.scopedPeerTarget(sharedTaskHostPeer('task', 'host'))?.relayId).toBe('host')

  network.delegations = []
  network.publish()
  ask('late', 'task')
  await settle()
  expect(phone.refusals()).toEqual(['out FORBIDDEN', 'late FORBIDDEN'])
})

test('envelopes survive any cut of the stream, and nonsense ends it', () => {
  const texts = ['{"v":1,"kind":"ping"}', '{"v":1,"kind":"push","payload":"é"}']
  // The "é" takes two bytes in UTF-8, so cutting the stream into single bytes also splits a
  // character.
  const stream = texts.flatMap((text) => [...encodeFrame(utf8(text))])
  for (const size of [1, 3, 7, stream.length]) {
    const frames = new Frames()
    const read: unknown[] = []
    for (let at = 0; at < stream.length; at += size)
      frames.push(Uint8Array.from(stream.slice(at, at + size)), (envelope) => read.push(envelope))
    expect(read).toEqual(texts.map((text) => JSON.parse(text)))
  }
  const tooLong = new Uint8Array(4)
  new DataView(tooLong.buffer).setUint32(0, MAX_FRAME_BYTES + 1)
  // In turn: a frame of length 0, a length one above the limit, refused from its four header bytes
  // alone, and a well-formed frame with the wrong protocol version.
  for (const bytes of [new Uint8Array(4), tooLong, encodeFrame(utf8('{"v":2,"kind":"ping"}'))])
    expect(() => new Frames().push(bytes, () => {})).toThrow(/INVALID_FRAME/)
})
