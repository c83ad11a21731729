/*
 * Changes the state of a voice dictionary that several replicas edit apart and later merge. A
 * change takes a state and a clock and hands back new ones without altering the given state; a
 * refused change returns the same objects and does not tick the clock. Terms live as incarnations
 * named by the stamp that made them, and deleting puts a tombstone on that tag, so a term created
 * again under a new tag is not hit by the old deletion. The returned clock must go into the next
 * change, as inTurn does it, or stamps could repeat.
 */
import {
  copyDictionaryMap,
  createDictionaryMap,
  type DictionaryMap,
  dictionaryValue,
  hasDictionaryKey,
  withDictionaryKey,
} from './dictionary-map.ts'
import { formatHlc, type HlcClock, hlcWallMs, type Stamp, tickHlc } from './hybrid-clock.ts'
import { pickDisplayText } from './materialize.ts'
import { createMovedAliasResolver, gcExpiredRemovedAliases, isAliasRemovalMarkerKey } from './removed-aliases.ts'
import {
  type DictionaryAliasState,
  type DictionaryIncarnation,
  type DictionaryRecord,
  type DictionarySyncState,
  listLiveIncarnations,
  positiveCount,
  readCounterTotal,
} from './sync-state.ts'
import { DICTIONARY_CANDIDATE_PROMOTION_COUNT, dictionaryTermKey, normalizeDictionaryTermText } from './term-key.ts'

export const DEFAULT_TOMBSTONE_TTL_MS = 180 * 86_400_000
/**
 * Counts only the weak candidates that pruneWeakAutomaticCandidates picks out, not entries or
 * manual terms.
 */
export const MAX_AUTOMATIC_CANDIDATE_RECORDS = 2_000

/** The very state and clock that came in when nothing changed. */
export interface DictionaryUpdate {
  state: DictionarySyncState
  clock: HlcClock
  changed: boolean
}

type Source = DictionaryIncarnation['source']
type Stage = DictionaryIncarnation['stage']

export const unchanged = (state: DictionarySyncState, clock: HlcClock): DictionaryUpdate => ({
  state,
  clock,
  changed: false,
})

export const recordOf = (state: DictionarySyncState, termKey: string) => dictionaryValue(state.records, termKey)

/** `clock` is given where the change touches what has no stamp of its own. */
export function writeRecord(
  state: DictionarySyncState,
  termKey: string,
  record: DictionaryRecord,
  clock?: HlcClock,
): DictionarySyncState {
  // Callers that create an incarnation pass no clock, because its tag is already a new stamp.
  // Raising a counter or a stage leaves the tag as it was, so the vector has to show that this
  // replica changed something.
  return {
    ...state,
    records: withDictionaryKey(state.records, termKey, record),
    ...(clock ? { mutationVector: withDictionaryKey(state.mutationVector, clock.nodeId, formatHlc(clock)) } : {}),
  }
}

export function withIncarnations(
  record: DictionaryRecord,
  changed: readonly DictionaryIncarnation[],
): DictionaryRecord {
  // Replaces whole incarnations by tag and keeps the others, so callers must hand in complete
  // ones, not just the changed fields.
  const incarnations = copyDictionaryMap(record.incarnations)
  for (const incarnation of changed) incarnations[incarnation.tag] = incarnation
  return { incarnations, tombstones: copyDictionaryMap(record.tombstones) }
}

const emptyRecord = (): DictionaryRecord => ({ incarnations: createDictionaryMap(), tombstones: createDictionaryMap() })

/**
 * Counters are kept per replica, so that sightings on different replicas add up after a merge
 * instead of overwriting one another.
 */
const once = (clock: HlcClock) => withDictionaryKey<number>(undefined, clock.nodeId, 1)

function newIncarnation(
  tag: Stamp,
  nowMs: number,
  fields: Pick<DictionaryIncarnation, 'text' | 'source' | 'stage' | 'counters' | 'aliases'>,
): DictionaryIncarnation {
  return { tag, textStamp: tag, createdAt: nowMs, updatedAt: nowMs, ...fields }
}

