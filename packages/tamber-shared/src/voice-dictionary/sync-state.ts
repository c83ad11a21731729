/*
 * Defines the replicated dictionary, checks data that claims to be one, and merges two of them.
 * The merge unites maps key by key and settles each clash by a rule that does not depend on which
 * side comes first: the greater count, the later text, the stronger source or stage. Deletions are
 * kept as tombstones beside what they delete, so a merge can't undo them. Version vectors and the
 * latest stamp are read from the stamps that lie throughout the state.
 */
import { isRecord } from '../is-record.ts'
import {
  copyDictionaryMap,
  createDictionaryMap,
  type DictionaryMap,
  dictionaryValue,
  hasDictionaryKey,
  uniteDictionaryMaps,
} from './dictionary-map.ts'
import { hlcNodeId, isCanonicalHlc, maxHlc, type Stamp } from './hybrid-clock.ts'

export const VOICE_DICTIONARY_SYNC_VERSION = 1

/**
 * Each node's own count under its id; the total is their sum.
 */
export type Counters = DictionaryMap<number>

export interface DictionaryAliasState {
  text: string
  textStamp: Stamp
  counters: Counters
  /**
   * In a removal marker this holds the removed count instead of a time.
   */
  lastSeenAt: number
}

/** One creation of a term. Terms that were created on two replicas have several. */
export interface DictionaryIncarnation {
  /**
   * Also the key under which the incarnation lies in its record; validation insists that both
   * agree.
   */
  tag: Stamp
  text: string
  textStamp: Stamp
  source: 'manual' | 'automatic'
  stage: 'entry' | 'candidate'
  counters: Counters
  aliases: DictionaryMap<DictionaryAliasState>
  createdAt: number
  updatedAt: number
}

export interface DictionaryRecord {
  /**
   * Dead incarnations may stay here; one is live only while its tag has no tombstone.
   */
  incarnations: DictionaryMap<DictionaryIncarnation>
  /** When each dead incarnation was deleted. */
  tombstones: DictionaryMap<Stamp>
}

export interface DictionarySuppression {
  text: string
  stamp: Stamp
}

/** A replica's dictation dictionary. Replicas that saw the same changes, in whatever order, end with equal ones. */
export interface DictionarySyncState {
  version: number
  records: DictionaryMap<DictionaryRecord>
  /** What learning must not bring back. */
  suppressed: DictionaryMap<DictionarySuppression>
  /** The last change of each replica to what carries no stamp of its own. */
  mutationVector?: DictionaryMap<Stamp>
}

export const createEmptySyncState = (): DictionarySyncState => ({
  version: VOICE_DICTIONARY_SYNC_VERSION,
  records: createDictionaryMap(),
  suppressed: createDictionaryMap(),
})

const isTime = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0
const isCounters = (value: unknown): value is Counters =>
  isRecord(value) && Object.values(value).every((count) => Number.isSafeInteger(count) && (count as number) >= 0)

/**
 * Removal markers have the form of an alias and pass this check too.
 */
const isAlias = (value: unknown) =>
  isRecord(value) &&
  typeof value.text === 'string' &&
  isCanonicalHlc(value.textStamp) &&
  isTime(value.lastSeenAt) &&
  isCounters(value.counters)

const isIncarnation = ([tag, value]: [string, unknown]) =>
  isRecord(value) &&
  isCanonicalHlc(tag) &&
  value.tag === tag &&
  isCanonicalHlc(value.textStamp) &&
  typeof value.text === 'string' &&
  (value.source === 'manual' || value.source === 'automatic') &&
  (value.stage === 'entry' || value.stage === 'candidate') &&
  isTime(value.createdAt) &&
  isTime(value.updatedAt) &&
  isCounters(value.counters) &&
  isRecord(value.aliases) &&
  Object.values(value.aliases).every(isAlias)

/**
 * A tombstone is valid without its incarnation, so the deletion can be known where the term is
 * not.
 */
