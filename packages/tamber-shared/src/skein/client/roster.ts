/*
 * Decides which peer ids may be spoken with, from the account's device directory and from the
 * delegations that open a resource to a guest. `rebuild` replaces the devices and, when the
 * directory is fresh, moves the deadline; `takeDelegations` then sorts the offers by whether this
 * device is itself a guest. Being listed is not yet permission: `isAuthorized` tests deadline,
 * signatures and account again at the moment of use. The plain lookups of keys and ids skip that
 * test, while `deviceForKey` includes it.
 */
import { type Clock, systemClock } from '../../clock.ts'
import { isRecord } from '../../is-record.ts'
import { CERT_LIFETIME_MS } from '../../skein.ts'
import type { SkeinDirectoryDevice } from '../certificates.ts'
import { delegationEndpointCertificate, delegationVisibleTo, type SkeinDelegation } from '../delegations.ts'
import { keyHex } from '../encodings.ts'
import { guestRelayId } from './scoped-frames.ts'
import type { PortableSkeinClient } from './signed-client.ts'
import type { SkeinSocketOptions } from './socket-types.ts'

/** Whom this device believes to be a device of its own account, or a guest that it let in, and until when. */
export class Roster {
  /** One more at every change: whoever derived something from the roster looks again. */
  revision = 0
  /**
   * Set only when this device is a guest; the delegations of a host go into the map below.
   */
  ownDelegation: SkeinDelegation | null = null
  /**
   * Keyed by `guestRelayId`, so that the delegation with the id `a1` stands under `guest:a1`.
   */
  readonly delegations = new Map<string, SkeinDelegation>()
  private devices = new Map<string, SkeinDirectoryDevice>()
  /**
   * Only grows: an id stays here after its device has left the directory.
   */
  private readonly everSeen = new Set<string>()
  /**
   * Starts at 0 when the options give no expiry, and then nobody is authorized until a fresh
   * directory comes in.
   */
  private validUntil: number
  private readonly options: SkeinSocketOptions
  private readonly clock: Clock
  /**
   * Asked anew by each method that needs it, since a renewal changes the client's certificate.
   */
  private readonly client: () => PortableSkeinClient

  constructor(options: SkeinSocketOptions, client: () => PortableSkeinClient) {
    this.options = options
    this.client = client
    this.clock = options.clock ?? systemClock
    this.validUntil = options.directoryExpiresAt ?? 0
  }

  get size(): number {
    return this.devices.size
  }
  get(deviceId: string): SkeinDirectoryDevice | undefined {
    return this.devices.get(deviceId)
  }
  entries(): SkeinDirectoryDevice[] {
    return [...this.devices.values()]
  }
  deviceIds(): string[] {
    return [...this.devices.keys()]
  }
  hasSeen(deviceId: string): boolean {
    return this.everSeen.has(deviceId)
  }

  /** Takes the entries that prove whose they are; the others are left out, not refused. */
  rebuild(devices: readonly SkeinDirectoryDevice[], isFresh: boolean): void {
    this.revision++
    // A list that isn't fresh may change who is known, but not how long anyone is believed.
    if (isFresh) this.validUntil = this.clock.now() + CERT_LIFETIME_MS
    const { rootPublicKey, certificate: own } = this.client()
    const { verifyCertificate } = this.options.bindings
    const next = new Map<string, SkeinDirectoryDevice>()
    for (const device of devices) {
      const certificate = isRecord(device) && isRecord(device.certificate) ? device.certificate : null
      // Checked as of its own issue date, so that a lapsed certificate still gets its device
      // listed; `isAuthorized` holds it against the present.
      if (!certificate || !verifyCertificate(rootPublicKey, certificate, certificate.issuedAt)) continue
      if (certificate.networkId !== own.networkId || certificate.subject !== own.subject) continue
      // Of two entries for one device the later wins.
      next.set(certificate.deviceId, device)
      this.everSeen.add(certificate.deviceId)
    }
    // Swapped in whole, so a throw inside the loop leaves the earlier devices in place.
    this.devices = next
  }

