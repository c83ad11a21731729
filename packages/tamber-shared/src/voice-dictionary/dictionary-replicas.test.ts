/*
 * Tests the dictionary's changes through replicas that edit apart and merge later. Replica holds
 * one state and one clock and feeds both into the next change, so a test reads as a list of acts
 * with small made-up times in milliseconds. Several cases let two replicas drift apart, join them
 * with take and compare what materializeDictionary shows. A longer run applies changes and merges
 * picked from fixed seeds and expects the order of merging not to matter.
 */
import { describe, expect, test } from 'vitest'
import { seededRandom } from '../seeded-random.ts'
import {
  addManualEntry,
  type DictionaryUpdate,
  deleteTerms,
  gcTombstones,
  promoteEligibleDictionaryCandidates,
  pruneWeakAutomaticCandidates,
  recordLearningEvent,
  seedTerm,
} from './change-terms.ts'
import { renameTerm, replaceTermAliases, termKeyFromMaterializedId } from './edit-term.ts'
import {
  createHlcClock,
  deriveMoveTag,
  formatHlc,
  type HlcClock,
  isCanonicalHlc,
  observeHlc,
  tickHlc,
} from './hybrid-clock.ts'
import { materializeDictionary } from './materialize.ts'
import { reconcileFromLocalSnapshot } from './reconcile.ts'
import { createEmptySyncState, type DictionarySyncState, isValidSyncState, mergeSyncStates } from './sync-state.ts'
import { coalesceDictionaryLearningActions, dictionaryTermKey } from './term-key.ts'

const DAY = 86_400_000

/** One replica: each change goes on from the last. */
class Replica {
  state = createEmptySyncState()
  clock: HlcClock
  constructor(name: string) {
    this.clock = createHlcClock(name)
  }
  do<T>(change: (state: DictionarySyncState, clock: HlcClock, how: T) => DictionaryUpdate, how: T) {
    const { state, clock, changed } = change(this.state, this.clock, how)
    this.state = state
    this.clock = clock
    return changed
  }
  /**
   * Goes one way only: the other replica learns nothing, and this one's clock stays as it was.
   * Tests therefore give later acts a later nowMs.
   */
  take(other: Replica) {
    this.state = mergeSyncStates(this.state, other.state)
  }
  /**
   * Shows a term as its text followed by its aliases, joined by bars, so that one string compares
   * both the content and the order.
   */
  get terms() {
    const { entries, candidates } = materializeDictionary(this.state)
    const show = (items: { text: string; aliases: { text: string }[] }[]) =>
      items.map(({ text, aliases }) => [text, ...aliases.map((alias) => alias.text)].join('|'))
    return { entries: show(entries), candidates: show(candidates) }
  }
}

/**
 * Both replicas hold the very same incarnation, made by a under one tag, so later changes on
 * either side meet on it.
 */
const twoWith = (...texts: string[]) => {
  const a = new Replica('a')
  const b = new Replica('b')
  for (const text of texts) a.do(addManualEntry, { text, nowMs: 1 })
  b.take(a)
  return [a, b] as const
}

describe('the clock', () => {
  test('stamps sort by time, counter and replica', () => {
    expect(formatHlc({ wallMs: 1_700_000_000_000, counter: 5, nodeId: 'desk-a' })).toBe('00loyw3v28.0005.desk-a')
    // 1,679,615 is 36 to the fourth less one, the most that four base-36 digits hold. The next
    // tick carries into the time, 1,000 to 1,001, and the older 900 does not turn it back.
    expect(tickHlc({ wallMs: 1_000, counter: 1_679_615, nodeId: 'n' }, 900).clock).toMatchObject({
      wallMs: 1_001,
      counter: 0,
    })
    // The seen stamp reads 10 in base 36, so 36 ms, which is ahead of the local 6. The clock takes
    // over its time and goes on from counter 7 to 8.
    const seen = observeHlc(createHlcClock('n', 5), '0000000010.0007.z', 6)
    expect(tickHlc(seen, 6).stamp).toBe('0000000010.0008.n')
    expect(deriveMoveTag('0000000001.0000.a', 'b')).toBe('0000000001.0000.mv0c9qh87')
    // The refused ones have a time of nine digits instead of ten, a capital letter, and a dot
    // within the replica name.
    expect(
      ['0000000000.0000.n', '000000000.0000.n', '0000000000.000A.n', '0000000000.0000.n.m'].map(isCanonicalHlc),
    ).toEqual([true, false, false, false])
    expect(() => createHlcClock('a.b')).toThrow('hlc nodeId must not contain "."')
  })
})