function withSightings(
  aliases: DictionaryMap<DictionaryAliasState>,
  texts: readonly string[],
  nodeId: string,
  stamp: Stamp,
  nowMs: number,
): DictionaryMap<DictionaryAliasState> {
  if (texts.length === 0) return aliases
  const seen = copyDictionaryMap(aliases)
  for (const text of texts) {
    const key = dictionaryTermKey(text)
    if (!key) continue
    const known = dictionaryValue(seen, key)
    // The latest spelling wins, but the count goes on. With counters a: 2 and b: 1, a sighting on
    // b gives a: 2 and b: 2. lastSeenAt does not move back when the local time does.
    seen[key] = {
      text,
      textStamp: stamp,
      counters: withDictionaryKey(known?.counters, nodeId, positiveCount(dictionaryValue(known?.counters, nodeId)) + 1),
      lastSeenAt: Math.max(known?.lastSeenAt ?? 0, nowMs),
    }
  }
  return seen
}

/** Each alias once, in its first form, without the term itself. */
export function normalizeAliasTexts(texts: readonly unknown[], excludedKey: string): string[] {
  const kept = new Map<string, string>()
  for (const value of texts) {
    const key = dictionaryTermKey(value)
    // Removal markers share the alias map with real aliases, so a text whose key looks like a
    // marker must not get in.
    if (key && key !== excludedKey && !isAliasRemovalMarkerKey(key) && !kept.has(key))
      kept.set(key, normalizeDictionaryTermText(value))
  }
  return [...kept.values()]
}

const liveTotal = (live: readonly DictionaryIncarnation[]) =>
  live.reduce((total, { counters }) => total + readCounterTotal(counters), 0)

/** One sighting of a term. */
export function recordLearningEvent(
  state: DictionarySyncState,
  clock: HlcClock,
  event: { text: string; aliases?: readonly string[]; stage: Stage; nowMs: number },
): DictionaryUpdate {
  const { stage, nowMs } = event
  const text = normalizeDictionaryTermText(event.text)
  const termKey = dictionaryTermKey(text)
  const record = recordOf(state, termKey)
  const live = listLiveIncarnations(record)
  // A live manual incarnation outweighs suppression: somebody wrote the term by hand after it was
  // deleted, so it may be learned again.
  const isManual = live.some((incarnation) => incarnation.source === 'manual')
  if (!termKey || (hasDictionaryKey(state.suppressed, termKey) && !isManual)) return unchanged(state, clock)
  const aliasTexts = normalizeAliasTexts(event.aliases ?? [], termKey)
  const { clock: next, stamp } = tickHlc(clock, nowMs)
  // When several incarnations live side by side, the sighting is counted on the first one only;
  // liveTotal still adds up all of them.
  const [first] = live
  if (!first) {
    const aliases = withSightings(createDictionaryMap(), aliasTexts, next.nodeId, stamp, nowMs)
    const created = newIncarnation(stamp, nowMs, { text, source: 'automatic', stage, counters: once(next), aliases })
    // The old tombstones are carried over, so that incarnations deleted earlier stay dead if
    // another replica brings them back in a merge.
    const fresh = {
      incarnations: withDictionaryKey(undefined, stamp, created),
      tombstones: record?.tombstones ?? createDictionaryMap<Stamp>(),
    }
    return { state: writeRecord(state, termKey, fresh), clock: next, changed: true }
  }
  // The sighting at hand is not yet in the counters, hence the + 1: a live total of 1 is judged as
  // 2. A term that is already an entry does not fall back when it is seen as a candidate.
  const isEntry =
    first.stage === 'entry' || stage === 'entry' || liveTotal(live) + 1 >= DICTIONARY_CANDIDATE_PROMOTION_COUNT
  const aliases = createMovedAliasResolver(state)(termKey, first)
  // Tag, text and textStamp stay those of the first incarnation, so a sighting in another spelling
  // does not change how the term is shown.
  const counted: DictionaryIncarnation = {
    ...first,
    aliases: withSightings(aliases, aliasTexts, next.nodeId, stamp, nowMs),
    counters: withDictionaryKey(
      first.counters,
      next.nodeId,
      positiveCount(dictionaryValue(first.counters, next.nodeId)) + 1,
    ),
    stage: isEntry ? 'entry' : 'candidate',
    updatedAt: Math.max(first.updatedAt, nowMs),
  }
  // The cast holds because a live incarnation can only have come from an existing record.
  const written = withIncarnations(record as DictionaryRecord, [counted])
  return { state: writeRecord(state, termKey, written, next), clock: next, changed: true }
}

