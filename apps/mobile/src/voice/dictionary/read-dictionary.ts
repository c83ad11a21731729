/*
 * Reads dictionaries from unknown data, decides which of two is fresher, and builds the list of
 * terms to show. Reading drops what it can't use, so the comparisons and the list work on checked
 * fields. Freshness goes by the state vectors first and falls back to times where these don't
 * decide.
 */
import { VOICE_DICTIONARY_MAX_ALIASES, VOICE_DICTIONARY_MAX_ENTRIES } from 'tamber-shared/voice'
import { hlcNodeId, isCanonicalHlc } from 'tamber-shared/voice-dictionary/hybrid-clock'
import { dictionaryTermKey } from 'tamber-shared/voice-dictionary/term-key'
import { asRecord } from '@/lib/read-record'

export interface DictionaryEntry {
  text: string
  frequency: number
  aliases: { text: string; count: number }[]
}
export interface CachedDictionary {
  entries: DictionaryEntry[]
  /** 0: never. */
  fetchedAt: number
  stateVector?: Record<string, string>
  emittedAt?: number
}

/**
 * 2.9 counts as 2; zero, a negative number, NaN or a number written as text counts as 1.
 */
const count = (value: unknown): number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 1
const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '')
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/**
 * A list of one or none, so that flatMap drops an entry without text.
 */
function readEntry(value: unknown): DictionaryEntry[] {
  const entry = asRecord(value)
  const text = trimmed(entry?.text)
  if (!text) return []
  const aliases = list(entry?.aliases).flatMap((item) => {
    const alias = trimmed(asRecord(item)?.text)
    return alias ? [{ text: alias, count: count(asRecord(item)?.count) }] : []
  })
  return [{ text, frequency: count(entry?.frequency), aliases: aliases.slice(0, VOICE_DICTIONARY_MAX_ALIASES) }]
}

/** What is damaged costs only itself. */
export function readDictionary(value: unknown, fetchedAt: number): CachedDictionary {
  const record = asRecord(value)
  // Cut after the damaged entries are gone, so they take no places from good ones.
  const entries = list(record?.entries).flatMap(readEntry).slice(0, VOICE_DICTIONARY_MAX_ENTRIES)
  // A stamp stays only under the node that it names itself. If none is left, the dictionary has no
  // state vector at all, and the comparison below treats it as one without clocks.
  const stamps = Object.entries(asRecord(record?.stateVector) ?? {}).filter(
    (pair): pair is [string, string] => pair[0] !== '' && isCanonicalHlc(pair[1]) && hlcNodeId(pair[1]) === pair[0],
  )
  const { emittedAt } = record ?? {}
  return {
    ...{ entries, fetchedAt },
    ...(stamps.length > 0 && { stateVector: Object.fromEntries(stamps) }),
    ...(typeof emittedAt === 'number' && emittedAt > 0 && { emittedAt: Math.floor(emittedAt) }),
  }
}

type Vector = Record<string, string>
/**
 * Stamps are compared as text. A node that a lacks reads as empty, which sorts before every stamp,
 * so a is then behind.
 */
const dominates = (a: Vector, b: Vector) => Object.entries(b).every(([node, stamp]) => (a[node] ?? '') >= stamp)

/** Null when the clocks can't tell. */
function fresherByClock(a: CachedDictionary, b: CachedDictionary): boolean | null {
  // With a vector on one side only, that side is fresher; with none, the clocks can't tell.
  if (!a.stateVector || !b.stateVector) return a.stateVector || b.stateVector ? a.stateVector !== undefined : null
  const isAhead = dominates(a.stateVector, b.stateVector)
  // Equal answers mean the same vector or two that went separate ways: {p: 2, q: 1} and {p: 1, q:
  // 2} each lack something of the other.
  return isAhead === dominates(b.stateVector, a.stateVector) ? null : isAhead
}

/** Of two dictionaries of one computer. */
export function isFresherSameHostMobileVoiceDictionarySnapshot(a: CachedDictionary, b: CachedDictionary): boolean {
  const byClock = fresherByClock(a, b)
  if (byClock !== null) return byClock
  // At equal times neither is fresher, so a caller that replaces only by a fresher one keeps what
  // it has.
  if (a.emittedAt !== undefined && b.emittedAt !== undefined) return a.emittedAt > b.emittedAt
  // Here at most one of them has an emission time, and that one wins; without any, the time of
  // fetching decides.
  if (a.emittedAt !== b.emittedAt) return a.emittedAt !== undefined
  return a.fetchedAt > b.fetchedAt
}
/**
 * Emission times are not looked at here: where the vectors don't decide, the later fetch wins.
 */
export const isFresherMobileVoiceDictionarySnapshot = (a: CachedDictionary, b: CachedDictionary): boolean =>
  fresherByClock(a, b) ?? a.fetchedAt > b.fetchedAt

export interface DictionaryEntryView {
  key: string
  text: string
  aliases: string[]
}

/** The terms of the freshest dictionary, the most used first. */
export function buildMobileVoiceDictionaryEntryViews(
  dictionaries: readonly (CachedDictionary | null)[],
  { maxAliases = 3 } = {},
): DictionaryEntryView[] {
  let freshest: CachedDictionary | null = null
  for (const dictionary of dictionaries) {
    // One that was never fetched doesn't take part, even if it has entries.
    if (!dictionary || dictionary.fetchedAt <= 0) continue
    // On a tie the earlier one in the list stays.
    if (!freshest || isFresherMobileVoiceDictionarySnapshot(dictionary, freshest)) freshest = dictionary
  }
  const terms = new Map<string, DictionaryEntry>()
  for (const entry of freshest?.entries ?? []) {
    const key = dictionaryTermKey(entry.text)
    // Of several entries with one key the first wins, whatever their frequency; a text without a
    // key is left out.
    if (key && !terms.has(key)) terms.set(key, entry)
  }
  // Equal frequencies go by the alphabet. Aliases are sorted as a copy, which leaves the cached
  // dictionary's order alone, and cut only then, so the most used ones remain.
  return [...terms]
    .toSorted(([, a], [, b]) => b.frequency - a.frequency || a.text.localeCompare(b.text))
    .map(([key, { text, aliases }]) => ({
      ...{ key, text },
      aliases: aliases
        .toSorted((a, b) => b.count - a.count || a.text.localeCompare(b.text))
        .slice(0, maxAliases)
        .map((alias) => alias.text),
    }))
}
