/*
 * Checks the rules for requests and their answers by calling the functions directly and comparing
 * plain values. Small builders supply requests, setup steps and stored outcomes, and
 * normalizeAskQuestions makes most of the questions, so the tests depend on its rules too. The
 * test with a time limit runs on a manual clock, which lets fifteen seconds pass without waiting.
 */
import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { askAnswerError, askQuestionOptions, selectionFromAnswer } from './ask-answers'
import { normalizeAskQuestions } from './ask-questions'
import { buildAskQuestionReviewPresentation } from './ask-review-presentation'
import {
  asyncQuestionNeedsSupplement,
  asyncQuestionReplyDisplayText,
  formatAsyncQuestionReplyDisplay,
  formatAsyncQuestionSupplement,
  withdrawnQuestionDraftText,
} from './async-question-replies'
import {
  pendingInteractionsBlockRemoteComposer,
  remoteInteractionHandling,
  sortPendingInteractions,
} from './interaction-handling'
import { buildPendingInteractionQueuePresentation } from './interaction-queue'
import { normalizeIssueConfirm } from './issue-confirm'
import { buildRemotePluginSetupPresentation } from './plugin-setup-presentation'

/**
 * The cast admits values that the type may rule out, such as the kind 7. The extra fields are
 * spread last, so they can replace the id 'r'.
 */
const item = (kind: unknown, more: object = {}): PendingInteraction => ({
  request: { kind, requestId: 'r', ...more } as InteractionRequest,
})

// Each row holds a request, the expected handling and whether it blocks the composer. A revision
// has to be a whole number, and the string 'true' does not count as support for confirming.
// Hand-offs and issue reports can be resolvable without blocking.
test.each([
  [item(7), 'desktop-only', false],
  [item('permission'), 'resolvable', true],
  [item('plugin_setup', { revision: 0 }), 'cancel-only', false],
  [item('plugin_setup', { revision: 1.5 }), 'desktop-only', false],
  [item('plugin_setup', { revision: 1, terminal: true }), 'desktop-only', false],
  [item('input_handoff'), 'resolvable', false],
  [item('input_handoff', { terminal: true }), 'desktop-only', false],
  [item('issue_confirm', { remoteConfirmSupported: 'true' }), 'desktop-only', false],
  [item('issue_confirm', { remoteConfirmSupported: true }), 'resolvable', false],
])('what the phone may do: %j', (pending, handling, blocks) => {
  expect(remoteInteractionHandling(pending)).toBe(handling)
  expect(pendingInteractionsBlockRemoteComposer([pending])).toBe(blocks)
})

test('what an agent stands still for comes first, then what the user began to answer', () => {
  const question = (requestId: string, retainedDraft = false) => ({
    ...item('ask_user_question', { requestId, delivery: 'async' }),
    retainedDraft,
  })
  // The permission has priority 0 and both async questions 2.5, so 'p' leads. The tie between 'a'
  // and 'b' goes to the one with a retained draft, although 'a' stands first in the input.
  const sorted = sortPendingInteractions([question('a'), item('permission', { requestId: 'p' }), question('b', true)])
  expect(sorted.map(({ request }) => request.requestId)).toEqual(['p', 'b', 'a'])
  expect(pendingInteractionsBlockRemoteComposer([question('a')], ['a'])).toBe(false)
  // Both questions are exempt here, yet the permission still blocks.
  expect(pendingInteractionsBlockRemoteComposer(sorted, ['a', 'b'])).toBe(true)
  // The limit of 0 is raised to 1, which leaves 6 - 1 = 5 in the overflow.
  const queue = buildPendingInteractionQueuePresentation(
    Array.from({ length: 6 }, () => item('permission')),
    { maxVisible: 0 },
  )
  expect([queue.items.length, queue.overflowCount, queue.totalCount]).toEqual([1, 5, 6])
})

/**
 * The third and fourth labels offer a free answer and are expected to be filtered out below.
 * 'Otherwise' merely begins with the same letters and has to stay.
 */