const isTerm = (value: unknown) =>
  isRecord(value) &&
  isRecord(value.incarnations) &&
  isRecord(value.tombstones) &&
  Object.entries(value.tombstones).every((pair) => pair.every(isCanonicalHlc)) &&
  Object.entries(value.incarnations).every(isIncarnation)

/**
 * State of another version is refused whole, not converted.
 */
export function isValidSyncState(value: unknown): value is DictionarySyncState {
  if (!isRecord(value) || value.version !== VOICE_DICTIONARY_SYNC_VERSION) return false
  const { records, suppressed, mutationVector } = value
  // A stamp must name the very node it is filed under. The vector may be absent.
  const isVector =
    mutationVector === undefined ||
    (isRecord(mutationVector) && Object.entries(mutationVector).every(([node, stamp]) => hlcNodeId(stamp) === node))
  return (
    isVector &&
    isRecord(records) &&
    isRecord(suppressed) &&
    Object.values(records).every(isTerm) &&
    Object.values(suppressed).every(
      (item) => isRecord(item) && typeof item.text === 'string' && isCanonicalHlc(item.stamp),
    )
  )
}

/**
 * Sorted by tag, so that replicas with equal contents list them in the same order whichever
 * arrived first.
 */
export function listLiveIncarnations(record: DictionaryRecord | undefined): DictionaryIncarnation[] {
  if (!record) return []
  return Object.keys(record.incarnations)
    .filter((tag) => !hasDictionaryKey(record.tombstones, tag))
    .sort()
    .map((tag) => record.incarnations[tag] as DictionaryIncarnation)
}

/**
 * Fractions are cut and whatever can't be counted becomes 0: 2.9 gives 2, while -1, NaN and
 * Infinity give 0.
 */
export const positiveCount = (count: number | undefined) =>
  count !== undefined && Number.isFinite(count) && count > 0 ? Math.floor(count) : 0

export const readCounterTotal = (counters: Counters) =>
  Object.values(counters).reduce((total, count) => total + positiveCount(count), 0)

/**
 * Takes the greater count of each node, since both sides may hold the same events. A 3, B 1 with A
 * 2, B 4 gives A 3, B 4; adding would count again at every merge.
 */
export function mergeCounters(a: Counters, b: Counters): Counters {
  const merged = createDictionaryMap<number>()
  for (const node of new Set([...Object.keys(a), ...Object.keys(b)])) {
    const count = Math.max(positiveCount(dictionaryValue(a, node)), positiveCount(dictionaryValue(b, node)))
    // A zero is left out, so a node that never counted and one at zero look the same.
    if (count > 0) merged[node] = count
  }
  return merged
}

interface StampedText {
  text: string
  textStamp: Stamp
}

/** The text written last; of two written at once the greater one, on every replica. */
function laterText(a: StampedText, b: StampedText): StampedText {
  // Stamps are compared as strings.
  const isFirst = a.textStamp === b.textStamp ? a.text >= b.text : a.textStamp > b.textStamp
  const { text, textStamp } = isFirst ? a : b
  return { text, textStamp }
}

/**
 * Taking the greater lastSeenAt also makes the larger of two removals win, since markers keep
 * their count there.
 */
export const mergeAliasStates = (a: DictionaryAliasState, b: DictionaryAliasState): DictionaryAliasState => ({
  ...laterText(a, b),
  counters: mergeCounters(a.counters, b.counters),
  lastSeenAt: Math.max(a.lastSeenAt, b.lastSeenAt),
})

/**
 * Both sides lie under the same tag, so either tag will do. Source and stage only ever rise:
 * manual beats automatic and entry beats candidate, even if the other side was changed later.
 */
const mergeIncarnations = (a: DictionaryIncarnation, b: DictionaryIncarnation): DictionaryIncarnation => ({
  tag: a.tag,
  ...laterText(a, b),
  source: a.source === 'manual' ? 'manual' : b.source,
  stage: a.stage === 'entry' ? 'entry' : b.stage,
  counters: mergeCounters(a.counters, b.counters),
  aliases: uniteDictionaryMaps(a.aliases, b.aliases, mergeAliasStates),
  createdAt: Math.min(a.createdAt, b.createdAt),
  updatedAt: Math.max(a.updatedAt, b.updatedAt),
})