export function promoteTermToEntry(
  state: DictionarySyncState,
  clock: HlcClock,
  { termKey, nowMs }: { termKey: string; nowMs: number },
): DictionaryUpdate {
  const record = recordOf(state, termKey)
  const candidates = listLiveIncarnations(record).filter((incarnation) => incarnation.stage === 'candidate')
  if (!record || candidates.length === 0) return unchanged(state, clock)
  const { clock: next } = tickHlc(clock, nowMs)
  // updatedAt is set to nowMs without a comparison, so a caller with an older time would turn it
  // back; promoteEligibleDictionaryCandidates takes the latest time for this reason.
  const promoted = candidates.map((candidate) => ({ ...candidate, stage: 'entry' as const, updatedAt: nowMs }))
  return { state: writeRecord(state, termKey, withIncarnations(record, promoted), next), clock: next, changed: true }
}

/** Goes on from one change to the next. */
export function inTurn<T>(
  start: DictionaryUpdate,
  items: Iterable<T>,
  change: (state: DictionarySyncState, clock: HlcClock, item: T) => DictionaryUpdate,
): DictionaryUpdate {
  let result = start
  for (const item of items) {
    const next = change(result.state, result.clock, item)
    // Results of steps that changed nothing are thrown away. The flag is thus true as soon as one
    // step changed something, and a later refusal does not reset it.
    if (next.changed) result = next
  }
  return result
}

/** Candidates whose count was reached only by joining those of several replicas. */
export function promoteEligibleDictionaryCandidates(
  state: DictionarySyncState,
  clock: HlcClock,
  nowMs: number,
): DictionaryUpdate {
  return inTurn(unchanged(state, clock), Object.keys(state.records), (current, ticked, termKey) => {
    // Reading from the first state is enough, as a promotion touches only the record of its own
    // term and each key comes up once.
    const live = listLiveIncarnations(recordOf(state, termKey))
    const isEligible =
      !hasDictionaryKey(state.suppressed, termKey) &&
      live.every((incarnation) => incarnation.stage === 'candidate') &&
      liveTotal(live) >= DICTIONARY_CANDIDATE_PROMOTION_COUNT
    if (!isEligible) return unchanged(current, ticked)
    // With nowMs 5 and an incarnation updated at 9, the promotion is dated 9, so that updatedAt
    // does not go backwards.
    const latest = Math.max(nowMs, ...live.map((incarnation) => incarnation.updatedAt))
    return promoteTermToEntry(current, ticked, { termKey, nowMs: latest })
  })
}