const [choice] = normalizeAskQuestions([
  {
    question: 'Which?',
    multiSelect: true,
    options: ['A', 'B', '其他：补充', 'Other (say)', 'Otherwise'].map((label) => ({ label })),
  },
])
test('answers are checked as people count, and come back as they were given', () => {
  const constraints = (answerConstraints: object) => ({ answerConstraints: { required: true, ...answerConstraints } })
  // A seedling takes two UTF-16 units, so a check by string length would see 4 here and refuse an
  // answer of two characters.
  expect(askAnswerError(constraints({ maxLength: 2 }), '🌱🌱')).toBeUndefined()
  expect(askAnswerError(constraints({ maxLength: 2 }), '🌱🌱🌱')).toEqual({ key: 'tooLong', count: 2 })
  expect(askAnswerError(constraints({}), '  ')).toEqual({ key: 'required' })
  // Choices are compared with their case, so 'a' does not pass for 'A'.
  expect(askAnswerError(constraints({ choices: ['A'] }), 'a')).toEqual({ key: 'choice' })
  // An optional answer may stay empty even though it is shorter than minLength.
  expect(askAnswerError(constraints({ required: false, minLength: 3 }), '')).toBeUndefined()
  if (!choice) throw new Error('no question')
  expect(askQuestionOptions(choice).map(({ label }) => label)).toEqual(['A', 'B', 'Otherwise'])
  // 'custom' matches no option and becomes the typed text, although it stands between two labels.
  expect(selectionFromAnswer(choice, '["A","custom","B"]')).toEqual({
    selectedLabels: new Set(['A', 'B']),
    customInput: 'custom',
    showCustomInput: true,
  })
  // A multi-select answer has to be a JSON list, so the bare label selects nothing; the
  // single-select question on the next line accepts it.
  expect(selectionFromAnswer(choice, 'A').selectedLabels.size).toBe(0)
  expect(selectionFromAnswer({ ...choice, multiSelect: false }, 'A').selectedLabels.size).toBe(1)
})

test('a request without questions can be shown and answered', () => {
  expect(buildAskQuestionReviewPresentation({ questions: [], currentIndex: 3 })).toMatchObject({
    current: null,
    currentIndex: 0,
    pageLabel: '0/0',
  })
  // The empty question is dropped, which leaves three, and the index 9 is drawn back to the last
  // of them.
  const questions = normalizeAskQuestions(['a', 'b', '', 'c'].map((question) => ({ question })))
  expect(buildAskQuestionReviewPresentation({ questions, currentIndex: 9 })).toMatchObject({
    title: 'c',
    pageLabel: '3/3',
  })
})

test('reports that the agent drafted are taken only whole', () => {
  const draft = { title: 't', body: 'b', type: 'bug' }
  const confirm = (more: object, env = {}) =>
    normalizeIssueConfirm({ kind: 'issue_confirm', requestId: 'r', draft: { ...draft, ...more }, env })
  expect(confirm({ type: 'Bug' })).toBeNull()
  // The two spaces shrink to one and the result ends at 200 characters: 'a', a space and 198 times
  // 'b'. The harness field does not come through, and missing fields read 'unknown'.
  expect(confirm({}, { modelId: `a  ${'b'.repeat(250)}`, harness: 'x' })?.env).toEqual({
    appVersion: 'unknown',
    platform: 'unknown',
    arch: 'unknown',
    modelId: `a ${'b'.repeat(198)}`,
  })
})

test('steps of a setup that can stand for each other share a group', () => {
  const step = (title: string, groupId?: string, groupMode?: string) => ({
    title,
    groupId,
    groupMode,
    phase: 'satisfied',
  })
  // Reduces each group to its id, its anyOf flag and its number of steps.
  const groups = (...steps: object[]) =>
    buildRemotePluginSetupPresentation({ kind: 'plugin_setup', requestId: 'r', steps }).groups.map(
      ({ id, anyOf, steps: own }) => [id, anyOf, own.length],
    )
  // One 'any_of' step is enough to make both steps of 'g' alternatives, but a group with a single
  // step has none, so 'h' stays false. The step with a blank title leaves no group behind.
  expect(groups(step('a', 'g'), step('b', 'g', 'any_of'), step(' '), step('c', 'h', 'any_of'))).toEqual([
    ['g', true, 2],
    ['h', false, 1],
  ])
  // The second step's own group id equals the one generated for a step without a group, and the
  // two must still not merge.
  expect(groups(step('a'), step('b', 'ungrouped-0'))).toEqual([
    ['ungrouped-0', false, 1],
    ['ungrouped-0-2', false, 1],
  ])
})

