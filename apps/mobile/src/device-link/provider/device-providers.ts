/*
 * Caches each computer's provider directory in memory and tells listeners when it changes, fails
 * or is given up. A read runs through startRead: the host is asked, with retries, its order is
 * applied, unfit records are dropped, and the expiry learns how long the answer holds. Ordinary
 * callers get the kept directory or join the running read, while fresh callers ask even when one
 * is kept. Eviction and refused access empty the store and the expiry together. The module exports
 * the methods of one shared instance; another can be built with its own clock.
 */
import type { RegistryProvider } from 'model-providers/provider-registry'
import type { ProviderDirectory } from 'tamber-shared/records'
import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { type Clock, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { DeviceStore } from '@/lib/device-store'
import { KeyedListeners } from '@/lib/keyed-listeners'
import { asRecord, readFitting } from '@/lib/read-record'
import { retry } from '@/lib/retry'
import { MetadataSnapshotExpiry, momentOf } from './catalogs/metadata-snapshot-expiry'
import { isProviderAccessDeniedError } from './catalogs/provider-metadata-continuity'
import { readProviderRecord } from './catalogs/provider-records'

const READ_ATTEMPTS = 3
const RETRY_DELAY_MS = 250

/** A computer's providers as the phone keeps them. */
export type DeviceProviderDirectory = Omit<ProviderDirectory<RegistryProvider>, 'providerOrder'>
export type ReadDeviceProviders = () => Promise<ProviderDirectory>
/** "fresh-invalidate": a newer list is on its way, the old one may stay on screen. "evict": there is none any more. */
export type ProvidersGenerationReason = 'evict' | 'fresh-invalidate'

export function createDeviceProviders(clock: Clock = systemClock) {
  const store = new DeviceStore<DeviceProviderDirectory>('Provider read superseded')
  const expiry = new MetadataSnapshotExpiry(clock)
  const errors = new KeyedListeners<[unknown]>()
  const generations = new KeyedListeners<[ProvidersGenerationReason]>()
  // Marks the promises of fresh reads, so that a later fresh call joins them instead of overtaking
  // them. The set is weak and does not hold finished reads in memory.
  const freshReads = new WeakSet<Promise<unknown>>()
  const fetchEpochs = new Map<string, unknown>()

  async function readWithRetry(read: ReadDeviceProviders, isCurrent: () => boolean): Promise<ProviderDirectory> {
    return retry(async () => orderDeviceProviders(await read()), {
      attempts: READ_ATTEMPTS,
      // Three attempts have two waits between them: 250 * 2^0 = 250 ms, then 250 * 2^1 = 500 ms.
      delayMs: (attempt) => RETRY_DELAY_MS * 2 ** attempt,
      // Only a host that is not ready yet is asked again, and a read that was overtaken or evicted
      // sends no further requests.
      shouldRetry: (error) => isDeviceProvidersVisibilityNotReadyError(error) && isCurrent(),
      clock,
    })
  }

  function startRead(deviceId: string, read: ReadDeviceProviders): Promise<DeviceProviderDirectory> {
    return store.read(deviceId, async (isCurrent) => {
      // Taken before the request goes out, so that the time spent waiting and retrying can count
      // against the lifetime the host names.
      const start = momentOf(clock)
      try {
        const { providerOrder, ...reply } = await readWithRetry(read, isCurrent)
        const directory = { ...reply, providers: readFitting(reply.providers, readProviderRecord) }
        // An overtaken read must leave the expiry alone, which may belong to a newer directory by
        // now; its own callers still get its result.
        if (isCurrent() && !expiry.remember(deviceId, directory, start, () => expire(deviceId))) {
          // An answer that is already out of date also removes the directory kept before. The
          // error has the code of a host that is not ready, but it is thrown outside the retry, so
          // the host is not asked again.
          store.remove(deviceId)
          const text = '[MODEL_VISIBILITY_NOT_READY] Provider directory snapshot expired'
          throw new CodedError('MODEL_VISIBILITY_NOT_READY', text)
        }
        return directory
      } catch (error) {
        // The failure of an overtaken read reaches its own callers, but neither removes the list
        // nor reaches the error listeners.
        if (isCurrent()) reportFailure(deviceId, error)
        throw error
      }
    })
  }

  function reportFailure(deviceId: string, error: unknown): void {
    const isRefused = remoteErrorCode(error) === 'PRECONDITION_FAILED' || isProviderAccessDeniedError(error)
    // A refusal or an unsupported channel takes the list away; other failures, such as a timeout,
    // leave it on screen. The listeners hear of both.
    if (isRefused || isDeviceProvidersUnsupportedError(error)) {
      expiry.forget(deviceId)
      store.remove(deviceId)
    }
    errors.emit(deviceId, error)
  }

  function expire(deviceId: string): void {
    store.evict(deviceId)
    // Noted after the eviction. If the generation has moved on when the microtask runs, this
    // notice is out of date and is dropped.
    const generation = store.generation(deviceId)
    // The caller may be a component that draws; it learns of the change after that.
    queueMicrotask(() => {
      if (store.generation(deviceId) === generation) generations.emit(deviceId, 'evict')
    })
  }

  function getCachedDeviceProviders(deviceId: string): DeviceProviderDirectory | undefined {
    // Validity is checked at each access, so a directory past its time is not handed out.
    return expiry.valid(deviceId) ? store.get(deviceId) : undefined
  }

  function evictDeviceProviders(deviceId: string): void {
    expiry.forget(deviceId)
    store.evict(deviceId)
    // Comes last, so that a listener that looks into the cache finds it already empty.
    generations.emit(deviceId, 'evict')
  }

  return {
    getCachedDeviceProviders,
    evictDeviceProviders,

    /** The kept directory, else the read that runs, else a new one. */
    fetchDeviceProviders(deviceId: string, read: ReadDeviceProviders): Promise<DeviceProviderDirectory> {
      const cached = getCachedDeviceProviders(deviceId)
      return cached ? Promise.resolve(cached) : startRead(deviceId, read)
    },

    /** Asks the computer even though a directory is kept; an ordinary read that runs counts no more. */
    fetchDeviceProvidersFresh(deviceId: string, read: ReadDeviceProviders): Promise<DeviceProviderDirectory> {
      const running = store.running(deviceId)
      // A running ordinary read was asked before this call and may bring an older list, so it is
      // superseded. A running fresh read is left alone, and startRead joins it.
      if (running && !freshReads.has(running)) {
        store.supersede(deviceId)
        generations.emit(deviceId, 'fresh-invalidate')
      }
      const fresh = startRead(deviceId, read)
      freshReads.add(fresh)
      return fresh
    },

    // Starts no read itself; whoever wants the newer list has to fetch it afterwards.
    invalidateDeviceProvidersForRefresh(deviceId: string): void {
      expiry.forget(deviceId)
      store.invalidate(deviceId)
      generations.emit(deviceId, 'fresh-invalidate')
    },

    clearAllDeviceProviders(): void {
      for (const deviceId of store.deviceIds()) evictDeviceProviders(deviceId)
    },

    getDeviceProvidersGen: (deviceId: string): number => store.generation(deviceId),

    subscribeDeviceProviders(deviceId: string, listener: (directory: DeviceProviderDirectory) => void): () => void {
      return store.subscribe(deviceId, () => {
        const directory = store.get(deviceId)
        // Without a directory this listener is not called; an eviction is told through the
        // generation listeners.
        if (directory) listener(directory)
      })
    },
    subscribeDeviceProvidersError: (deviceId: string, listener: (error: unknown) => void): (() => void) =>
      errors.add(deviceId, listener),
    subscribeDeviceProvidersGen: (
      deviceId: string,
      listener: (reason: ProvidersGenerationReason) => void,
    ): (() => void) => generations.add(deviceId, listener),

    /** The connection epoch under which the directory was last confirmed. */
    markDeviceFetchEpoch: (deviceId: string, epoch: unknown): void => void fetchEpochs.set(deviceId, epoch),
    getDeviceFetchEpoch: (deviceId: string): unknown => fetchEpochs.get(deviceId),
  }
}

export const {
  getCachedDeviceProviders,
  evictDeviceProviders,
  fetchDeviceProviders,
  fetchDeviceProvidersFresh,
  invalidateDeviceProvidersForRefresh,
  clearAllDeviceProviders,
  getDeviceProvidersGen,
  subscribeDeviceProviders,
  subscribeDeviceProvidersError,
  subscribeDeviceProvidersGen,
  markDeviceFetchEpoch,
  getDeviceFetchEpoch,
} = createDeviceProviders()

/** The providers in the order that the host names, the others after them; each id once. */
export function orderDeviceProviders<Reply extends ProviderDirectory>(reply: Reply): Reply {
  const { providers, providerOrder } = reply
  // The reply comes from another computer, so its shape is checked here despite the type; without
  // both arrays it goes back unchanged.
  if (!Array.isArray(providerOrder) || !Array.isArray(providers)) return reply
  const idOf = (provider: unknown) => asRecord(provider)?.id
  const byId = new Map(providers.map((provider) => [idOf(provider), provider]))
  // A Map keeps the order of insertion, so the named ids go in first and the rest follow. With a,
  // b, c and the order b, x the result is b, a, c.
  const placed = new Map<unknown, unknown>()
  for (const id of providerOrder) if (byId.get(id)) placed.set(id, byId.get(id))
  for (const provider of providers) if (!placed.has(idOf(provider))) placed.set(idOf(provider), provider)
  return { ...reply, providers: [...placed.values()] }
}

export function isDeviceProvidersVisibilityNotReadyError(error: unknown): boolean {
  return remoteErrorCode(error) === 'MODEL_VISIBILITY_NOT_READY'
}

export const isDeviceProvidersUnsupportedError = isChannelRefused
