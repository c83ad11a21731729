/*
 * Checks that a session's rows are arranged cheaply while an answer grows, and still come out as
 * if the whole had been arranged in one go. Object identity matters as much as content here, since
 * unchanged rows must be the same objects to be spared a new drawing. The facts read from a talk,
 * such as how tasks ended, are checked along with the rows.
 */
import { expect, test } from 'vitest'
import { companionProcessItems } from '@/chat/teammates/companion-items'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { createTalkArrangement, talkFacts } from './arranged-talk'

const at = (minute: number) => new Date(minute * 60_000).toISOString()
/**
 * The extra fields come last and replace the defaults, so a case that gives its own source drops
 * the clientId set here.
 */
const says = (key: string, minute: number, more: object = {}, kind = 'assistant'): MessageRenderItem =>
  ({
    type: 'message',
    key,
    message: { kind, body: key, createdAt: at(minute), source: { clientId: key }, ...more },
  }) as never

test('while an answer grows, every other row stays the very same one', () => {
  const arrange = createTalkArrangement()
  const before = [says('hi', 0, {}, 'user'), says('ok', 1, { turnCompleted: true }), says('and?', 2, {}, 'user')]
  const answer = (body: string) => says('answer', 3, { body, isStreaming: true })
  const first = arrange([...before, answer('The')], true)
  const second = arrange([...before, answer('The fern')], true)
  // The three older rows stand as messages, while the unfinished answer is held in a work group.
  expect(first.map(({ type }) => type)).toEqual(['message', 'message', 'message', 'work_group'])
  // Compared by identity: an equal copy of a row would fail.
  expect(second.slice(0, 3).every((item, index) => item === first[index])).toBe(true)
  expect(second.at(-1)).toMatchObject({ isStreaming: true, children: [{ message: { body: 'The fern' } }] })
  // Growing text changes no facts, so the new talk is given the very object of the old one.
  expect(talkFacts(second)).toBe(talkFacts(first))
  // Its end changes where it stands.
  const done = arrange([...before, says('answer', 3, { body: 'The fern.', turnCompleted: true })], false)
  // The finished answer is no longer streaming and the session no longer runs, so the turn is
  // arranged anew and the row leaves its group.
  expect(done.at(-1)).toMatchObject({ type: 'message', key: 'answer' })
})

test('how a task ended is known from the row that reports it, and from the reply that carries it', () => {
  const meta = (role: string, delegationId: string, status: string) => ({
    ...{ v: 1, role, delegationId, fromBotId: 'a', fromBotName: 'A', toBotId: 'b', toBotName: 'B', objective: '' },
    ...{ parentSessionId: null, childSessionId: null },
    result: { runSequence: 1, status, text: '', artifacts: [] },
  })
  const record = { companion: { kind: 'task', meta: meta('delegation-result', 'one', 'failed') } }
  // Here the result comes inside the source of an ordinary reply, not as a companion record of its
  // own.
  const carried = {
    source: { clientId: 'c', agentMeta: { botTaskResults: [meta('delegation-result', 'two', 'completed')] } },
  }
  const facts = talkFacts([says('a', 0, record), says('b', 1, carried)])
  // A task that no row speaks of has no ending, hence undefined for the third.
  expect(['one', 'two', 'three'].map(facts.endingOf)).toEqual(['failed', 'completed', undefined])
})

test('a turn alone is arranged anew, and the whole reads as if all of it had been', () => {
  // Each turn takes minutes from four times its number: turn 2 asks at 8, has its aside at 9 and
  // its answer at 10.
  const turn = (number: number, isDone: boolean) => [
    says(`ask ${number}`, number * 4, {}, 'user'),
    says(`aside ${number}`, number * 4 + 1, { source: { clientId: 'x', agentMeta: { assistantPhase: 'commentary' } } }),
    ...(isDone ? [says(`answer ${number}`, number * 4 + 2, { turnCompleted: true })] : []),
  ]
  const items = [...turn(1, true), ...turn(2, true), ...turn(3, true)]
  const arrange = createTalkArrangement()
  const early = arrange([...turn(1, true), ...turn(2, false)], true)
  // The same arrangement goes on. Its past held the 3 rows before the second question, but now 6
  // rows lie before the third, so the past has to be gone through again.
  const late = arrange(items, false)
  expect(late).toEqual(companionProcessItems(items, false))
  // The second turn has only its aside so far, so the talk ends in a journal keyed by the question
  // that began it.
  expect(early.at(-1)).toMatchObject({ type: 'work_group', key: 'work-journal-ask 2' })
  const facts = talkFacts(late)
  const whole = talkFacts(companionProcessItems(items, false))
  // Asks the facts about each row's key, as the facts joined from past and present must answer
  // like those read from the whole.
  const told = ({ isContinuation, timeOver }: typeof facts) =>
    late.map(({ key }) => [isContinuation(key), timeOver(key)])
  expect(told(facts)).toEqual(told(whole))
})
