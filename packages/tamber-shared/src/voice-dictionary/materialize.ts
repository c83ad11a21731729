/*
 * Builds the readable dictionary from the synchronized state. For each term the live incarnations
 * are folded into one text, one weight and one list of aliases, and the result becomes an entry or
 * a candidate. Both lists are then ranked and cut by the same function. The state is only read,
 * and ties are broken by tags or keys so that the order of the stored maps does not decide them.
 */
import { VOICE_DICTIONARY_MAX_ALIASES, VOICE_DICTIONARY_MAX_ENTRIES } from '../voice.ts'
import { hasDictionaryKey } from './dictionary-map.ts'
import {
  createMovedAliasResolver,
  indexAliasRemovalMarkers,
  isAliasRemovalMarkerKey,
  type MovedAliasResolver,
  readAliasStateVisibleCount,
} from './removed-aliases.ts'
import {
  type DictionaryIncarnation,
  type DictionarySyncState,
  listLiveIncarnations,
  readCounterTotal,
} from './sync-state.ts'

/**
 * termKeyFromMaterializedId cuts this prefix off again, so both directions have to share it.
 */
export const MATERIALIZED_ID_PREFIX = 'dict-sync-'
export const DEFAULT_MATERIALIZE_LIMITS = {
  maxEntries: VOICE_DICTIONARY_MAX_ENTRIES,
  maxCandidates: 200,
  maxAliases: VOICE_DICTIONARY_MAX_ALIASES,
}

export interface MaterializedAlias {
  text: string
  count: number
  lastSeenAt: number
}

export interface MaterializedDictionaryCandidate {
  text: string
  evidenceCount: number
  aliases: MaterializedAlias[]
  createdAt: number
  updatedAt: number
}

export interface MaterializedDictionaryEntry {
  id: string
  text: string
  source: 'manual' | 'automatic'
  frequency: number
  aliases: MaterializedAlias[]
  createdAt: number
  updatedAt: number
}

export interface MaterializedDictionary {
  entries: MaterializedDictionaryEntry[]
  candidates: MaterializedDictionaryCandidate[]
  suppressedTexts: string[]
}

/**
 * Keeps the sort values beside the item, so that one function can rank entries and candidates
 * alike.
 */
interface Ranked<T> {
  termKey: string
  weight: number
  updatedAt: number
  /** What is kept first when there are too many. */
  priority: number
  item: T
}

export const materializedEntryId = (termKey: string) => MATERIALIZED_ID_PREFIX + termKey

/** The text written last. */
export const pickDisplayText = (incarnations: readonly DictionaryIncarnation[]) =>
  incarnations.reduce((best, next) => {
    // Equal stamps are decided by the tag, which makes the choice independent of the list's order.
    // The list must not be empty, as reduce has no starting value.
    const isLater = next.textStamp === best.textStamp ? next.tag > best.tag : next.textStamp > best.textStamp
    return isLater ? next : best
  }).text

/** The dictionary as people see it: each term once, with what all its incarnations counted. */
export function materializeDictionary(
  state: DictionarySyncState,
  limits = DEFAULT_MATERIALIZE_LIMITS,
): MaterializedDictionary {
  const resolveAliases = createMovedAliasResolver(state)
  const entries: Ranked<MaterializedDictionaryEntry>[] = []
  const candidates: Ranked<MaterializedDictionaryCandidate>[] = []
  for (const [termKey, record] of Object.entries(state.records)) {
    const live = listLiveIncarnations(record)
    const isManual = live.some((incarnation) => incarnation.source === 'manual')
    // Suppression hides only terms without a manual incarnation. The check for live ones also
    // protects the reductions below from an empty list.
    if (live.length === 0 || (!isManual && hasDictionaryKey(state.suppressed, termKey))) continue
    // A live term weighs at least 1, even if its counters add up to 0.
    const weight = Math.max(
      1,
      live.reduce((total, { counters }) => total + readCounterTotal(counters), 0),
    )
    const shared = {
      text: pickDisplayText(live),
      aliases: visibleAliases(termKey, live, resolveAliases, limits.maxAliases),
      createdAt: Math.min(...live.map((incarnation) => incarnation.createdAt)),
      updatedAt: Math.max(...live.map((incarnation) => incarnation.updatedAt)),
    }
    const rank = { termKey, weight, updatedAt: shared.updatedAt }
    // One incarnation at the entry stage lifts the whole term out of the candidates.
    if (live.some((incarnation) => incarnation.stage === 'entry')) {
      const source = isManual ? 'manual' : 'automatic'
      const item = { id: materializedEntryId(termKey), source, frequency: weight, ...shared } as const
      entries.push({ ...rank, priority: Number(isManual), item })
    } else candidates.push({ ...rank, priority: 0, item: { evidenceCount: weight, ...shared } })
  }
  // The limits apply to entries and candidates, while the suppressed texts come out in full,
  // ordered by key.
  return {
    entries: sortAndCap(entries, limits.maxEntries),
    candidates: sortAndCap(candidates, limits.maxCandidates),
    suppressedTexts: Object.keys(state.suppressed)
      .sort()
      .map((key) => state.suppressed[key]?.text ?? ''),
  }
}

function visibleAliases(
  termKey: string,
  live: readonly DictionaryIncarnation[],
  resolveAliases: MovedAliasResolver,
  most: number,
): MaterializedAlias[] {
  const visible = new Map<string, MaterializedAlias & { textStamp: string }>()
  for (const incarnation of live) {
    const aliases = resolveAliases(termKey, incarnation)
    const removals = indexAliasRemovalMarkers(aliases)
    for (const [key, state] of Object.entries(aliases)) {
      // Markers share the map with the aliases, so they are counted as 0 and passed over.
      const count = isAliasRemovalMarkerKey(key) ? 0 : readAliasStateVisibleCount(state, removals.get(key))
      if (count === 0) continue
      const { text, textStamp, lastSeenAt } = state
      const known = visible.get(key)
      // Counts add up over the incarnations, 2 and 3 giving 5, while the text comes from the
      // latest stamp. On equal stamps the one met first stays.
      visible.set(key, {
        ...(known && known.textStamp >= textStamp ? known : { text, textStamp }),
        count: (known?.count ?? 0) + count,
        lastSeenAt: Math.max(known?.lastSeenAt ?? 0, lastSeenAt),
      })
    }
  }
  // Sorted by count, then by last sighting, then by key. Keys are unique here, so no two aliases
  // tie.
  return [...visible]
    .sort(([a, x], [b, y]) => y.count - x.count || y.lastSeenAt - x.lastSeenAt || (a < b ? -1 : 1))
    .slice(0, most)
    .map(([, { text, count, lastSeenAt }]) => ({ text, count, lastSeenAt }))
}

/**
 * Sorts twice: priority decides who stays, weight who comes first. With a cap of 2, a manual entry
 * of weight 1 and automatic ones of 9 and 5, the manual one and the 9 stay, and the 9 leads.
 */
function sortAndCap<T>(items: Ranked<T>[], cap: number): T[] {
  const inView = (a: Ranked<T>, b: Ranked<T>) =>
    b.weight - a.weight || b.updatedAt - a.updatedAt || (a.termKey < b.termKey ? -1 : 1)
  // The copy leaves the caller's list in order. A negative cap is raised to 0, since slice would
  // otherwise count from the end and keep items.
  return [...items]
    .sort((a, b) => b.priority - a.priority || inView(a, b))
    .slice(0, Math.max(0, cap))
    .sort(inView)
    .map(({ item }) => item)
}
