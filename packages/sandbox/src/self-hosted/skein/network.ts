/*
 * Keeps which devices belong to the network, as certificates signed with the owner's key, and
 * which of them are present. Certificates are stored in a table, presence only in memory, so after
 * a restart a device counts as offline until it enters again. The directory joins both with the
 * account's device records, and changes to it call the listeners. A device that the members
 * dismiss is expelled here too.
 */
import { randomUUID } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { certificatePayload } from 'tamber-shared/skein'
import {
  PRIVATE_NETWORK_PREFIX,
  type SkeinCertificate,
  type SkeinDirectoryDevice,
  type SkeinNotificationKey,
} from 'tamber-shared/skein/certificates'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import { type Devices, deviceName } from '../../cloud/devices/devices.ts'
import type { State } from '../../state.ts'
import type { Members } from '../members.ts'

/**
 * Ten years of 365 days each.
 */
const LIFETIME_MS = 10 * 365 * 86_400_000
const MIGRATIONS = ['CREATE TABLE skein_members (device_id TEXT PRIMARY KEY, certificate TEXT NOT NULL) STRICT']

/** What a device says about itself while it is there. */
export interface SkeinPresence {
  remoteControlEnabled: boolean
  capabilities: string[]
  platform?: string
  appVersion?: string
  busy?: boolean
  deviceName?: string
}
/**
 * What a certificate binds together: a device id and its two public keys.
 */
type DeviceKeys = Pick<SkeinCertificate, 'deviceId' | 'signingKey' | 'transportKey'>

interface NetworkOptions {
  state: State
  clock: Clock
  members: Members
  devices: Devices
  accountId: string
  notificationKeyOf: (deviceId: string) => SkeinNotificationKey | undefined
}

/** Which devices belong to the relay's peer network, by the word of its owner, and which of them are there. */
export function createNetwork({ state, clock, members, devices, accountId, notificationKeyOf }: NetworkOptions) {
  state.migrate('skein_members', MIGRATIONS)
  const networkId = PRIVATE_NETWORK_PREFIX + members.relayId
  const present = new Map<string, SkeinPresence>()
  const listeners = new Set<() => void>()
  /** On request: certificates that the owner never signed. */
  let isLying = false
  const tell = () => {
    for (const listener of listeners) listener()
  }
  // Null for a device that is no member. The device id is the primary key, so there is at most one
  // certificate for each.
  const certificateOf = (deviceId: string): SkeinCertificate | null => {
    const row = state.get<{ certificate: string }>('SELECT * FROM skein_members WHERE device_id = ?', deviceId)
    return row ? JSON.parse(row.certificate) : null
  }
  // Drops the first character of the transport key and adds an "A", so "xyz" becomes "yzA": the
  // length stays, but the signature no longer fits. Only the directory shows this; the stored
  // certificates remain as they are.
  const shown = (certificate: SkeinCertificate): SkeinCertificate =>
    isLying ? { ...certificate, transportKey: `${certificate.transportKey.slice(1)}A` } : certificate

  const expel = (deviceId: string) => {
    present.delete(deviceId)
    // The listeners are called only if a row was deleted, so expelling a device that is no member
    // stays quiet.
    if (state.run('DELETE FROM skein_members WHERE device_id = ?', deviceId) > 0) tell()
  }
  members.onDismiss(expel)

  return {
    networkId,
    rootPublicKey: members.ownerPublicKey,
    certificateOf,
    /** Something that the directory shows has changed. */
    announce: tell,
    /** Called after each change of the directory. */
    onChange: (listener: () => void) => void listeners.add(listener),

    certify({ deviceId, signingKey, transportKey }: DeviceKeys, role: SkeinCertificate['role'], name: string) {
      const issuedAt = clock.now()
      const keys = { networkId, subject: accountId, deviceId, serial: randomUUID(), signingKey, transportKey }
      const fields = { v: 2, ...keys, role, issuedAt, expiresAt: issuedAt + LIFETIME_MS, signature: '' }
      // The payload is made from the fields before the real signature is put in.
      const certificate: SkeinCertificate = { ...fields, signature: members.signAsOwner(certificatePayload(fields)) }
      // Replaces the certificate the device had. As isMember compares signatures with the stored
      // one, the older certificate stops counting at once, even though its term still runs.
      state.run('INSERT OR REPLACE INTO skein_members VALUES (?, ?)', deviceId, JSON.stringify(certificate))
      const known = devices.find(accountId, deviceId)
      // The directory starts from the device records, so a new or removed device needs one to be
      // listed. A device already on record keeps its name and details.
      if (!known || known.removedAt !== null) {
        const unknown = { platform: '', appVersion: '', remoteControlEnabled: false, busy: false }
        devices.save({ accountId, deviceId, selfName: name, ...unknown })
      }
      tell()
      return certificate
    },
    /** Whether the certificate is the one that its device has now. */
    isMember: (certificate: unknown): certificate is SkeinCertificate =>
      verifyMobileSkeinCertificate(members.ownerPublicKey, certificate, clock.now()) &&
      certificateOf(certificate.deviceId)?.signature === certificate.signature,

    enter(deviceId: string, presence: SkeinPresence): void {
      const { platform = '', appVersion = '', busy = false, remoteControlEnabled, deviceName: selfName } = presence
      const known = devices.find(accountId, deviceId)
      // The name that the device gives now, else the one on record. Saving without this fallback
      // would wipe the known name.
      const name = selfName ?? known?.selfName ?? ''
      devices.save({ accountId, deviceId, selfName: name, platform, appVersion, remoteControlEnabled, busy })
      // The new presence replaces the former one whole; nothing is merged.
      present.set(deviceId, presence)
      tell()
    },
    leave(deviceId: string): void {
      // Leaving twice, or without having entered, neither touches the record nor calls the
      // listeners.
      if (!present.delete(deviceId)) return
      devices.touch(accountId, deviceId)
      tell()
    },
    rename(deviceId: string, name: string | null): void {
      devices.rename(accountId, deviceId, name)
      tell()
    },
    /** Nobody hears the device any more. */
    expel,
    lie(lies: boolean): void {
      isLying = lies
      // The listeners have to read the directory again, since its keys look different now.
      tell()
    },

    // Lists certified devices only: a device on record without a certificate is skipped, even
    // while it is present.
    directory: (): SkeinDirectoryDevice[] =>
      devices.list(accountId).flatMap((device) => {
        const certificate = certificateOf(device.deviceId)
        if (!certificate) return []
        const { selfName, platform, appVersion, lastSeenAt, busy, remoteControlEnabled } = device
        const presence = present.get(device.deviceId)
        // Capabilities are kept in presence alone, so an absent device shows none, while its
        // platform and version still come from the record.
        const capabilities = presence?.capabilities ?? []
        const notificationKey = notificationKeyOf(device.deviceId)
        const told = {
          ...{ selfName, platform, appVersion, lastSeenAt, busy, remoteControlEnabled, capabilities },
          ...(notificationKey && { notificationKey }),
        }
        return [{ certificate: shown(certificate), name: deviceName(device), online: presence !== undefined, ...told }]
      }),
  }
}
export type SkeinNetworkMembers = ReturnType<typeof createNetwork>
