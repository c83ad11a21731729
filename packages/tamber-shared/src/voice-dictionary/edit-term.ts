/*
 * Edits the synchronized voice dictionary by hand: it gives a term another text, replaces the list
 * of its aliases, and turns the id of a shown entry back into a term key. Both edits read the live
 * incarnations with their moved aliases resolved and return the state unchanged where nothing
 * would differ. Otherwise they tick the clock once, stamp the edit with the result and write a new
 * record. The caller has to keep the returned clock together with the returned state, or a later
 * edit could get a stamp that does not sort after this one.
 */
import {
  type DictionaryUpdate,
  deleteTerms,
  normalizeAliasTexts,
  recordOf,
  unchanged,
  withIncarnations,
  writeRecord,
} from './change-terms.ts'
import { copyDictionaryMap, dictionaryValue, hasDictionaryKey, withDictionaryKey } from './dictionary-map.ts'
import { deriveMoveTag, type HlcClock, type Stamp, tickHlc } from './hybrid-clock.ts'
import { MATERIALIZED_ID_PREFIX } from './materialize.ts'
import {
  createAliasRemovalMarker,
  createMovedAliasResolver,
  indexAliasRemovalMarkers,
  isAliasRemovalMarkerKey,
  readAliasStateVisibleCount,
} from './removed-aliases.ts'
import {
  type DictionaryIncarnation,
  type DictionaryRecord,
  type DictionarySyncState,
  listLiveIncarnations,
  positiveCount,
} from './sync-state.ts'
import { dictionaryTermKey, normalizeDictionaryTermText } from './term-key.ts'

/**
 * Works on copies whose aliases come from the same resolver that materializeDictionary uses, so an
 * edit starts from the aliases that are on view.
 */
function liveWithMovedAliases(state: DictionarySyncState, termKey: string): DictionaryIncarnation[] {
  const resolveAliases = createMovedAliasResolver(state)
  return listLiveIncarnations(recordOf(state, termKey)).map((incarnation) => ({
    ...incarnation,
    aliases: resolveAliases(termKey, incarnation),
  }))
}

/**
 * A text with the same key is rewritten in place. One with another key deletes the old term and
 * writes its incarnations under the new key.
 */
export function renameTerm(
  state: DictionarySyncState,
  clock: HlcClock,
  { termKey: named, nextText, nowMs }: { termKey: string; nextText: string; nowMs: number },
): DictionaryUpdate {
  const termKey = dictionaryTermKey(named)
  const text = normalizeDictionaryTermText(nextText)
  const nextKey = dictionaryTermKey(text)
  const live = liveWithMovedAliases(state, termKey)
  // A term that has the right text but is not manual throughout still counts as a change, because
  // renaming also makes it manual.
  const isDone =
    nextKey === termKey && live.every((incarnation) => incarnation.text === text && incarnation.source === 'manual')
  // Returning before the tick leaves the clock as it was.
  if (!termKey || !nextKey || live.length === 0 || isDone) return unchanged(state, clock)
  const { clock: next, stamp } = tickHlc(clock, nowMs)
  const renamed = live.map((incarnation): DictionaryIncarnation => {
    const named = { ...incarnation, text, textStamp: stamp, source: 'manual' as const }
    // In place, the tag and stage stay and updatedAt never goes back. A moved incarnation needs a
    // tag of its own, derived from the old tag and the new key, and becomes an entry.
    return nextKey === termKey
      ? { ...named, updatedAt: Math.max(incarnation.updatedAt, nowMs) }
      : { ...named, tag: deriveMoveTag(incarnation.tag, nextKey), stage: 'entry', updatedAt: nowMs }
  })
  if (nextKey === termKey) {
    // The cast holds because live incarnations were found in this very record.
    const written = withIncarnations(recordOf(state, termKey) as DictionaryRecord, renamed)
    return { state: writeRecord(state, termKey, written), clock: next, changed: true }
  }
  // The deletion comes first and the target is read from its result. Building on the earlier state
  // would bring the old term back.
  const left = deleteTerms(state, next, { termKeys: [termKey], nowMs, suppressAutomatic: false })
  const target = recordOf(left.state, nextKey) ?? { incarnations: {}, tombstones: {} }
  return { ...left, state: writeRecord(left.state, nextKey, withIncarnations(target, renamed)) }
}

/** The aliases that show for the term, each in the form written last. */
function shownAliases(live: readonly DictionaryIncarnation[]): Map<string, string> {
  const shown = new Map<string, { text: string; textStamp: Stamp }>()
  for (const { aliases } of live) {
    const removals = indexAliasRemovalMarkers(aliases)
    for (const [key, alias] of Object.entries(aliases)) {
      const isShown = !isAliasRemovalMarkerKey(key) && readAliasStateVisibleCount(alias, removals.get(key)) > 0
      // On equal stamps the form found first stays.
      if (isShown && alias.textStamp > (shown.get(key)?.textStamp ?? '')) shown.set(key, alias)
    }
  }
  return new Map([...shown].map(([key, { text }]) => [key, text]))
}

