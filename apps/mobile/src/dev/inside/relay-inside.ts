/*
 * Plays the relay between devices that live in one program. A device connects, sends a hello, gets
 * an acknowledgement, and is announced to the others as online; from then on routed envelopes
 * reach the place named by their dst. Two maps carry the state: the open connections, and the
 * device directory, which is handed in and changed in place. Sending and receiving both pass
 * through timers, so no receiver runs inside the sender's call.
 */
import type { HostConnection, HostRelayLink } from 'computer/types'
import {
  type DeviceLinkEnvelope,
  type HelloPayload,
  type PresenceChangedPayload,
  type PresenceRecord,
  ROUTED_KINDS,
} from 'tamber-shared/envelope'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'

type Frame = Omit<DeviceLinkEnvelope, 'v'>
interface Place {
  deviceId: string
  receive(envelope: DeviceLinkEnvelope): void
}

/** Between the phone and the computers that run in the same program: it knows who is there and carries their frames. */
export class RelayInside {
  /**
   * Holds one connection per device id; a later one takes the place of the earlier.
   */
  private readonly places = new Map<string, Place>()
  private readonly userId: string
  private readonly devices: Map<string, DeviceDirectoryEntry>

  constructor(userId: string, devices: Map<string, DeviceDirectoryEntry>) {
    this.userId = userId
    this.devices = devices
  }

  /** Nothing arrives within the call that sends it. */
  connect(deviceId: string, receive: (envelope: DeviceLinkEnvelope) => void) {
    const place: Place = { deviceId, receive }
    // Compares the place itself and not just the id. Once the same device has connected again,
    // frames from the older connection are dropped, and closing it neither removes the newer one
    // nor reports the device offline.
    const isHere = () => this.places.get(deviceId) === place
    this.places.set(deviceId, place)
    return {
      // The check runs when the timer fires, so a frame sent just before close is not delivered.
      send: (envelope: DeviceLinkEnvelope) => void setTimeout(() => isHere() && this.take(place, envelope)),
      close: () => {
        if (!isHere()) return
        this.places.delete(deviceId)
        this.change(deviceId, { online: false })
      },
    }
  }

  /**
   * Puts connect into the form a host computer works with: any number of listeners, each removable
   * by the function it got back, behind the one receive of a place.
   */
  linkOf(deviceId: string): HostRelayLink {
    return {
      connect: (): HostConnection => {
        const listeners = new Set<(envelope: DeviceLinkEnvelope) => void>()
        const closes = new Set<(code: number, reason: string) => void>()
        let isOpen = true
        const wire = this.connect(deviceId, (envelope) => {
          for (const listener of listeners) listener(envelope)
        })
        return {
          deviceId,
          // A getter, because a plain property would keep the value it had when the object was
          // made.
          get isOpen() {
            return isOpen
          },
          send: wire.send,
          onEnvelope: (listener) => {
            listeners.add(listener)
            return () => listeners.delete(listener)
          },
          onClose: (listener) => {
            closes.add(listener)
            return () => closes.delete(listener)
          },
          close(code = 1000, reason = '') {
            // Set before the listeners are told, so that they already find the connection closed.
            isOpen = false
            wire.close()
            for (const listener of closes) listener(code, reason)
          },
        }
      },
    }
  }

  /** What the others hear of a device. */
  change(deviceId: string, changes: Partial<DeviceDirectoryEntry>): void {
    const device = this.devices.get(deviceId)
    // A device missing from the directory is neither added nor announced, even if it is connected.
    if (!device) return
    const now = { ...device, ...changes }
    this.devices.set(deviceId, now)
    // Tells the whole presence whichever field changed: after { online: false }, the name and
    // flags come from the stored entry. Without a selfName the name serves for both.
    const payload: PresenceChangedPayload = {
      ...{ deviceId, online: now.online, deviceName: now.name, selfName: now.selfName ?? now.name },
      ...{ remoteControlEnabled: now.remoteControlEnabled, busy: now.busy ?? false },
      ...{
        platform: now.platform ?? '',
        appVersion: now.appVersion ?? '',
        lastSeenAt: Date.parse(now.lastSeenAt ?? ''),
      },
    }
    // The device itself is left out and hears nothing of its own change.
    for (const place of this.places.values())
      if (place.deviceId !== deviceId) this.give(place, { kind: 'presence-changed', payload })
  }

  private give({ deviceId, receive }: Place, frame: Frame): void {
    setTimeout(() => {
      // Checked on delivery: if the device has left or connected with another receiver since, the
      // frame is dropped. A forwarded envelope brings its own v, which overrides the one set here.
      if (this.places.get(deviceId)?.receive === receive) receive({ v: PROTOCOL_VERSION, ...frame })
    })
  }

  private take(sender: Place, envelope: DeviceLinkEnvelope): void {
    const { kind, dst = '', id, payload } = envelope
    if (kind === 'ping') this.give(sender, { kind: 'pong' })
    else if (kind === 'presence-set') this.change(sender.deviceId, payload as PresenceRecord)
    else if (kind === 'hello') {
      const { remoteControlEnabled = false, busy = false } = payload as HelloPayload
      const known = {
        ...{ serverProtocolVersion: PROTOCOL_VERSION, deviceId: sender.deviceId },
        ...{ userId: this.userId, capabilities: [] },
      }
      // The acknowledgement goes to the sender alone, and the change after it only to the others.
      this.give(sender, { kind: 'hello-ack', payload: known })
      this.change(sender.deviceId, { online: true, remoteControlEnabled, busy })
    } else if (ROUTED_KINDS.has(kind)) {
      // With nobody at dst, the sender gets a relay-error bearing the id of its envelope, by which
      // it can tell what failed.
      const target = this.places.get(dst)
      // The src is set from the connection, whatever the envelope itself said.
      if (target) this.give(target, { ...envelope, src: sender.deviceId })
      else this.give(sender, { kind: 'relay-error', id, payload: { code: 'DEVICE_OFFLINE', message: dst, dst } })
    }
  }
}
