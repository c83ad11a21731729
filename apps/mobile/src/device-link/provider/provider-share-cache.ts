/*
 * Caches the provider shares each computer received and decides how long a share and its catalogue
 * may be shown without fresh word. A refresh reads and parses an answer, notes the trust it gives
 * each share, merges it with the cached entries, then stores and announces the result. The share
 * entries, trust records and catalogue expiries are kept apart under the same device and share
 * ids, so removals go through forgetShare or forgetDevice to keep them in step. Deadlines count
 * from the moment a read began.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { DeviceStore } from '@/lib/device-store'
import { KeyedListeners } from '@/lib/keyed-listeners'
import { later, MetadataSnapshotExpiry, type Moment, momentOf, msUntil } from './catalogs/metadata-snapshot-expiry'
import { isProviderAccessDeniedError, PROVIDER_METADATA_TRUST_MS } from './catalogs/provider-metadata-continuity'
import {
  mergeProviderShareCatalogs,
  type ProviderShareCatalogEntry,
  type ProviderShareCatalogs,
  parseProviderShareCatalogsResult,
  withoutPayload,
} from './catalogs/provider-share-catalogs'
import { isDeviceProvidersUnsupportedError } from './device-providers'

type Entries = ProviderShareCatalogEntry[]
type EntriesListener = (entries: Entries) => void

/** What is known of one share beside its entry. */
interface ShareTrust {
  /**
   * The start of the read that last listed the share, not the arrival of its answer.
   */
  reportedAt: Moment
  /** Until when the sharing computer vouches for the catalogue. */
  trustedUntil?: Moment
  /** Set while the share is missing from incomplete answers. */
  missing?: { deadline: Moment; timer: Timer }
}

