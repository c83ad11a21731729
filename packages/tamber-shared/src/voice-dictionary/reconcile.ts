/*
 * Carries the differences between a plain dictionary and the last written one over into a
 * replica's state as stamped changes. Suppressions come first, then new entries, candidates and
 * vanished entries, and each pass starts from the state and clock that the one before it returned.
 * The keys of the last writing tell a new entry from a known one, and a deleted entry from one
 * that was never written here.
 */
import {
  type DictionaryUpdate,
  deleteTerms,
  inTurn,
  promoteTermToEntry,
  recordOf,
  seedTerm,
  suppress,
  unchanged,
} from './change-terms.ts'
import { hasDictionaryKey } from './dictionary-map.ts'
import { type HlcClock, tickHlc } from './hybrid-clock.ts'
import { type DictionarySyncState, positiveCount } from './sync-state.ts'
import { dictionaryTermKey, normalizeDictionaryTermText } from './term-key.ts'

interface LocalTerm {
  text: string
  aliases?: { text: string; count?: number }[]
}

/** The dictionary as something that knows nothing of replicas keeps it. */
export interface LocalDictionarySnapshot {
  entries: (LocalTerm & { source?: string; frequency?: number })[]
  candidates?: (LocalTerm & { evidenceCount?: number })[]
  suppressedTexts?: string[]
}

/**
 * A count that is missing, negative or below one reads as 1, and a fraction is cut: 0 gives 1, 2.7
 * gives 2.
 */
const readCount = (count: unknown) => positiveCount(count as number) || 1

/** What changed in the plain form since it was last written becomes changes of the replica. */
export function reconcileFromLocalSnapshot(
  state: DictionarySyncState,
  clock: HlcClock,
  {
    snapshot,
    lastMaterializedKeys,
    nowMs,
    allowTombstonedRevival = true,
  }: {
    snapshot: LocalDictionarySnapshot
    lastMaterializedKeys: readonly string[]
    nowMs: number
    allowTombstonedRevival?: boolean
  },
): DictionaryUpdate {
  const suppressed = inTurn(unchanged(state, clock), snapshot.suppressedTexts ?? [], (current, ticked, value) => {
    const text = normalizeDictionaryTermText(value)
    const termKey = dictionaryTermKey(text)
    // A key that is suppressed already keeps its stamp, so the same snapshot given twice changes
    // nothing here.
    if (!termKey || hasDictionaryKey(current.suppressed, termKey)) return unchanged(current, ticked)
    const deleted = deleteTerms(current, ticked, { termKeys: [termKey], nowMs })
    // The deletion may have suppressed the term itself; a second stamp is drawn only if it did
    // not.
    if (hasDictionaryKey(deleted.state.suppressed, termKey)) return deleted
    const { clock: next, stamp } = tickHlc(deleted.clock, nowMs)
    return { state: suppress(deleted.state, termKey, text, stamp), clock: next, changed: true }
  })

  // Of two entries with the same key the later one stays.
  const entries = new Map(snapshot.entries.map((entry) => [dictionaryTermKey(entry.text), entry]))
  entries.delete('')
  const previous = new Set(lastMaterializedKeys.map(dictionaryTermKey).filter(Boolean))
  const added = [...entries].filter(([termKey]) => !previous.has(termKey))
  const withEntries = inTurn(suppressed, added, (current, ticked, [termKey, entry]) => {
    const seeded = seedTerm(current, ticked, {
      text: entry.text,
      source: entry.source === 'manual' ? 'manual' : 'automatic',
      stage: 'entry',
      count: readCount(entry.frequency),
      aliases: entry.aliases ?? [],
      nowMs,
      allowTombstonedRevival,
    })
    // Where seeding changes nothing, the term may still be a candidate, so promotion is tried from
    // the state and clock before the seeding.
    return seeded.changed ? seeded : promoteTermToEntry(current, ticked, { termKey, nowMs })
  })

  const withCandidates = inTurn(withEntries, snapshot.candidates ?? [], (current, ticked, candidate) => {
    const termKey = dictionaryTermKey(candidate.text)
    if (!termKey || recordOf(current, termKey) || entries.has(termKey)) return unchanged(current, ticked)
    const { text, evidenceCount, aliases = [] } = candidate
    return seedTerm(current, ticked, {
      text,
      source: 'automatic',
      stage: 'candidate',
      count: readCount(evidenceCount),
      aliases,
      nowMs,
    })
  })

  // With a and b written last and b and c present now, c was added above and a is deleted here. A
  // term that came from another replica since then is not among the written keys and stays.
  const gone = [...previous].filter((termKey) => !entries.has(termKey))
  return inTurn(withCandidates, gone, (current, ticked, termKey) =>
    deleteTerms(current, ticked, { termKeys: [termKey], nowMs, suppressAutomatic: false }),
  )
}
