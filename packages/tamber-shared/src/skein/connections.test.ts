/*
 * Drives connections between devices from end to end over a LossyWire, whose faults, cut and
 * alteration hook the tests switch as they go. Each test opens its own wire and devices, connects
 * pairs of them and watches what arrives, which path is in use or whether a channel closes. Some
 * also supply direct peers or a local network, so that a connection can leave the relay. Expected
 * events are mostly polled for with vi.waitFor, while the absence of an event is checked after a
 * fixed delay.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type Clock, systemClock } from '../clock.ts'
import type { SkeinChannel } from './client/socket-types.ts'
import { DirectPeers } from './testing/direct-peers.ts'
import { createLocalNetwork } from './testing/local-network.ts'
import { createTestDevices, LossyWire, receiveBytes } from './testing/lossy-wire.ts'

const MB = 1_048_576
/**
 * Values wrap to one byte. The second term shifts the pattern every 256 bytes, position 0 holding
 * 0 and position 256 holding 1, so blocks that were swapped or repeated are noticed.
 */
const content = (length: number) => new Uint8Array(length).map((_, at) => at * 7 + (at >> 8))
/**
 * In latin1 each byte is one character, so even encrypted datagrams can be searched for plain text
 * without a decoding failure.
 */
const textOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('latin1')

function openWire(seed = 1) {
  const wire = new LossyWire(seed)
  const devices = createTestDevices(wire)
  // Registers the clean-up with the running test, so this has to be called from inside one; the
  // devices end even if the test fails.
  onTestFinished(async () => void (await devices.end()))
  return { wire, devices }
}
const send = (channel: SkeinChannel, text: string) => channel.send(new TextEncoder().encode(text))
const hear = (channel: SkeinChannel) => {
  // An object and not a string, so that the caller sees text that comes in later.
  const heard = { text: '' }
  channel.onData((bytes) => {
    heard.text += textOf(bytes)
  })
  return heard
}

test.each([1, 2, 3, 4])('brings everything over in order, whatever the wire does with it (seed %i)', async (seed) => {
  const { wire, devices } = openWire(seed)
  const [phone, desk] = [await devices.add('phone'), await devices.add('desk')]
  // Set before connecting, so that setting up the connection has to survive the faults as well.
  wire.faults = { lost: 0.2, doubled: 0.1, late: 0.3 }
  const [atPhone, atDesk] = await devices.connect(phone, desk)
  const bytes = content(2 * MB)
  const [down, up] = [receiveBytes(atPhone, bytes.length), receiveBytes(atDesk, bytes.length)]
  // Fills both directions at once. The 2,097,152 bytes make 20 pieces of 100,000 and a last one of
  // 97,152, as subarray stops at the end.
  for (let at = 0; at < bytes.length; at += 100_000) {
    atPhone.send(bytes.subarray(at, at + 100_000))
    atDesk.send(bytes.subarray(at, at + 100_000))
  }
  expect(Buffer.compare(await up, bytes)).toBe(0)
  expect(Buffer.compare(await down, bytes)).toBe(0)
  atPhone.send(bytes.subarray(0, MB))
  const last = receiveBytes(atDesk, MB)
  // Closes while the last megabyte may still be under way; what was sent before the close has to
  // arrive all the same.
  atPhone.close()
  expect(Buffer.compare(await last, bytes.subarray(0, MB))).toBe(0)
})

test('whoever runs the relay learns nothing, changes nothing and gets nowhere with what was recorded', async () => {
  const { wire, devices } = openWire()
  const [phone, desk] = [await devices.add('phone'), await devices.add('desk')]
  const [atPhone, atDesk] = await devices.connect(phone, desk)
  const heard = hear(atDesk)
  send(atPhone, 'water the basil')
  await vi.waitFor(() => expect(heard.text).toBe('water the basil'))

  let altered = 0
  // Lets no datagram through as it was: odd calls return it with the lowest bit of one byte
  // flipped, even calls return null. The position moves with the count, so different parts of the
  // datagrams are hit.
  wire.alter = (datagram) => {
    const at = ++altered % datagram.length
    datagram[at] = (datagram[at] as number) ^ 1
    return altered % 2 ? datagram : null
  }
  send(atPhone, ', not the mint')
  await vi.waitFor(() => expect(altered).toBeGreaterThan(2))
  expect(heard.text).toBe('water the basil')
  // The test does not send the text again, so it can arrive only because the connection itself
  // repeats what was not confirmed.
  wire.alter = (datagram) => datagram
  await vi.waitFor(() => expect(heard.text).toBe('water the basil, not the mint'), { timeout: 5_000 })
  expect(wire.record.some(({ datagram }) => textOf(datagram).includes('basil'))).toBe(false)

  const incoming = vi.fn()
  void desk.nextIncoming().then(incoming)
  // A copy, because replaying may add to the record, and a loop over a growing array might not
  // end.
  const record = [...wire.record]
  for (const { from, to, datagram } of record) wire.deliver(from, to, datagram)
  // The same device, started anew, with the same keys.
  const restarted = await devices.add('desk')
  void restarted.nextIncoming().then(incoming)
  for (const { from, to, datagram } of record) wire.deliver(from, to, datagram)
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(incoming).not.toHaveBeenCalled()
  expect(heard.text).toBe('water the basil, not the mint')
})

