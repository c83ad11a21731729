/*
 * Lets tests run engines and transports over a faulty relay held in memory. Each device gets a
 * NativeTransport whose uplink sends into a shared LossyWire, which records the datagram, draws
 * its faults and hands the result to the receiver that joined under the target's id. All devices
 * share one map from key to device id, which is also the admission list, so adding or expelling
 * one changes whom the others admit.
 */
import { seededRandom } from '../../seeded-random.ts'
import type { DatagramReceiver, SkeinChannel, SkeinTransportOptions } from '../client/socket-types.ts'
import { keyHex, toBase64Url } from '../encodings.ts'
import type { SkeinEngine, SkeinPlatform } from '../engine/engine-types.ts'
import { createSkeinEngine } from '../engine/skein-engine.ts'
import { NativeTransport } from '../native-transport.ts'

export interface WireFaults {
  /** Shares of all datagrams. */
  lost?: number
  doubled?: number
  late?: number
}

/** A relay between test devices that loses, doubles, delays and records what it passes on. */
export class LossyWire {
  faults: WireFaults = {}
  isCut = false
  /**
   * Counts deliveries: a doubled datagram counts twice, and one for a device that never joined
   * counts too.
   */
  passed = 0
  /**
   * Holds datagrams as they were sent, also those that are then lost, cut off or altered.
   */
  readonly record: { from: string; to: string; datagram: Uint8Array }[] = []
  /** What the relay makes of a datagram; null drops it. */
  alter: (datagram: Uint8Array) => Uint8Array | null = (datagram) => datagram
  private readonly receivers = new Map<string, DatagramReceiver>()
  private readonly random: () => number

  constructor(seed: number) {
    this.random = seededRandom(seed)
  }
  join(deviceId: string, receiver: DatagramReceiver): void {
    this.receivers.set(deviceId, receiver)
  }
  send(from: string, to: string, datagram: Uint8Array): void {
    this.record.push({ from, to, datagram: datagram.slice() })
    const { lost = 0, doubled = 0, late = 0 } = this.faults
    // `alter` gets a copy of its own, so changing it in place touches neither the record nor the
    // sender's bytes. No random number is drawn for the loss while the wire is cut.
    const altered = this.isCut || this.random() < lost ? null : this.alter(datagram.slice())
    if (!altered) return
    const copies = this.random() < doubled ? 2 : 1
    for (let copy = 0; copy < copies; copy++) {
      // Drawn for each copy, so of a doubled datagram one may come at once and the other late.
      const isLate = this.random() < late
      const deliver = () => this.deliver(from, to, altered)
      // A draw of 0.5 waits 5 ms, so datagrams sent afterwards can overtake this one.
      if (isLate) setTimeout(deliver, 1 + 8 * this.random())
      else setImmediate(deliver)
    }
  }
  /**
   * Called directly, it goes past the record, the faults and `alter`.
   */
  deliver(from: string, to: string, datagram: Uint8Array): void {
    this.passed++
    this.receivers.get(to)?.(from, datagram)
  }
}

/** Devices of one network that trust each other, on one wire. */
export function createTestDevices(wire: LossyWire) {
  const ids = new Map<string, string>()
  const engines: SkeinEngine[] = []

  async function add(deviceId: string, platform: SkeinPlatform = {}, seed = deviceId) {
    // Short ASCII seeds are filled up to 32 bytes; 'phone' gets 27 dashes.
    const bytes = new TextEncoder().encode(seed.padEnd(32, '-'))
    const config = { seed: toBase64Url(bytes), context: 'test', deviceId, udp: true }
    const engine = await createSkeinEngine(config, platform)
    const key = keyHex(engine.identity.transportKey)
    ids.set(key, deviceId)
    const incoming: SkeinChannel[] = []
    let onIncoming: ((channel: SkeinChannel) => void) | null = null
    const options: SkeinTransportOptions = {
      relay: {
        deviceId,
        uplink: {
          kind: 'skein',
          send: (to, datagram) => wire.send(deviceId, to, datagram),
          onDatagram: (receiver) => wire.join(deviceId, receiver),
          close() {},
        },
      },
      admit: (keyHex) => ids.has(keyHex),
      relayIdOf: (keyHex) => ids.get(keyHex),
      admittedPeers: () => [...ids].map(([id, relayId]) => ({ id, relayId })),
      admissionVersion: () => ids.size,
      onIncoming(channel) {
        if (onIncoming) onIncoming(channel)
        else incoming.push(channel)
      },
    }
    const transport = await NativeTransport.create(engine, options, ['127.0.0.1'])
    engines.push(engine)
    return {
      deviceId,
      key,
      engine,
      transport,
      // Only one call may wait at a time, since a second would take the first one's place.
      nextIncoming: () =>
        new Promise<SkeinChannel>((resolve) => {
          const waiting = incoming.shift()
          if (waiting) resolve(waiting)
          else
            onIncoming = (channel) => {
              // Cleared first, so one call takes one channel and later ones queue up again.
              onIncoming = null
              resolve(channel)
            }
        }),
    }
  }
  type Device = Awaited<ReturnType<typeof add>>
  return {
    add,
    /** Nobody lets the device in any more. */
    expel: (device: Device) => void ids.delete(device.key),
    async connect(from: Device, to: Device): Promise<[SkeinChannel, SkeinChannel]> {
      // The device `to` must have no older channel waiting, or nextIncoming would return that one
      // instead.
      const channel = from.transport.connect({ id: to.key, dial: { relayId: to.deviceId } })
      return Promise.all([channel, to.nextIncoming()])
    },
    /** At once, without a word to each other. */
    end: () => Promise.all(engines.map((engine) => engine.destroy())),
  }
}

/** Resolves with the bytes once so many came. */
export function receiveBytes(channel: SkeinChannel, count: number): Promise<Uint8Array> {
  const bytes = new Uint8Array(count)
  let at = 0
  return new Promise((resolve) =>
    channel.onData((piece) => {
      // What goes beyond `count` is cut off, because `set` throws when the bytes don't fit: with a
      // count of 5 and pieces of 3 and 4 bytes, the second gives 2.
      bytes.set(piece.subarray(0, count - at), at)
      at += piece.length
      if (at >= count) resolve(bytes)
    }),
  )
}