/** Creates a term with a count of its own where none lives. */
export function seedTerm(
  state: DictionarySyncState,
  clock: HlcClock,
  seed: {
    text: string
    source: Source
    stage: Stage
    count: number
    aliases?: readonly { text: string; count?: number }[]
    nowMs: number
    allowTombstonedRevival?: boolean
  },
): DictionaryUpdate {
  const { source, stage, nowMs } = seed
  const text = normalizeDictionaryTermText(seed.text)
  const termKey = dictionaryTermKey(text)
  const record = recordOf(state, termKey)
  // Leaving allowTombstonedRevival out permits a revival; only an explicit false turns down a term
  // that has a record but nothing alive. Suppression holds back automatic terms, not manual ones.
  const isRefused =
    !termKey ||
    listLiveIncarnations(record).length > 0 ||
    (record && seed.allowTombstonedRevival === false) ||
    (source === 'automatic' && hasDictionaryKey(state.suppressed, termKey))
  if (isRefused) return unchanged(state, clock)
  const { clock: next, stamp } = tickHlc(clock, nowMs)
  // Counts become whole numbers of at least 1: 2.5 gives 2, 0 gives 1, and a missing count gives
  // 1.
  const counted = (count = 1) => withDictionaryKey<number>(undefined, next.nodeId, Math.max(1, Math.trunc(count)))
  const aliases = createDictionaryMap<DictionaryAliasState>()
  // Of several aliases with the same key the first is kept, and one that equals the term is
  // skipped.
  for (const alias of seed.aliases ?? []) {
    const aliasText = normalizeDictionaryTermText(alias.text)
    const key = dictionaryTermKey(aliasText)
    if (key && key !== termKey && !hasDictionaryKey(aliases, key))
      aliases[key] = { text: aliasText, textStamp: stamp, counters: counted(alias.count), lastSeenAt: nowMs }
  }
  const created = newIncarnation(stamp, nowMs, { text, source, stage, counters: counted(seed.count), aliases })
  const written = withIncarnations(record ?? emptyRecord(), [created])
  return { state: writeRecord(state, termKey, written), clock: next, changed: true }
}

export function addManualEntry(
  state: DictionarySyncState,
  clock: HlcClock,
  { text: given, nowMs }: { text: string; nowMs: number },
): DictionaryUpdate {
  const text = normalizeDictionaryTermText(given)
  const termKey = dictionaryTermKey(text)
  const record = recordOf(state, termKey)
  // Only a manual entry stands in the way. A learned incarnation stays as it is and the manual one
  // is put beside it under its own tag, which keeps the learned counts.
  const isThere = listLiveIncarnations(record).some(({ source, stage }) => source === 'manual' && stage === 'entry')
  if (!termKey || isThere) return unchanged(state, clock)
  const { clock: next, stamp } = tickHlc(clock, nowMs)
  const aliases = createDictionaryMap<DictionaryAliasState>()
  const created = newIncarnation(stamp, nowMs, {
    text,
    source: 'manual',
    stage: 'entry',
    counters: once(next),
    aliases,
  })
  const written = withIncarnations(record ?? emptyRecord(), [created])
  return { state: writeRecord(state, termKey, written), clock: next, changed: true }
}

/**
 * Replaces the text and stamp of an earlier suppression of the same term. The stamp comes from the
 * caller, who must already have ticked the clock for it.
 */
export const suppress = (
  state: DictionarySyncState,
  termKey: string,
  text: string,
  stamp: Stamp,
): DictionarySyncState => ({
  ...state,
  suppressed: withDictionaryKey(state.suppressed, termKey, { text, stamp }),
})

/** Only what lives here dies: what another replica created meanwhile stays. */
export function deleteTerms(
  state: DictionarySyncState,
  clock: HlcClock,
  {
    termKeys,
    nowMs,
    suppressAutomatic = true,
  }: { termKeys: Iterable<string>; nowMs: number; suppressAutomatic?: boolean },
): DictionaryUpdate {
  return inTurn(unchanged(state, clock), termKeys, (current, ticked, named) => {
    // Names may come in any spelling. Given plover and PLOVER, the first deletes the term and the
    // second finds nothing alive, so it changes nothing.
    const termKey = dictionaryTermKey(named)
    const record = recordOf(current, termKey)
    const live = listLiveIncarnations(record)
    if (!record || live.length === 0) return unchanged(current, ticked)
    const { clock: next, stamp } = tickHlc(ticked, nowMs)
    const tombstones = copyDictionaryMap(record.tombstones)
    // The incarnations themselves stay in the record until gcTombstones drops them; the tombstone
    // on the tag is what makes them dead.
    for (const { tag } of live) tombstones[tag] = stamp
    const deleted = writeRecord(current, termKey, { ...record, tombstones })
    // One manual incarnation among the live ones is enough to prevent suppression. An existing
    // suppression keeps its text and stamp.
    const isSuppressed =
      suppressAutomatic &&
      live.every((incarnation) => incarnation.source === 'automatic') &&
      !hasDictionaryKey(current.suppressed, termKey)
    return {
      state: isSuppressed ? suppress(deleted, termKey, pickDisplayText(live), stamp) : deleted,
      clock: next,
      changed: true,
    }
  })
}

