/*
 * Checks how a companion's items become a talk, a talk with journals, and the set of rows that
 * continue a turn. The builders below make messages and work groups with times in minutes, and the
 * results are mostly compared by key.
 */
import { expect, test } from 'vitest'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { companionConversationItems, companionProcessItems, companionTurnContinuations } from './companion-items'

const minute = (at: number) => new Date(at * 60_000).toISOString()
/**
 * The cast lets a message carry just the fields that the tested code reads; the key doubles as its
 * words.
 */
const says = (key: string, at: number, more: object = {}, agentMeta: object = {}, kind = 'assistant') =>
  ({
    type: 'message',
    key,
    message: { kind, body: key, createdAt: minute(at), source: { agentMeta }, ...more },
  }) as never
/**
 * By default work runs from minute 0 to minute 10.
 */
const work = (key: string, children: MessageRenderItem[], more: object = {}): MessageRenderItem => ({
  ...{ type: 'work_group', key, children, isStreaming: false, startedAtMs: 0, durationMs: 10 * 60_000 },
  ...more,
})
/**
 * A work group becomes a list with its own key first, then those of its children.
 */
const keys = (items: readonly MessageRenderItem[]) =>
  items.map((item) => (item.type === 'work_group' ? [item.key, ...item.children.map(({ key }) => key)] : item.key))
const DONE = { turnCompleted: true }

test('a reply given in the middle of work stands for itself, between the two halves', () => {
  const before = says('tool-1', 1, {}, {}, 'tool')
  const after = says('tool-2', 8, {}, {}, 'tool')
  const items = companionConversationItems([work('work', [before, says('here', 5, DONE), after])])
  expect(keys(items)).toEqual([['work', 'tool-1'], 'here', ['work~tool-2', 'tool-2']])
  // The reply at minute 5 cuts the ten minutes: the first half runs from 0 for 300,000 ms, the
  // second from 300,000 for the other 300,000.
  expect(items.map((item) => (item.type === 'work_group' ? [item.startedAtMs, item.durationMs] : []))).toEqual([
    [0, 300_000],
    [],
    [300_000, 300_000],
  ])
})

test('what a bot says to itself, thinks and does is no part of the talk', () => {
  const untouched = work('quiet', [says('tool', 2, {}, {}, 'tool')])
  const items = companionConversationItems([
    says('note to self', 1, {}, { botPrivateReply: true }),
    says('thought', 1, {}, {}, 'thinking'),
    untouched,
    says('half an answer', 3, { failedSamplingAttempt: true }),
    says('resumes', 3, { systemCardType: 'auto-resume', isSyntheticTrigger: true, systemCardData: { live: false } }),
    says('answer', 4, DONE),
  ])
  expect(keys(items)).toEqual([['quiet', 'tool'], 'answer'])
  // The same object, not a copy: a group from which nothing was taken keeps its identity.
  expect(items[0]).toBe(untouched)
})

test('only the words right before the end of a turn belong to its answer', () => {
  // One minute lies between the last two, so `first` is part of the answer. Forty minutes before
  // it is too long a gap, and `long ago` stays within the work.
  const items = [says('long ago', 0), says('first', 40), says('last', 41, DONE)]
  expect(keys(companionConversationItems([work('work', items)]))).toEqual([['work', 'long ago'], 'first', 'last'])
})

test('work between two replies becomes one journal, also while it goes on', () => {
  const items = [
    says('question', 0, {}, {}, 'user'),
    work('work-a', [], { durationMs: 60_000 }),
    says('looking', 2, {}, { assistantPhase: 'commentary' }),
    says('nearly there', 3),
  ]
  // While live, `nearly there` is still progress and goes into the journal; afterwards it stands
  // for itself. The commentary is folded in both cases.
  const [, journal, ...rest] = companionProcessItems(items, true)
  expect(rest).toEqual([])
  expect(journal).toMatchObject({ teammateJournal: true, key: 'work-journal-question', isStreaming: true })
  expect(companionProcessItems(items, false).map(({ key }) => key)).toEqual([
    'question',
    'work-journal-question',
    'nearly there',
  ])
})

test('the picture stands at the first row of a turn', () => {
  // The work `w` is the first row of the turn, so `a` and `b` continue it. `b` completes the turn,
  // which makes `c` the first row of the next.
  const items = [says('hi', 0, {}, {}, 'user'), work('w', []), says('a', 11), says('b', 12, DONE), says('c', 13)]
  expect([...companionTurnContinuations(items)]).toEqual(['a', 'b'])
})