test('a learned word is a candidate first, an entry at its second sighting', () => {
  const a = new Replica('a')
  // The second alias is the term itself and must not show up among the aliases.
  const learn = { text: 'Kubernetes', aliases: ['cooper netties', 'Kubernetes'], stage: 'candidate' as const, nowMs: 1 }
  a.do(recordLearningEvent, learn)
  expect(a.terms.candidates).toEqual(['Kubernetes|cooper netties'])
  a.do(recordLearningEvent, learn)
  expect(a.terms.entries).toEqual(['Kubernetes|cooper netties'])
})

test('what was deleted is not learned again, but may be written again', () => {
  const a = new Replica('a')
  a.do(recordLearningEvent, { text: 'Plover', stage: 'entry', nowMs: 1 })
  // The second spelling names the same term, which is already dead by then, and must do no harm.
  a.do(deleteTerms, { termKeys: ['plover', 'PLOVER'], nowMs: 2 })
  expect(a.do(recordLearningEvent, { text: 'plover', stage: 'entry', nowMs: 3 })).toBe(false)
  // The suppressed text is the spelling of the deleted term, not the one asked for when deleting.
  expect(materializeDictionary(a.state).suppressedTexts).toEqual(['Plover'])
  a.do(addManualEntry, { text: 'plover', nowMs: 4 })
  expect(a.terms.entries).toEqual(['plover'])
})

test('an alias added elsewhere follows a term that was renamed here', () => {
  const [a, b] = twoWith('Fern')
  a.do(renameTerm, { termKey: 'fern', nextText: 'Farn', nowMs: 2 })
  // b has not heard of the rename and still counts on the old term, so the alias has to find its
  // way to Farn in the merge.
  b.do(recordLearningEvent, { text: 'Fern', aliases: ['burn'], stage: 'entry', nowMs: 3 })
  a.take(b)
  b.take(a)
  expect(a.terms.entries).toEqual(['Farn|burn'])
  expect(b.terms).toEqual(a.terms)
  // Renaming back returns to a key whose earlier incarnation is dead; the alias has to come along
  // this time too.
  a.do(renameTerm, { termKey: 'farn', nextText: 'Fern', nowMs: 4 })
  expect(a.terms.entries).toEqual(['Fern|burn'])
})

test('the same rename on two replicas gives one term', () => {
  const [a, b] = twoWith('Fern')
  // Neither replica knows of the other's rename. A frequency of 1 shows that they met as one
  // incarnation; two separate ones would add up to 2.
  for (const replica of [a, b]) replica.do(renameTerm, { termKey: 'fern', nextText: 'Farn', nowMs: 2 })
  a.take(b)
  expect(materializeDictionary(a.state).entries).toMatchObject([{ text: 'Farn', frequency: 1 }])
})

test('a removed alias stays away when replicas meet, and comes back when it is wanted again', () => {
  const [a, b] = twoWith('Fern')
  const set = (replica: Replica, aliases: string[], nowMs: number) =>
    replica.do(replaceTermAliases, { termKey: 'Fern', aliases, nowMs })
  set(a, ['x', 'y'], 2)
  b.take(a)
  set(a, ['y', 'z'], 3)
  // b still holds x from before the removal, so a plain union of the aliases would bring it back.
  a.take(b)
  expect(a.terms.entries).toEqual(['Fern|z|y'])
  // Setting the aliases that are already there, removed x left aside, must not count as a change.
  expect(set(a, ['y', 'z'], 4)).toBe(false)
  set(a, ['x'], 5)
  expect(a.terms.entries).toEqual(['Fern|x'])
  set(a, [], 6)
  expect(a.terms.entries).toEqual(['Fern'])
})

test('collecting forgets the dead, never an alias that moved', () => {
  const a = new Replica('a')
  a.do(addManualEntry, { text: 'Fern', nowMs: DAY })
  a.do(renameTerm, { termKey: 'fern', nextText: 'Farn', nowMs: DAY })
  // The rename left a tombstone stamped on day 1. At day 181 the cutoff is day 1 exactly, which is
  // not yet past, so the same state object comes back.
  expect(gcTombstones(a.state, { nowMs: 181 * DAY, ttlMs: 180 * DAY })).toBe(a.state)
  const collected = gcTombstones(a.state, { nowMs: 181 * DAY + 1, ttlMs: 180 * DAY })
  // The old key fern held nothing but the dead incarnation and its tombstone, so its whole record
  // goes.
  expect(Object.keys(collected.records)).toEqual(['farn'])
})

