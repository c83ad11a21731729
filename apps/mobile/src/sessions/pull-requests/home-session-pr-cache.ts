import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { KeyedListeners } from '@/lib/keyed-listeners'
import { PR_STATUS_REFRESH_INTERVAL_MS } from './pr-status'
import { type HomeSessionPrInfo, knownPrStatus, type PrRead } from './session-pull-requests'
import { readStoredPrs, removeStoredPrs, type StoredPr, writeStoredPrs } from './stored-pull-requests'

const MAX_ENTRIES = 300
const EVENTFUL_INTERVAL_MS = 10_000
const SHORTEST_WAIT_MS = 1_000
const STORE_DELAY_MS = 1_200

/** Whose stored rows an entry belongs to. The scope is the account generation. */
export interface PrPersistTarget extends Omit<StoredPr, 'value'> {
  scope: number
  userId: string
}
interface Entry {
  /** When its last read began. */
  fetchedAt: number
  refreshKey: unknown
  value: HomeSessionPrInfo | null
  persist?: PrPersistTarget
  /** A read has completed: what was stored earlier says no more. */
  confirmed: boolean
  read: PrRead | null
}

/** Least recently read first. */
const entries = new Map<string, Entry>()
const listeners = new KeyedListeners()
const hydrations = new Map<string, Promise<void>>()
let clears = 0
let storeTimer: Timer | null = null

export const homeSessionPrCacheKey = (scope: number, deviceId: string, sessionId: string, related = false): string =>
  JSON.stringify([String(scope), deviceId, sessionId]) + (related ? ':related' : '')

export const readHomeSessionPr = (key: string): HomeSessionPrInfo | null => entries.get(key)?.value ?? null
export const subscribeHomeSessionPr = (key: string, listener: () => void): (() => void) => listeners.add(key, listener)

export interface PrRefresh {
  /** Something suggests news: only a very young answer is good enough. */
  eventful?: boolean
  now?: number
  persist?: PrPersistTarget
  /** Another value than at the last read makes the request eventful. */
  refreshKey?: unknown
}

/** Reads unless what is known is fresh. A number above 0 is the time after which to ask again. */
export function refreshHomeSessionPr(
  key: string,
  start: (known: HomeSessionPrInfo | null) => PrRead,
  { eventful = false, now = Date.now(), persist, refreshKey }: PrRefresh = {},
  clock: Clock = systemClock,
): number {
  const known = entries.get(key)
  if (known) {
    const age = now - known.fetchedAt
    const isEventful = eventful || known.refreshKey !== refreshKey
    const wait = EVENTFUL_INTERVAL_MS - age
    if (known.read) return isEventful ? Math.max(wait, SHORTEST_WAIT_MS) : 0
    if (age < (isEventful ? EVENTFUL_INTERVAL_MS : PR_STATUS_REFRESH_INTERVAL_MS)) return isEventful ? wait : 0
  }
  const value = known?.value ?? null
  const read = start(value)
  const target = persist ?? known?.persist
  const entry: Entry = {
    fetchedAt: now,
    refreshKey,
    value,
    persist: target,
    confirmed: known?.confirmed ?? false,
    read,
  }
  put(key, entry)
  read
    .then(
      (result) => {
        if (entries.get(key) !== entry) return
        entry.value = result && withKnownStatuses(result, value)
        entry.confirmed = true
        if (target) storeSoon(target, clock)
      },
      () => undefined,
    )
    .finally(() => {
      entry.read = null
      listeners.emit(key)
    })
  return 0
}

function withKnownStatuses(info: HomeSessionPrInfo, known: HomeSessionPrInfo | null): HomeSessionPrInfo {
  const complete = <Part extends Pick<HomeSessionPrInfo, 'ref' | 'status'>>(part: Part): Part =>
    part.status ? part : { ...part, status: knownPrStatus(known, part.ref) }
  return { ...complete(info), ...(info.additional && { additional: info.additional.map(complete) }) }
}

function put(key: string, entry: Entry): void {
  entries.delete(key)
  entries.set(key, entry)
  for (const oldest of entries.keys()) {
    if (entries.size <= MAX_ENTRIES) return
    entries.delete(oldest)
  }
}

/** The next request reads at once, and an answer on its way comes too late. */
export function expireHomeSessionPr(key: string): void {
  const entry = entries.get(key)
  if (!entry) return
  entry.read?.cancel()
  entries.set(key, { ...entry, fetchedAt: Number.NEGATIVE_INFINITY, read: null })
}

const hydrationKey = (scope: number, userId: string) => JSON.stringify([scope, userId])

/** What was known at the last run, once for each account; anything read since wins. */
export function hydrateHomeSessionPr(scope: number, userId: string): Promise<void> {
  if (!userId.trim()) return Promise.resolve()
  const id = hydrationKey(scope, userId)
  const hydration = hydrations.get(id) ?? hydrate(scope, userId)
  hydrations.set(id, hydration)
  return hydration
}

async function hydrate(scope: number, userId: string): Promise<void> {
  const clearsBefore = clears
  const rows = await readStoredPrs(userId)
  if (clears !== clearsBefore) return
  for (const { value, ...place } of rows.reverse()) {
    const key = homeSessionPrCacheKey(scope, place.deviceId, place.sessionId, place.related)
    const known = entries.get(key)
    if (known?.value || known?.confirmed) continue
    const persist = { scope, userId, ...place }
    if (known) Object.assign(known, { value, persist: known.persist ?? persist })
    else {
      const fetchedAt = Number.NEGATIVE_INFINITY
      put(key, { fetchedAt, refreshKey: undefined, value, persist, confirmed: false, read: null })
    }
    listeners.emit(key)
  }
}

function storeSoon(target: PrPersistTarget, clock: Clock): void {
  clock.clearTimeout(storeTimer)
  storeTimer = clock.setTimeout(() => {
    storeTimer = null
    void store(target)
  }, STORE_DELAY_MS)
}

/** Waits for the stored rows: those not loaded yet must not be lost. */
async function store({ scope, userId }: PrPersistTarget): Promise<void> {
  const clearsBefore = clears
  const isWanted = () => clears === clearsBefore
  await hydrations.get(hydrationKey(scope, userId))
  if (!isWanted()) return
  const rows = [...entries.values()].reverse().flatMap(({ value, persist }): StoredPr[] => {
    if (!value || persist?.scope !== scope || persist.userId !== userId) return []
    const { deviceId, sessionId, related } = persist
    return [{ deviceId, sessionId, related, value }]
  })
  await writeStoredPrs(userId, rows, isWanted)
}

export async function clearHomeSessionPrCache(clock: Clock = systemClock): Promise<void> {
  clears += 1
  clock.clearTimeout(storeTimer)
  storeTimer = null
  hydrations.clear()
  entries.clear()
  await removeStoredPrs()
}
