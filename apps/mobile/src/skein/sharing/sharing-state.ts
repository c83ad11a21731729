/*
 * Holds the sharing state of one account on one device: the stored book, a client for each sharing
 * service, and the open routes to other people's computers. stateFor hands out the current state,
 * joins a load under way, or closes the old state and loads another; business then adds service
 * clients on demand. The state's guard runs after awaits, so that work begun for one account can't
 * finish on behalf of the next. The subscriptions at the bottom stop everything when the account
 * owner or the skein scope changes.
 */
import { digestOf } from 'tamber-shared/digest'
import { SKEIN_LABELS } from 'tamber-shared/skein'
import type { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import type { SkeinSocket } from 'tamber-shared/skein/client/socket'
import type { SkeinEngine, SkeinEngineConfig } from 'tamber-shared/skein/engine/engine-types'
import type { SkeinSharingRegion } from 'tamber-shared/skein/sharing/invitations'
import type { SkeinSharingOrigin } from 'tamber-shared/skein/sharing/origins'
import {
  getMobileAuthOwner,
  isMobileAuthOwnerCurrent,
  type MobileAuthOwner,
  subscribeMobileAuthOwner,
} from '@/auth/auth-owner'
import { getSecureItem, setSecureItem } from '@/auth/secure-storage'
import { AUTH_API_BASE_URL, getActiveMobileSessionRealm } from '@/auth/session-realm'
import type { DeviceLinkClient } from '@/device-link/client/client'
import type { DeviceLinkClientOptions } from '@/device-link/client/client-types'
import type { RoutedDeviceLinkClient } from '@/device-link/client/routed-client'
import type { LinkContext } from '@/device-link/link-features'
import { currentMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { mobileSkeinScope } from '@/device-link/skein/skein-preferences'
import { CodedError } from '@/lib/coded-error'
import { Listeners } from '@/lib/listeners'
import { Generation } from '@/lib/owner-guard'
import { createSerialQueue } from '@/lib/serial-queue'
import { SingleFlight } from '@/lib/single-flight'
import { sha256 } from '@/platform/device/crypto'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { newSeed } from './seeds'
import { type IdentityCard, SkeinSharingClient } from './sharing-client'
import { originKey, readSharingBook, type SkeinSharingBook } from './sharing-records'
import type { SkeinSharingTransport } from './sharing-transport'

const BOOK_PREFIX = 'zephyn.skein.sharing.v2.'
/**
 * 43 characters of the base64url alphabet, the length of 32 bytes without padding: 256 bits at 6
 * bits a character come to 42.7, rounded up.
 */
const SEED = /^[A-Za-z0-9_-]{43}$/
const CARD_TIMEOUT_MS = 12_000

export type SharingContext = LinkContext
export interface SharingBinding {
  client: Pick<RoutedDeviceLinkClient, 'registerScopedConnection'>
  options: DeviceLinkClientOptions
}
/** The phone's way to the computer of one shared task. */
export interface SkeinSharingLive {
  api: PortableSkeinClient
  signer: SkeinEngine
  native: SkeinEngineConfig
  lease: SkeinSharingTransport
  socket?: SkeinSocket
}
/** Where the account takes part in what others share, and all that is open because of it. */
export interface SkeinSharingState {
  key: string
  context: SharingContext
  book: SkeinSharingBook
  /** Under which the book is stored; the secrets' keys begin with it. */
  storage: string
  /**
   * Services opened at the same moment share one run; two runs could each find nothing stored and
   * make different seeds.
   */
  seedPending: SingleFlight<'seed', string>
  /** Throws once the account or the settings are others. */
  guard(): void
  write: ReturnType<typeof createSerialQueue>
  /**
   * Keyed by originKey. The signer is kept beside its client because closeState has to destroy it
   * separately.
   */
  business: Map<string, { api: SkeinSharingClient; signer: SkeinEngine }>
  live: Map<string, SkeinSharingLive>
  /**
   * Release functions, under the same membership keys as connections and live; releaseRoute calls
   * each one as it drops it.
   */
  pins: Map<string, () => void>
  connections: Map<string, DeviceLinkClient>
  livePending: SingleFlight<string, SkeinSharingLive>
  binding?: SharingBinding
  /** The user's own tasks have no route: they are asked for where they were listed. */
  listedAt: Map<string, SkeinSharingOrigin>
  originSync: SingleFlight<'sync', void>
  originDigest: string
  /**
   * Before the first sync, the time passed since this value comes out as infinite.
   */
  originSyncedAt: number
}

const ownerChanged = () => new CodedError('SKEIN_OWNER_CHANGED')
/**
 * Moves on with each new load, each closing of the current state and each stop, which is what
 * makes the guards handed out earlier throw.
 */
const stops = new Generation()
let loading: { key: string; state: Promise<SkeinSharingState> } | null = null
let current: SkeinSharingState | null = null

export const sharingStateLoaded = new Listeners<[SkeinSharingState]>()
export const currentSharingState = (): SkeinSharingState | null => current
/**
 * Any realm other than 'cn' counts as 'global'.
 */
export const localRegion = (): SkeinSharingRegion => (getActiveMobileSessionRealm() === 'cn' ? 'cn' : 'global')

export async function stateFor(context: SharingContext): Promise<SkeinSharingState> {
  const owner = getMobileAuthOwner()
  const authBase = AUTH_API_BASE_URL
  if (!owner.accountId || !context.deviceId) throw ownerChanged()
  // A change in any of these four parts makes another key, and so another state.
  const key = JSON.stringify([owner.accountKey, owner.generation, context.deviceId, authBase])
  if (current?.key === key) {
    current.guard()
    return current
  }
  // Callers with the same key await one promise, so they get the same state object and the book is
  // read once.
  if (loading?.key === key) return loading.state
  if (current) closeState(current)
  // Taken after closeState, which moves the generation on itself; a token taken before it would be
  // outdated at once.
  const unstopped = stops.next(ownerChanged)
  const load = {
    key,
    state: loadState(key, context, owner, () => {
      unstopped.check()
      if (!isMobileAuthOwnerCurrent(owner) || AUTH_API_BASE_URL !== authBase) throw ownerChanged()
    }).finally(() => {
      // By now a stop or a load for another key may have replaced this entry, and that newer one
      // must stay.
      if (loading === load) loading = null
    }),
  }
  loading = load
  return load.state
}

async function loadState(
  key: string,
  context: SharingContext,
  { accountKey }: MobileAuthOwner,
  guard: () => void,
): Promise<SkeinSharingState> {
  // Unlike the key in stateFor, this leaves out the generation and the auth base, so the same
  // account on the same device finds its book again when only those have changed.
  const storage = BOOK_PREFIX + digestOf(JSON.stringify([accountKey, context.deviceId]))
  const text = await keyValueStore.getItem(storage)
  // A read that ends after a change of account must fail here, before its state could become the
  // current one.
  guard()
  const book = readSharingBook(text)
  const state: SkeinSharingState = {
    ...{ key, context, book, storage, guard, write: createSerialQueue() },
    ...{ business: new Map(), live: new Map(), pins: new Map(), connections: new Map(), listedAt: new Map() },
    ...{ seedPending: new SingleFlight(), livePending: new SingleFlight(), originSync: new SingleFlight() },
    ...{ originDigest: '', originSyncedAt: Number.NEGATIVE_INFINITY },
  }
  // Set before the listeners run, so that currentSharingState already gives them this state.
  current = state
  sharingStateLoaded.emit(state)
  return state
}

/** The account's secret for all sharing services. Most people never ask one, and need none. */
async function businessSeed({ storage, guard }: SkeinSharingState): Promise<string> {
  const key = `${storage}.business`
  const known = await getSecureItem(key)
  guard()
  if (known !== null) {
    // A stored value of the wrong shape is an error and is left in place. Making a new seed
    // instead would quietly give the account other keys.
    if (!SEED.test(known)) throw new CodedError('SKEIN_SHARING_SEED_UNREADABLE')
    return known
  }
  const seed = newSeed()
  // Stored before it is returned: if the write fails, no signer is made from a seed that the next
  // start couldn't find.
  await setSecureItem(key, seed, { thisDeviceOnly: true })
  guard()
  return seed
}

export function closeState(state: SkeinSharingState): void {
  // Only closing the current state moves the generation on. An older state closed late must not
  // invalidate the guard of the one that followed it.
  if (current === state) {
    current = null
    stops.next()
  }
  state.binding = undefined
  // A route may be in only one of the three maps, hence the union, and it is a copy because
  // releaseRoute deletes from them. Each call runs synchronously up to the signer's destruction,
  // so connections, leases and sockets are already closed when closeState returns.
  for (const key of new Set([...state.pins.keys(), ...state.connections.keys(), ...state.live.keys()]))
    void releaseRoute(state, key)
  for (const { api, signer } of state.business.values()) {
    api.close()
    void signer.destroy()
  }
  state.business.clear()
}

/** Ends the phone's connection for one membership; what it was made of is gone with it. */
export async function releaseRoute(state: SkeinSharingState, key: string): Promise<void> {
  state.connections.get(key)?.stop()
  state.pins.get(key)?.()
  state.connections.delete(key)
  state.pins.delete(key)
  await releaseLive(state, key)
}

/** The next connection asks for the guest's right again. */
export async function releaseLive(state: SkeinSharingState, key: string): Promise<void> {
  // Leaves the map before it is closed, so nobody can look up a half-closed entry, and a second
  // call finds nothing to do. Connection and pin stay, unlike in releaseRoute.
  const live = state.live.get(key)
  state.live.delete(key)
  live?.lease.close()
  live?.socket?.close()
  await live?.signer.destroy()
}

export function stopMobileSkeinSharing(): void {
  // A load under way has no current state to close; this step is what makes its guard fail.
  // Clearing loading then lets the next stateFor start afresh instead of joining that load.
  stops.next()
  loading = null
  if (current) closeState(current)
}

/** The phone's own client of the network that this service belongs to, if it is a member there. */
function memberAt(origin: SkeinSharingOrigin): PortableSkeinClient | null {
  const api = currentMobileSkeinIdentity()?.api
  // Without an identity api is undefined and the first comparison fails. The address alone doesn't
  // decide it: network and root key must match too.
  const isSame =
    api?.base === origin.server &&
    api.certificate.networkId === origin.networkId &&
    api.rootPublicKey === origin.rootPublicKey
  return isSame ? api : null
}
export const isOwnNetwork = (origin: SkeinSharingOrigin): boolean => memberAt(origin) !== null

/** The account's client of one sharing service. */
export async function business(state: SkeinSharingState, origin: SkeinSharingOrigin): Promise<SkeinSharingClient> {
  const { context, guard } = state
  const key = originKey(origin)
  guard()
  const known = state.business.get(key)
  if (known) return known.api
  const { apiFetch, deviceId } = context
  const seed = await state.seedPending.run('seed', () => businessSeed(state))
  const signer = await MobileSkeinEngine.create(
    { seed, context: SKEIN_LABELS.sharingBusiness, deviceId, udp: false },
    guard,
  )
  guard()
  // Two callers can both miss the first look-up and each create a signer. The one that arrives
  // here second destroys its own and takes the first one's client. No await lies between this
  // look-up and the set below, so an entry is never overwritten.
  const meanwhile = state.business.get(key)
  if (meanwhile) {
    await signer.destroy()
    return meanwhile.api
  }
  const member = memberAt(origin)
  try {
    const api = new SkeinSharingClient({
      ...{ base: origin.server, networkId: origin.networkId, rootPublicKey: origin.rootPublicKey },
      ...{ signer, hash: sha256, assertCurrent: guard },
      ...(member && {
        // Added only when the service belongs to the phone's own network; otherwise member is null
        // and the spread adds nothing.
        memberAuthorization: (method: string, path: string, body: string) => member.header(method, path, body),
        ownerPinnedHttp: true,
      }),
      getIdentityCard: (nonce) =>
        apiFetch<IdentityCard>('/api/me/identity-card', {
          ...{ method: 'POST', baseUrl: AUTH_API_BASE_URL, cache: 'no-store', timeoutMs: CARD_TIMEOUT_MS },
          body: { audience: 'zephyn-skein-sharing', purpose: 'network-session', nonce },
          assertCurrent: guard,
        }),
    })
    // From here on closeState is responsible for the signer.
    state.business.set(key, { api, signer })
    return api
  } catch (error) {
    // The signer isn't in the map yet, so nothing else would destroy it.
    await signer.destroy()
    throw error
  }
}

subscribeMobileAuthOwner(stopMobileSkeinSharing)
let scope = mobileSkeinScope.get()
mobileSkeinScope.subscribe(() => {
  const next = mobileSkeinScope.get()
  // A notification that leaves the value as it was must not close open connections.
  if (next !== scope) stopMobileSkeinSharing()
  scope = next
})
