import { isRelayPublicKey } from 'tamber-shared/own-relay/relay-certificates'
import { normalizeRelayBaseUrl } from 'tamber-shared/own-relay/relay-join-link'
import {
  getMobileAuthOwner,
  isMobileAuthOwnerCurrent,
  type MobileAuthOwner,
  subscribeMobileAuthOwner,
} from '@/auth/auth-owner'
import {
  getActiveSelfHostedRelay,
  getSelfHostedRelayRouteGeneration,
  type SelfHostedRelay,
  setActiveSelfHostedRelay,
  setSelfHostedRelayLoading,
  subscribeSelfHostedRelayRoute,
} from '@/auth/self-hosted-relay'
import { sleep } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { createSerialQueue } from '@/lib/serial-queue'
import { useStore } from '@/lib/use-store'
import { leaveRelay } from './leave-relay'
import {
  isRelaySeed,
  privateNetworkOf,
  type RelayConfiguration,
  type RelaySecrets,
  readMembership,
  readSharedBy,
  relayRouteOf,
} from './relay-records'
import {
  readStoredConfiguration,
  readStoredRelay,
  readStoredSecrets,
  removeStoredRelay,
  removeUnsignedRelay,
  storeRelay,
  storeSecrets,
  warn,
} from './relay-storage'

export interface JoinedRelay {
  /** Captured when the user began to join. */
  owner: MobileAuthOwner
  relayId: string
  name: string
  baseUrl: string
  deviceId: string
  ownerPublicKey: string
  /** Empty when the relay is reached through its peer network alone. */
  credential: string
  seed: string
  /** A membership as it was received. */
  skein?: unknown
  shared?: { ownerName?: string | null }
}
interface SkeinApproval {
  owner: MobileAuthOwner
  relayId: string
  seed: string
  membership: unknown
  /** This phone's own keys, which the certificate must name. */
  expectedTransportKey: string
  expectedSigningKey: string
}

const MAX_READ_PAUSE_MS = 30_000
/** Secrets that can't be read for longer may be lost, as after a move to another phone. */
const PATIENCE_MS = 2_000

const loads = new Generation()
const write = createSerialQueue()
/** Of the account that `loadedFor` names. */
let configuration: RelayConfiguration | null = null
let loadedFor = ''

/** Work of an account that is no longer the one that asked for it changes nothing. */
const inOrder = <Result>(owner: MobileAuthOwner, work: () => Promise<Result>): Promise<Result> =>
  write(() => {
    assertStillTheirs(owner)
    return work()
  })

function assertStillTheirs(owner: MobileAuthOwner): void {
  if (!owner.accountKey || owner.switching || !isMobileAuthOwnerCurrent(owner)) throw new CodedError('ACCOUNT_CHANGED')
}

function publish(next: RelayConfiguration | null, secrets: RelaySecrets | null): void {
  configuration = next
  setActiveSelfHostedRelay(next && relayRouteOf(next, secrets))
}

function followAccount(): void {
  const { accountKey, switching } = getMobileAuthOwner()
  const next = switching ? '' : accountKey
  if (next !== '' && next === loadedFor) return
  loadedFor = next
  const load = loads.next()
  publish(null, null)
  setSelfHostedRelayLoading(next !== '')
  if (next === '') return
  void removeUnsignedRelay(next)
  void readUntilKnown(next, load.isCurrent)
}

/** A phone that can't read which relay is its owner's must not fall back to the service's. */
async function readUntilKnown(accountKey: string, isCurrent: () => boolean): Promise<void> {
  for (let pauseMs = 500; isCurrent(); pauseMs = Math.min(2 * pauseMs, MAX_READ_PAUSE_MS)) {
    try {
      // In turn with the writes: what was read before one must not be published after it.
      return await write(async () => {
        const stored = await readStoredRelay(accountKey)
        if (!isCurrent()) return
        publish(stored?.configuration ?? null, stored?.secrets ?? null)
        setSelfHostedRelayLoading(false)
      })
    } catch (error) {
      warn('self-hosted relay settings unavailable', error)
      if (pauseMs >= PATIENCE_MS) await write(() => showWithoutSecrets(accountKey, isCurrent)).catch(() => undefined)
      await sleep(pauseMs)
    }
  }
}

/** Nothing connects by it, but the user sees which relay it is, and can leave it or join again. */
async function showWithoutSecrets(accountKey: string, isCurrent: () => boolean): Promise<void> {
  const stored = await readStoredConfiguration(accountKey)
  if (!stored || !isCurrent()) return
  publish(stored, null)
  setSelfHostedRelayLoading(false)
}

