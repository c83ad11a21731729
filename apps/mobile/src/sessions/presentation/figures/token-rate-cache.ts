import { LruCache } from '@/lib/lru-cache'
import type { RateHistory } from './token-rate'

/** By session, so that the curve is still there when the user comes back to it. */
const histories = new LruCache<string, RateHistory>({ maxEntries: 20 })

export const loadCachedRateHistory = (key: string): RateHistory | null => histories.get(key) ?? null

export function saveCachedRateHistory(key: string, history: RateHistory): void {
  if (history.samples.length > 0) histories.set(key, history)
}

export const clearRateHistoryCache = (): void => histories.clear()