test('a connection outlives its relay, and the direct way that took its place', async () => {
  const { wire, devices } = openWire()
  const peers = new DirectPeers()
  const platform = { createDatagramPeer: peers.create }
  const [phone, desk] = [await devices.add('phone', platform), await devices.add('desk', platform)]
  const [atPhone, atDesk] = await devices.connect(phone, desk)
  await vi.waitFor(() => expect([atPhone.path(), atDesk.path()]).toEqual(['direct', 'direct']))
  const bytes = content(4 * MB)
  const arrived = receiveBytes(atDesk, bytes.length)
  atPhone.send(bytes)
  // Cuts the relay right after the send, so the 4 MB have to arrive over the direct path.
  wire.isCut = true
  expect(Buffer.compare(await arrived, bytes)).toBe(0)

  wire.isCut = false
  // Now the other way round: the relay works again and the direct path is dead, so the sender has
  // to notice and fall back.
  peers.isCut = true
  const back = receiveBytes(atPhone, MB)
  atDesk.send(bytes.subarray(0, MB))
  expect(Buffer.compare(await back, bytes.subarray(0, MB))).toBe(0)
  expect(atDesk.path()).toBe('relay')
  peers.isCut = false
  await vi.waitFor(() => expect([atPhone.path(), atDesk.path()]).toEqual(['direct', 'direct']), { timeout: 5_000 })
})

test('devices of one network tell each other where they are, and need no relay to call there', async () => {
  const { wire, devices } = openWire()
  const platform = createLocalNetwork()
  const [phone, desk] = [await devices.add('phone', platform), await devices.add('desk', platform)]
  const [atPhone, atDesk] = await devices.connect(phone, desk)
  await vi.waitFor(() => expect([atPhone.path(), atDesk.path()]).toEqual(['direct', 'direct']))

  // With the relay cut, the third device can reach the desk only by the UDP address and port given
  // in the call.
  wire.isCut = true
  const udp = { address: '127.0.0.1', port: desk.transport.dial.udp?.port ?? 0 }
  const other = await devices.add('other', platform)
  const called = other.transport.connect({ id: desk.key, dial: { relayId: 'desk', udp, preferUdp: true } })
  const [channel, atOther] = await Promise.all([desk.nextIncoming(), called])
  const heard = hear(channel)
  send(atOther, 'basil')
  await vi.waitFor(() => expect(heard.text).toBe('basil'))
})

test('a device that has forgotten a connection says so at once, and an expelled one is not let in', async () => {
  const { devices } = openWire()
  const [phone, desk] = [await devices.add('phone'), await devices.add('desk')]
  const [atPhone] = await devices.connect(phone, desk)
  const closed = vi.fn()
  atPhone.onClose(closed)
  // Takes over the id "desk" but knows nothing of the open connection, so the phone's next message
  // is what brings the close about.
  const restarted = await devices.add('desk')
  send(atPhone, 'still there?')
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
  const [again, atDesk] = await devices.connect(phone, restarted)
  expect(again.path()).toBe('relay')

  const ended = vi.fn()
  atDesk.onClose(ended)
  await devices.connect(await devices.add('phone'), restarted)
  // No waiting here: the old channel must have ended by the time the new connection from the same
  // device id is up.
  expect(ended).toHaveBeenCalledOnce()

  const stranger = await devices.add('stranger')
  devices.expel(stranger)
  const called = stranger.transport.connect({ id: restarted.key, dial: { relayId: 'desk' } })
  // Tells three outcomes apart: a refusal gives "refused", a success gives a channel, and 500 ms
  // without either gives "waits". The expelled device is expected to get no answer at all.
  const outcome = await Promise.race([
    called.catch(() => 'refused'),
    new Promise((done) => setTimeout(done, 500, 'waits')),
  ])
  expect(outcome).toBe('waits')
})

/** Runs twenty times as fast. */
const quickClock: Clock = {
  ...systemClock,
  // Time and timers have to be scaled together: a timer of 20,000 ms fires after 1,000 real ms,
  // when this clock has also moved on by 20,000.
  monotonic: () => 20 * systemClock.monotonic(),
  setTimeout: (callback, ms) => systemClock.setTimeout(callback, ms / 20),
}

test('a device that went without a word is missed once somebody has a reason to ask', async () => {
  const { wire, devices } = openWire()
  const [phone, desk] = [await devices.add('phone', { clock: quickClock }), await devices.add('desk')]
  const [atPhone] = await devices.connect(phone, desk)
  const closed = vi.fn()
  atPhone.onClose(closed)
  atPhone.check?.()
  // These 300 ms are 6,000 ms on the phone's clock. The wire is whole, so the check finds the desk
  // and the channel stays open; the same check after the cut has to close it.
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(closed).not.toHaveBeenCalled()
  wire.isCut = true
  atPhone.check?.()
  await vi.waitFor(() => expect(closed).toHaveBeenCalledOnce())
})