/**
 * The two maps are united apart from each other. A term deleted on one side and still live on the
 * other therefore ends up dead, since its tombstone survives.
 */
const mergeRecords = (a: DictionaryRecord, b: DictionaryRecord): DictionaryRecord => ({
  incarnations: uniteDictionaryMaps(a.incarnations, b.incarnations, mergeIncarnations),
  tombstones: uniteDictionaryMaps(a.tombstones, b.tombstones, maxHlc),
})

/**
 * Unlike texts, the earlier stamp wins here; at equal stamps the greater text decides.
 */
function mergeSuppressions(a: DictionarySuppression, b: DictionarySuppression): DictionarySuppression {
  if (a.stamp === b.stamp) return a.text >= b.text ? a : b
  return a.stamp < b.stamp ? a : b
}

export function mergeSyncStates(a: DictionarySyncState, b: DictionarySyncState): DictionarySyncState {
  const isKnown = (state: DictionarySyncState) => state.version === VOICE_DICTIONARY_SYNC_VERSION
  // Of two states the one with a known version is returned unmerged; if neither has it, the result
  // is empty.
  if (!isKnown(a) || !isKnown(b)) return isKnown(a) ? a : isKnown(b) ? b : createEmptySyncState()
  return {
    version: VOICE_DICTIONARY_SYNC_VERSION,
    records: uniteDictionaryMaps(a.records, b.records, mergeRecords),
    suppressed: uniteDictionaryMaps(a.suppressed, b.suppressed, mergeSuppressions),
    ...(a.mutationVector || b.mutationVector
      ? { mutationVector: uniteDictionaryMaps(copyDictionaryMap(a.mutationVector), b.mutationVector ?? {}, maxHlc) }
      : {}),
  }
}

/**
 * An empty list gives an empty state.
 */
export const mergeAllSyncStates = (states: readonly DictionarySyncState[]) =>
  states.reduce(mergeSyncStates, createEmptySyncState())

/**
 * Counters have no stamps, so their changes show only through the mutation vector. A new stamped
 * field must be yielded here, or the version vector and the latest stamp would miss it.
 */
function* stampsOf({ records, suppressed, mutationVector }: DictionarySyncState): Iterable<Stamp> {
  for (const { incarnations, tombstones } of Object.values(records)) {
    for (const { tag, textStamp, aliases } of Object.values(incarnations)) {
      yield tag
      yield textStamp
      for (const alias of Object.values(aliases)) yield alias.textStamp
    }
    yield* Object.values(tombstones)
  }
  for (const { stamp } of Object.values(suppressed)) yield stamp
  yield* Object.values(mutationVector ?? {})
}

/** The last that the state has seen of each replica. */
export function buildStateVersionVector(state: DictionarySyncState): DictionaryMap<Stamp> {
  const vector = createDictionaryMap<Stamp>()
  for (const stamp of stampsOf(state)) {
    const node = hlcNodeId(stamp)
    // A stamp that names no node is passed over.
    if (node !== null) vector[node] = maxHlc(vector[node] ?? '', stamp)
  }
  return vector
}

/**
 * True when a has seen at least as much of each node in b. Nodes that only a knows don't matter; a
 * node that a lacks makes it false.
 */
export const versionVectorDominates = (a: DictionaryMap<Stamp>, b: DictionaryMap<Stamp>) =>
  Object.entries(b).every(([node, stamp]) => (dictionaryValue(a, node) ?? '') >= stamp)

export function findMaxHlc(state: DictionarySyncState): Stamp | null {
  let latest = ''
  for (const stamp of stampsOf(state)) latest = maxHlc(latest, stamp)
  // A state without stamps gives null.
  return latest || null
}