test('weak candidates give way, joined counts promote', () => {
  const [a, b] = [new Replica('a'), new Replica('b')]
  // Each replica has seen the word once, too little by itself; the merge brings the count to 2,
  // while "once" stays at 1.
  for (const replica of [a, b]) replica.do(recordLearningEvent, { text: 'both', stage: 'candidate', nowMs: 1 })
  a.do(recordLearningEvent, { text: 'once', stage: 'candidate', nowMs: 1 })
  a.take(b)
  expect(a.do(promoteEligibleDictionaryCandidates, 2)).toBe(true)
  expect(a.terms).toEqual({ entries: ['both'], candidates: ['once'] })
  a.do(pruneWeakAutomaticCandidates, { maxRecords: 0, nowMs: 3 })
  expect(a.terms.candidates).toEqual([])
})

test('differences of a plain copy become changes', () => {
  const a = new Replica('a')
  a.do(seedTerm, { text: 'gone', source: 'automatic', stage: 'entry', count: 1, nowMs: 1 })
  a.do(seedTerm, { text: 'hidden', source: 'automatic', stage: 'entry', count: 1, nowMs: 1 })
  // Neither known term is among the entries of the copy. "gone" has to disappear even though it is
  // listed as a candidate, and "never" is suppressed without ever having been a term.
  const snapshot = {
    entries: [{ text: 'New', frequency: 2.5, aliases: [{ text: 'knew' }] }],
    candidates: [{ text: 'maybe' }, { text: 'gone' }],
    suppressedTexts: ['hidden', 'never'],
  }
  a.do(reconcileFromLocalSnapshot, { snapshot, lastMaterializedKeys: ['gone', 'hidden'], nowMs: 2 })
  expect(a.terms).toEqual({ entries: ['New|knew'], candidates: ['maybe'] })
  expect(materializeDictionary(a.state).suppressedTexts).toEqual(['hidden', 'never'])
  expect(termKeyFromMaterializedId(a.state, ' dict-sync-new ')).toBe('new')
})

test('replicas that saw the same changes are equal, in whatever order they met', () => {
  // Two of the words are names that ordinary objects inherit. Together with the trip through JSON
  // below, they would show any lookup that does not check for own keys.
  const words = ['fern', 'moss', '__proto__', 'constructor', 'oak']
  // Fixed seeds make a failure repeatable, and the message names the seed to run again.
  for (let seed = 1; seed <= 60; seed++) {
    const random = seededRandom(seed)
    const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)] as T
    const replicas = ['a', 'b', 'c'].map((name) => new Replica(name))
    for (let step = 1; step <= 40; step++) {
      const replica = pick(replicas)
      const [text, other] = [pick(words), pick(words)]
      const nowMs = step
      // The acts are wrapped in functions, so that only the picked one runs and changes a replica.
      pick([
        () => replica.do(recordLearningEvent, { text, aliases: [other], stage: 'candidate', nowMs }),
        () => replica.do(addManualEntry, { text, nowMs }),
        () => replica.do(renameTerm, { termKey: text, nextText: other, nowMs }),
        () => replica.do(replaceTermAliases, { termKey: text, aliases: [other, 'x'], nowMs }),
        () => replica.do(deleteTerms, { termKeys: [text], nowMs }),
        () => replica.take(pick(replicas)),
      ])()
      // As it travels.
      replica.state = JSON.parse(JSON.stringify(replica.state))
      expect(isValidSyncState(replica.state), `seed ${seed}`).toBe(true)
    }
    const [a, b, c] = replicas.map((replica) => replica.state) as [
      DictionarySyncState,
      DictionarySyncState,
      DictionarySyncState,
    ]
    const one = mergeSyncStates(mergeSyncStates(a, b), c)
    // Swaps the sides as well as the grouping, so that a merge which favours its left or right
    // argument would be noticed.
    const two = mergeSyncStates(c, mergeSyncStates(b, a))
    expect(one, `seed ${seed}`).toEqual(two)
    expect(materializeDictionary(one)).toEqual(materializeDictionary(two))
  }
})

test('of several proposals for one term the strongest counts, with the aliases of all', () => {
  const propose = (action: 'add_candidate' | 'add_entry', term: string, alias: string, confidence = 'high') => ({
    action,
    term,
    aliases: [alias],
    confidence,
  })
  // Case and double blanks do not keep the proposals apart. The entry wins over the candidate but
  // takes over its alias, while the proposal of low confidence adds nothing, so "clout" is
  // missing.
  expect(
    coalesceDictionaryLearningActions([
      propose('add_candidate', 'Claude Code', 'cloud code'),
      propose('add_entry', 'claude  code', 'cloud coat'),
      propose('add_entry', 'Claude Code', 'clout', 'low'),
    ]),
  ).toEqual([{ ...propose('add_entry', 'claude code', ''), aliases: ['cloud code', 'cloud coat'] }])
  expect(dictionaryTermKey('  Hello\n  World ')).toBe('hello world')
})