export function pruneWeakAutomaticCandidates(
  state: DictionarySyncState,
  clock: HlcClock,
  { maxRecords = MAX_AUTOMATIC_CANDIDATE_RECORDS, nowMs }: { maxRecords?: number; nowMs: number },
): DictionaryUpdate {
  const weak = Object.entries(state.records).flatMap(([termKey, record]) => {
    const live = listLiveIncarnations(record)
    const isWeak = live.length > 0 && live.every(({ stage, source }) => stage === 'candidate' && source === 'automatic')
    return isWeak ? [{ termKey, weight: liveTotal(live) }] : []
  })
  // Lightest first. Equal weights are ordered by key, so the choice does not depend on the order
  // in which terms were added.
  weak.sort((a, b) => a.weight - b.weight || (a.termKey < b.termKey ? -1 : 1))
  // With five weak candidates and room for three, the first two go. A negative maximum counts as
  // 0, and fewer candidates than the maximum give an empty slice.
  const tooMany = weak.slice(0, Math.max(0, weak.length - Math.max(0, maxRecords)))
  // Without suppression, because a pruned word was not turned down by anyone and may be learned
  // again.
  return deleteTerms(state, clock, { termKeys: tooMany.map(({ termKey }) => termKey), nowMs, suppressAutomatic: false })
}

/** Forgets what was deleted so long ago that every replica has heard of it. */
export function gcTombstones(
  state: DictionarySyncState,
  { nowMs, ttlMs }: { nowMs: number; ttlMs: number },
): DictionarySyncState {
  const cutoff = nowMs - ttlMs
  // The comparison is strict: with a lifetime of 180 days, a stamp made exactly 180 days ago is
  // kept and goes one millisecond later.
  const isExpired = (stamp: Stamp) => hlcWallMs(stamp) < cutoff
  // Looks for anything expired before copying, so that the usual case hands back the same state
  // and callers can compare by identity.
  const hasExpired = Object.values(state.records).some(
    ({ tombstones, incarnations }) =>
      Object.values(tombstones).some(isExpired) ||
      Object.values(incarnations).some(({ aliases }) =>
        Object.entries(aliases).some(([key, alias]) => isAliasRemovalMarkerKey(key) && isExpired(alias.textStamp)),
      ),
  )
  if (!hasExpired) return state
  // Built from the whole state before anything is dropped, since the loop may discard records that
  // moved aliases still have to be found through.
  const resolveAliases = createMovedAliasResolver(state)
  const records = createDictionaryMap<DictionaryRecord>()
  let hasDropped = false
  for (const [termKey, record] of Object.entries(state.records)) {
    const kept = emptyRecord()
    for (const [tag, stamp] of Object.entries(record.tombstones))
      if (isExpired(stamp)) hasDropped = true
      else kept.tombstones[tag] = stamp
    for (const [tag, incarnation] of Object.entries(record.incarnations)) {
      const deletedAt = dictionaryValue(record.tombstones, tag)
      // An incarnation must go together with its expired tombstone. Kept without it, it would
      // count as alive again.
      if (deletedAt !== undefined && isExpired(deletedAt)) continue
      const resolved = resolveAliases(termKey, incarnation)
      const aliases = gcExpiredRemovedAliases(resolved, cutoff)
      // Relies on gcExpiredRemovedAliases returning the very map it was given when it removes
      // nothing.
      if (aliases !== resolved) hasDropped = true
      kept.incarnations[tag] = { ...incarnation, aliases }
    }
    // A record with neither incarnations nor tombstones left is dropped, key and all.
    if (Object.keys(kept.incarnations).length + Object.keys(kept.tombstones).length > 0) records[termKey] = kept
  }
  return hasDropped ? { ...state, records } : state
}