/**
 * Both ids begin with the prefix of the async tool, so answers to these questions alone go out as
 * JSON.
 */
const asked = normalizeAskQuestions([
  { id: '["request_user_input_async",1]', question: 'Which\nbed?' },
  { id: '["request_user_input_async",2]', question: 'When?' },
])
test('late answers reach the agent in its own form, and people in theirs', () => {
  const text = formatAsyncQuestionSupplement(asked, { 'Which\nbed?': ' ok ', 'When?': ' ' }, { late: true })
  expect(asyncQuestionReplyDisplayText(text)).toBe('> Which\n> bed?\n\nok')
  // Cutting from the first '[' to the last ']' works as long as the markers and the suffix hold no
  // square brackets.
  expect(JSON.parse(text.slice(text.indexOf('['), text.lastIndexOf(']') + 1))).toEqual([
    { questionItemId: asked[0]?.id, question: 'Which\nbed?', answer: 'ok' },
  ])
  // The added question has no id, so the whole message changes to the quoted form although only
  // 'When?' was answered.
  const plain = [...asked, { question: 'Why?', multiSelect: false }]
  expect(formatAsyncQuestionSupplement(plain, { 'When?': 'now' })).toBe('> When?\n\nnow')
  // Without any answer the late suffix is left off too, so the caller gets an empty string.
  expect(formatAsyncQuestionSupplement(asked, {}, { late: true })).toBe('')
  const choices = normalizeAskQuestions([{ question: 'Which\r\ntwo?', multiSelect: true }])
  expect(formatAsyncQuestionReplyDisplay(choices, { 'Which\r\ntwo?': '["A","B"]' })).toBe('> Which\n> two?\n\nA, B')
  expect(withdrawnQuestionDraftText('B', ['A', 'B'])).toBe('A\nB')
  expect(withdrawnQuestionDraftText('', [], '["x","y"]')).toBe('x\ny')
})

test('an answer goes out as a message only when the computer did not take it', async () => {
  const clock = new ManualClock()
  // Never settles, so only the deadline can end the wait.
  const never = () => new Promise<never>(() => {})
  const needs = (resolve: () => Promise<unknown>, stored: unknown) =>
    asyncQuestionNeedsSupplement(resolve, async () => stored, 'r', clock)
  const outcome = (status: string, requestId = 'r') => JSON.stringify({ requestId, status })
  // The stored outcome is null, which would end in an error if it were consulted, so the receipt
  // alone must have decided.
  expect(await needs(async () => ({ accepted: true }), null)).toBe(false)
  expect(await needs(async () => ({ accepted: false }), outcome('cancelled'))).toBe(true)
  expect(await needs(() => Promise.reject(new Error('gone')), outcome('answered'))).toBe(false)
  // Not awaited yet, because the clock has to advance while the call is waiting.
  const late = needs(never, outcome('cancelled'))
  // Has to match the receipt timeout in the code under test; with a longer one there, the await
  // below would hang.
  await clock.advance(15_000)
  expect(await late).toBe(true)
  // An unknown status, the outcome of another request and no outcome at all leave the decision
  // unconfirmed.
  for (const stored of [outcome('expired'), outcome('answered', 'other'), null])
    await expect(needs(async () => null, stored)).rejects.toThrow('not confirmed')
  // No deadline may be left on the clock once the calls have settled, whether they ended by
  // receipt, failure or timeout.
  expect(clock.pending).toBe(0)
})