/** From now on the account's computers are reached through this relay. */
export const saveSelfHostedRelay = (joined: JoinedRelay): Promise<void> =>
  inOrder(joined.owner, async () => {
    const { owner, relayId, name, deviceId, ownerPublicKey, credential, seed, shared } = joined
    const baseUrl = normalizeRelayBaseUrl(joined.baseUrl)
    const hasCertificate = Boolean((joined.skein as { certificate?: unknown } | null | undefined)?.certificate)
    const isReachable = credential !== '' || hasCertificate
    if (!baseUrl || !isReachable || !isRelaySeed(seed) || !isRelayPublicKey(ownerPublicKey))
      throw new CodedError('INVALID_RELAY')
    const next: RelayConfiguration = {
      version: 2,
      mode: 'self-hosted',
      ...{ relayId, name, baseUrl, role: 'member', deviceId, ownerPublicKey },
      ...(shared && { shared: readSharedBy(shared.ownerName) }),
    }
    const skein = await membershipOf(joined, next)
    assertStillTheirs(owner)
    const [left, leftRoute] = [configuration, getActiveSelfHostedRelay()]
    const secrets = { credential, seed, ...(skein && { skein }) }
    await storeRelay(owner.accountKey, next, secrets)
    if (!isMobileAuthOwnerCurrent(owner)) return
    publish(next, secrets)
    // At a relay that has moved, this phone is the device that has just joined.
    if (left && left.baseUrl !== baseUrl && left.relayId !== relayId) leaveRelay(left, leftRoute)
  })

async function membershipOf(
  { owner, skein, credential }: JoinedRelay,
  { relayId, ownerPublicKey, deviceId }: RelayConfiguration,
) {
  const membership = skein === undefined ? undefined : await readMembership(skein)
  const certificate = membership?.certificate
  const isOurs =
    membership?.networkId === privateNetworkOf(relayId) &&
    membership.rootPublicKey === ownerPublicKey &&
    (!certificate || (certificate.deviceId === deviceId && certificate.subject === owner.accountId))
  if ((skein !== undefined && !isOurs) || (credential === '' && !certificate))
    throw new CodedError('SKEIN_IDENTITY_MISMATCH')
  return membership
}

/** The relay's owner has confirmed this phone's place in the peer network. */
export const completeSelfHostedSkeinMembership = (approval: SkeinApproval): Promise<void> =>
  inOrder(approval.owner, async () => {
    const { owner, relayId, seed } = approval
    const skein = await readMembership(approval.membership)
    assertStillTheirs(owner)
    const [joined, route] = [configuration, getActiveSelfHostedRelay()]
    const certificate = skein?.certificate
    const isOurs =
      joined?.relayId === relayId &&
      route?.credential &&
      route.signing?.seed === seed &&
      skein?.networkId === privateNetworkOf(relayId) &&
      skein.rootPublicKey === joined.ownerPublicKey &&
      certificate?.deviceId === joined.deviceId &&
      certificate.subject === owner.accountId &&
      certificate.transportKey === approval.expectedTransportKey &&
      certificate.signingKey === approval.expectedSigningKey
    if (!isOurs) throw new CodedError('SKEIN_IDENTITY_MISMATCH')
    const stored = await readStoredSecrets(owner.accountKey)
    assertStillTheirs(owner)
    if (stored?.seed !== seed || stored.credential !== route.credential) throw new CodedError('SKEIN_OWNER_CHANGED')
    const secrets = { ...stored, skein }
    await storeSecrets(owner.accountKey, secrets)
    if (isMobileAuthOwnerCurrent(owner)) publish(joined, secrets)
  })

/** Back to the service's relay, and to the computers there. */
export function clearSelfHostedRelay(): Promise<void> {
  const owner = getMobileAuthOwner()
  return inOrder(owner, async () => {
    const [left, leftRoute] = [configuration, getActiveSelfHostedRelay()]
    await removeStoredRelay(owner.accountKey)
    if (isMobileAuthOwnerCurrent(owner)) publish(null, null)
    if (left) leaveRelay(left, leftRoute)
  })
}

const route = { get: getActiveSelfHostedRelay, subscribe: subscribeSelfHostedRelayRoute }
const routeGeneration = { get: getSelfHostedRelayRouteGeneration, subscribe: subscribeSelfHostedRelayRoute }

export const useSelfHostedRelay = (): SelfHostedRelay | null => useStore(route)
export const useSelfHostedRelayRouteGeneration = (): number => useStore(routeGeneration)

subscribeMobileAuthOwner(followAccount)
followAccount()