/**
 * Rewrites wanted aliases, hides the others and counts up the added ones. No key is deleted from
 * the map: an alias is hidden by adding markers beside it.
 */
function withWantedAliases(
  incarnation: DictionaryIncarnation,
  wanted: ReadonlyMap<string, string>,
  added: ReadonlyMap<string, string>,
  { stamp, nodeId, nowMs }: { stamp: Stamp; nodeId: string; nowMs: number },
): DictionaryIncarnation {
  const removals = indexAliasRemovalMarkers(incarnation.aliases)
  // Changes go into a copy while the loop walks the original, so markers added on the way are not
  // visited.
  const aliases = copyDictionaryMap(incarnation.aliases)
  for (const [aliasKey, alias] of Object.entries(incarnation.aliases)) {
    if (isAliasRemovalMarkerKey(aliasKey)) continue
    const text = wanted.get(aliasKey)
    const removal = removals.get(aliasKey)
    if (text !== undefined) {
      if (text !== alias.text) aliases[aliasKey] = { ...alias, text, textStamp: stamp }
      continue
    }
    if (readAliasStateVisibleCount(alias, removal) === 0) continue
    const counts = Object.entries(alias.counters)
      .map(([node, count]) => ({ node, count: positiveCount(count) }))
      .filter(({ count }) => count > 0)
    // Only nodes that counted beyond their removed floor need a new marker. With counters a=3 and
    // b=2 and a floor of a=3, b alone gets one, for a count of 2.
    const above = counts.filter(({ node, count }) => count > (dictionaryValue(removal?.floor, node) ?? 0))
    // It showed only because its text was written again: any marker later than that text hides it.
    const marked = above.length > 0 ? above : counts.sort((a, b) => (a.node < b.node ? -1 : 1)).slice(0, 1)
    for (const { node, count } of marked) {
      const marker = createAliasRemovalMarker(stamp, { aliasKey, counterNodeId: node, removedCount: count })
      aliases[marker.key] = marker.state
    }
  }
  for (const [aliasKey, text] of added) {
    const known = dictionaryValue(incarnation.aliases, aliasKey)
    const own = positiveCount(dictionaryValue(known?.counters, nodeId))
    const floor = dictionaryValue(removals.get(aliasKey)?.floor, nodeId) ?? 0
    aliases[aliasKey] = {
      text,
      textStamp: stamp,
      counters: withDictionaryKey(known?.counters, nodeId, Math.max(own, floor) + 1),
      lastSeenAt: Math.max(known?.lastSeenAt ?? 0, nowMs),
    }
  }
  return {
    ...incarnation,
    aliases,
    source: 'manual',
    stage: 'entry',
    updatedAt: Math.max(incarnation.updatedAt, nowMs),
  }
}

export function replaceTermAliases(
  state: DictionarySyncState,
  clock: HlcClock,
  edit: { termKey: string; primaryText?: string; aliases: readonly string[]; nowMs: number },
): DictionaryUpdate {
  const { nowMs } = edit
  const termKey = dictionaryTermKey(edit.termKey)
  const live = liveWithMovedAliases(state, termKey)
  if (live.length === 0) return unchanged(state, clock)
  const texts = normalizeAliasTexts(edit.aliases, dictionaryTermKey(edit.primaryText ?? edit.termKey))
  const wanted = new Map(texts.map((text) => [dictionaryTermKey(text), text]))
  const shown = shownAliases(live)
  // Equal sizes and a match for each wanted key together prove the two maps equal.
  const isDone =
    shown.size === wanted.size &&
    [...wanted].every(([key, text]) => shown.get(key) === text) &&
    live.every(({ source, stage }) => source === 'manual' && stage === 'entry')
  if (isDone) return unchanged(state, clock)
  const { clock: next, stamp } = tickHlc(clock, nowMs)
  const added = new Map([...wanted].filter(([key]) => !shown.has(key)))
  // Only the first incarnation receives the added aliases. Their counts are summed over all
  // incarnations when shown, so adding them to each would count one edit several times.
  const changed = live.map((incarnation, at) =>
    withWantedAliases(incarnation, wanted, at === 0 ? added : new Map(), { stamp, nodeId: next.nodeId, nowMs }),
  )
  const written = withIncarnations(recordOf(state, termKey) as DictionaryRecord, changed)
  return { state: writeRecord(state, termKey, written, next), clock: next, changed: true }
}

/**
 * Reverses materializedEntryId. The result is null without the prefix or without a record, but a
 * record that has no live incarnation still yields its key.
 */
export function termKeyFromMaterializedId(state: DictionarySyncState, id: string): string | null {
  const named = id.trim()
  const termKey = named.slice(MATERIALIZED_ID_PREFIX.length)
  return named.startsWith(MATERIALIZED_ID_PREFIX) && hasDictionaryKey(state.records, termKey) ? termKey : null
}