  /** Gives the delegations under which this device works or lets others in. */
  takeDelegations(offered: readonly SkeinDelegation[]): SkeinDelegation[] {
    const { rootPublicKey, certificate, identity, delegation: given } = this.client()
    const { bindings, scoped } = this.options
    const isGenuine = (delegation: SkeinDelegation) => bindings.verifyDelegation?.(rootPublicKey, delegation) ?? false
    this.delegations.clear()
    // A guest keeps the first genuine offer that fits the delegation it was given. When none does,
    // its earlier one is gone as well.
    if (given) {
      this.ownDelegation =
        offered.find((offer) => !!offer.scope && delegationVisibleTo(offer, identity, given) && isGenuine(offer)) ??
        null
      return this.ownDelegation ? [this.ownDelegation] : []
    }
    if (!scoped) return []
    for (const offer of offered) {
      const isOurs = !!offer.scope && offer.networkId === certificate.networkId && delegationVisibleTo(offer, identity)
      if (isOurs && isGenuine(offer)) this.delegations.set(guestRelayId(offer), offer)
    }
    // Compares with the devices held at this moment, so the directory has to be rebuilt before the
    // delegations are taken.
    this.dropSharedKeys()
    return [...this.delegations.values()]
  }

  /** One key must name one peer: a guest with the key of another could speak for both. */
  private dropSharedKeys(): void {
    const owners = new Map<string | undefined, string[]>()
    for (const id of this.peerIds()) {
      const key = this.transportKey(id)
      owners.set(key, [...(owners.get(key) ?? []), id])
    }
    // All guests with the key go, not just the later one. If the device `phone` and `guest:a1`
    // share a key, `phone` stays, because deletion touches only the delegations.
    for (const ids of owners.values()) if (ids.length > 1) for (const id of ids) this.delegations.delete(id)
  }

  peerIds(): string[] {
    return [...this.devices.keys(), ...this.delegations.keys()]
  }
  transportKey(id: string): string | undefined {
    return this.delegations.get(id)?.guestTransportKey ?? this.devices.get(id)?.certificate.transportKey
  }
  hexKey(id: string): string | undefined {
    const key = this.transportKey(id)
    return key && keyHex(key)
  }
  deviceForKey(hex: string): string | undefined {
    // Compares the key first, so the costlier signature checks run only for a match.
    return this.peerIds().find((id) => this.hexKey(id) === hex && this.isAuthorized(id))
  }

  isAuthorized(id: string): boolean {
    if (this.clock.now() >= this.validUntil) return false
    const { rootPublicKey, certificate: own, identity, delegation: given } = this.client()
    const { verifyCertificate, verifyDelegation } = this.options.bindings
    const guest = this.delegations.get(id)
    if (guest) return delegationVisibleTo(guest, identity) && (verifyDelegation?.(rootPublicKey, guest) ?? false)

    const { ownDelegation } = this
    const endpoint = ownDelegation && delegationEndpointCertificate(ownDelegation, id)
    // For a guest, its delegation must still be genuine and name the peer as an endpoint. The
    // checks below then apply to that peer too, against the account of the host.
    if (given) {
      if (!ownDelegation?.scope || !endpoint || !verifyDelegation?.(rootPublicKey, ownDelegation)) return false
    }
    const certificate = this.devices.get(id)?.certificate
    if (!certificate || certificate.deviceId === identity.deviceId) return false
    if (!verifyCertificate(rootPublicKey, certificate, this.clock.now())) return false
    if (certificate.networkId !== own.networkId || certificate.subject !== own.subject) return false
    const { signingKey, transportKey } = certificate
    // The directory's certificate need not be the one in the delegation, but both must carry the
    // same keys.
    return !endpoint || (endpoint.signingKey === signingKey && endpoint.transportKey === transportKey)
  }
}