/** The provider shares that each computer received. */
export function createProviderShareCache(clock: Clock = systemClock) {
  const store = new DeviceStore<Entries>()
  const listeners = new KeyedListeners<[Entries]>()
  const payloads = new MetadataSnapshotExpiry(clock)
  const trusts = new Map<string, Map<string, ShareTrust>>()
  const completeness = new Map<string, boolean>()
  const pendingNotices = new Set<string>()

  function notify(deviceId: string, entries: Entries): void {
    // Takes back a notice still queued by notifyLater, since this one already carries the newest
    // entries.
    pendingNotices.delete(deviceId)
    listeners.emit(deviceId, entries)
  }

  /** For changes that a mere look at the cache brought about: whoever looked may be drawing. */
  function notifyLater(deviceId: string): void {
    // Several changes before the microtask runs make one notice, which reads the entries only
    // then.
    if (pendingNotices.has(deviceId)) return
    pendingNotices.add(deviceId)
    queueMicrotask(() => {
      const entries = store.get(deviceId)
      if (pendingNotices.delete(deviceId) && entries) listeners.emit(deviceId, entries)
    })
  }

  function forgetShare(deviceId: string, shareId: string): void {
    const shares = trusts.get(deviceId)
    clock.clearTimeout(shares?.get(shareId)?.missing?.timer)
    shares?.delete(shareId)
    payloads.forget(payloadKey(deviceId, shareId))
  }

  // Shares go first: their timers are found through the trust map, which is deleted afterwards.
  // Listeners are not told here.
  function forgetDevice(deviceId: string): void {
    for (const shareId of [...(trusts.get(deviceId)?.keys() ?? [])]) forgetShare(deviceId, shareId)
    trusts.delete(deviceId)
    completeness.delete(deviceId)
    pendingNotices.delete(deviceId)
    store.evict(deviceId)
  }

  function evictProviderShareCatalogs(deviceId: string): void {
    forgetDevice(deviceId)
    notify(deviceId, [])
  }

  // The share stays listed without its catalogue. The notice is deferred because a look at the
  // cache can lead here too.
  function expirePayload(deviceId: string, shareId: string): void {
    const entries = store.get(deviceId) ?? []
    store.set(
      deviceId,
      entries.map((entry) => (entry.shareId === shareId ? withoutPayload(entry) : entry)),
    )
    notifyLater(deviceId)
  }

  // Leaves the notice to its callers: the timer tells listeners at once, a look at the cache
  // later.
  function dropMissing(deviceId: string, shareId: string): Entries {
    forgetShare(deviceId, shareId)
    const entries = (store.get(deviceId) ?? []).filter((entry) => entry.shareId !== shareId)
    store.set(deviceId, entries)
    return entries
  }

  /** Whether a share that an incomplete answer left out may stay for now. */
  function mayStay(deviceId: string, trust: ShareTrust, shareId: string): boolean {
    // The deadline set at the first omission holds, so a row of incomplete answers cannot keep a
    // share alive.
    if (trust.missing) return msUntil(trust.missing.deadline, clock) > 0
    const longest = later(trust.reportedAt, PROVIDER_METADATA_TRUST_MS)
    const { wall, mono } = trust.trustedUntil ?? longest
    // The earlier limit wins on the wall clock and the monotonic clock separately. A share vouched
    // for five minutes goes after five; one without a vouch, or with a longer one, goes after
    // PROVIDER_METADATA_TRUST_MS.
    const deadline = { wall: Math.min(longest.wall, wall), mono: Math.min(longest.mono, mono) }
    if (msUntil(deadline, clock) <= 0) return false
    // Waits at least one millisecond, so that a fraction left over cannot make check re-arm
    // without delay.
    const arm = (): Timer => clock.setTimeout(check, Math.max(1, msUntil(deadline, clock)))
    const missing = { deadline, timer: arm() }
    function check() {
      if (trust.missing !== missing) return
      // The clock decides, not the firing: a timer that comes early is set again for the rest.
      if (msUntil(deadline, clock) > 0) missing.timer = arm()
      else notify(deviceId, dropMissing(deviceId, shareId))
    }
    trust.missing = missing
    return true
  }

  function getCachedProviderShareCatalogs(deviceId: string): Entries | undefined {
    // A deadline may have passed before its timer ran, so a look applies it as well. The list is
    // copied because dropMissing deletes from the map.
    for (const [shareId, { missing }] of [...(trusts.get(deviceId) ?? [])]) {
      if (!missing || msUntil(missing.deadline, clock) > 0) continue
      dropMissing(deviceId, shareId)
      notifyLater(deviceId)
    }
    // Called for its effect, not its answer: an expiry found here may replace the stored entries,
    // hence the second read of the store below.
    for (const entry of store.get(deviceId) ?? []) payloads.valid(payloadKey(deviceId, entry.shareId))
    return store.get(deviceId)
  }

  /** Notes what the answer says of each share, and gives those whose catalogue may not be shown. */
  function noteReported(deviceId: string, entries: Entries, start: Moment): Set<string> {
    const shares = trusts.get(deviceId) ?? new Map<string, ShareTrust>()
    trusts.set(deviceId, shares)
    const hidden = new Set<string>()
    for (const { shareId, status, payload } of entries) {
      const known = shares.get(shareId)
      clock.clearTimeout(known?.missing?.timer)
      // The new record has no missing mark: the share is back, and its old timer was cleared
      // above. The earlier vouch is carried over for now.
      const trust: ShareTrust = { reportedAt: start, trustedUntil: known?.trustedUntil }
      shares.set(shareId, trust)
      const key = payloadKey(deviceId, shareId)
      // An active share sent without a catalogue says nothing against the earlier one, so that and
      // its vouch stay in force.
      if (status === 'active' && !payload) continue
      trust.trustedUntil = undefined
      if (status === 'paused') payloads.forget(key)
      // Counted from the start of the read, so the time the answer took shortens the catalogue's
      // life instead of lengthening it.
      const isShown =
        status === 'active' && payloads.remember(key, payload, start, () => expirePayload(deviceId, shareId))
      const vouchedMs = payload?.providerContinuity?.remainingMs
      if (!isShown) hidden.add(shareId)
      else if (vouchedMs !== undefined) trust.trustedUntil = later(start, vouchedMs)
    }
    return hidden
  }

  function applyAnswer(deviceId: string, answer: ProviderShareCatalogs, start: Moment): Entries {
    completeness.set(deviceId, answer.ready)
    // Must come before the cached entries are read: it lifts the missing mark from shares that are
    // back, which that read could otherwise drop as overdue.
    const hidden = noteReported(deviceId, answer.entries, start)
    const hide = (entry: ProviderShareCatalogEntry) => (hidden.has(entry.shareId) ? withoutPayload(entry) : entry)
    // Hidden catalogues are stripped from the old entries too, or the merge could bring them back.
    const previous = (getCachedProviderShareCatalogs(deviceId) ?? []).map(hide)
    const next = answer.entries.map(hide)
    const shares = trusts.get(deviceId) as Map<string, ShareTrust>
    for (const entry of next) {
      const known = previous.find((other) => other.shareId === entry.shareId)
      const trust = shares.get(entry.shareId)
      // With no catalogue before or now there is nothing to vouch for; if the share goes missing
      // later, its last report alone sets the limit.
      if (trust && !entry.payload && !known?.payload) trust.trustedUntil = undefined
    }
    const reported = new Set(next.map((entry) => entry.agentDeviceId))
    // A complete answer is final, so what it omits gets no grace.
    const missing = answer.ready ? [] : previous.filter((entry) => !reported.has(entry.agentDeviceId))
    const kept = missing.filter((entry) => {
      const trust = shares.get(entry.shareId)
      return trust && mayStay(deviceId, trust, entry.shareId)
    })
    const merged = mergeProviderShareCatalogs(previous, [...next, ...kept])
    const listed = new Set(merged.map((entry) => entry.shareId))
    // Runs after the merge, when it is settled who stays; this stops the timers and forgets the
    // catalogues of dropped shares.
    for (const shareId of [...shares.keys()]) if (!listed.has(shareId)) forgetShare(deviceId, shareId)
    store.set(deviceId, merged)
    notify(deviceId, merged)
    return merged
  }

  return {
    getCachedProviderShareCatalogs,
    evictProviderShareCatalogs,

    /** Asks the computer which shares it received; callers meanwhile join. */
    refreshProviderShareCatalogs(deviceId: string, read: () => Promise<unknown>): Promise<Entries> {
      return store.share(deviceId, async (isCurrent) => {
        const start = momentOf(clock)
        let answer: ProviderShareCatalogs
        try {
          answer = parseProviderShareCatalogsResult(await read())
        } catch (error) {
          if (!isDeviceProvidersUnsupportedError(error)) {
            // A refusal that arrives after the cache moved on must not drop newer entries. Other
            // failures leave the cache as it was, and both kinds reach the caller.
            if (isProviderAccessDeniedError(error) && isCurrent()) evictProviderShareCatalogs(deviceId)
            throw error
          }
          answer = { entries: [], ready: true }
        }
        // An outdated read still answers its callers but leaves no trace in the cache.
        return isCurrent() ? applyAnswer(deviceId, answer, start) : answer.entries
      })
    },

    /** Undefined before the first answer; only false means that shares may still come. */
    isProviderShareCatalogComplete: (deviceId: string): boolean | undefined => completeness.get(deviceId),

    subscribeProviderShareCatalogs: (deviceId: string, listener: EntriesListener): (() => void) =>
      listeners.add(deviceId, listener),

    // Listeners stay subscribed and hear nothing of this, unlike with an eviction.
    clearAllProviderShareCatalogs(): void {
      for (const deviceId of store.deviceIds()) forgetDevice(deviceId)
    },
  }
}

/**
 * One cache on the system clock for the whole process; createProviderShareCache gives a separate
 * one on another clock.
 */
export const {
  getCachedProviderShareCatalogs,
  evictProviderShareCatalogs,
  refreshProviderShareCatalogs,
  isProviderShareCatalogComplete,
  subscribeProviderShareCatalogs,
  clearAllProviderShareCatalogs,
} = createProviderShareCache()

function payloadKey(deviceId: string, shareId: string): string {
  // Encoded as an array so that different pairs cannot meet in one key, as 'a:b' with 'c' and 'a'
  // with 'b:c' would if joined by a colon.
  return JSON.stringify([deviceId, shareId])
}
