/*
 * Checks how rows become messages by running the whole normalization on small made-up rows and
 * comparing the members that matter. The helpers build rows with running ids and one shared time,
 * and most tests look at the single message that comes from one row. The tests on realistic rows
 * and on repeated pictures need several rows, since they cover order, pairing and turns.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { realLookingRows } from '../real-looking-rows'
import { normalizeRemoteMessages } from './normalize-messages'

const T = (time: string) => `2026-01-01T${time}.000Z`
/**
 * Shared by all tests, so ids depend on what ran before; expectations should not name them.
 */
let count = 0
const row = (role: string, content: unknown, more: object = {}): MessageRow => {
  count += 1
  return { id: `m${count}`, role, content, createdAt: T('10:01:30'), ...more }
}
const one = (role: string, content: unknown, more: object = {}, options = {}) =>
  normalizeRemoteMessages([row(role, content, more)], options)[0]

test('every kind of row becomes its message', () => {
  // Kind and label are printed together, so "user system:auto-resume" is a message of kind user
  // with a system label.
  const kinds = normalizeRemoteMessages(realLookingRows()).map(({ kind, label }) => `${kind} ${label}`)
  expect(kinds).toMatchInlineSnapshot(`
    [
      "user user",
      "thinking thinking 1m 30s",
      "tool Bash",
      "tool exec",
      "tool MultiEdit",
      "tool edit",
      "tool file_change",
      "tool mcp__img__make",
      "tool mcp:x:wisp_info",
      "tool mcp:x:wisp_call",
      "tool Agent",
      "assistant assistant",
      "tool mcp__team__create_workers",
      "tool big",
      "ask_user ask_user",
      "plan_review plan_review:revised",
      "system error",
      "system system:compact",
      "assistant assistant",
      "user system:auto-resume",
      "assistant assistant",
      "system system:goal-complete",
    ]
  `)
})

// The message is dated to when the thinking began: finished at 10:01:30 after 90,000 ms gives
// 10:00:00. Without a usable finish time the row's own time serves, so 10:01:30 less 1,000 ms
// gives 10:01:29.
test.each([
  [{ text: 'Hm', durationMs: 90_000, finishedAt: T('10:01:30') }, 'thinking 1m 30s', 'Hm', T('10:00:00')],
  [{ text: 'Hm', durationMs: 1_000 }, 'thinking 1s', 'Hm', T('10:01:29')],
  // Nanoseconds are no date.
  [{ text: 'Hm', durationMs: 1_000, finishedAt: 1.7e18 }, 'thinking 1s', 'Hm', T('10:01:29')],
  [{ isRedacted: true }, 'thinking', 'Thinking hidden', T('10:01:30')],
])('thinking %j', (content, label, body, createdAt) => {
  expect(one('thinking', content)).toMatchObject({ label, body, createdAt })
})

test('an open question belongs to the panel as long as the computer asks it', () => {
  const content = { status: 'pending', requestId: 'r', questions: [{ question: 'Q?' }] }
  // Without ids the options are undefined, so the default empty object applies and no list of
  // waiting questions is known.
  const asked = (ids?: string[]) => one('ask_user', content, {}, ids && { pendingQuestionIds: new Set(ids) })
  expect([asked(), asked(['r'])]).toEqual([undefined, undefined])
  // The list is known but lacks "r", so the question no longer waits and is shown as unanswered.
  expect(asked(['other'])?.body).toBe('Q: Q?\nNot answered')
  expect(one('ask_user', { ...content, status: 'answered' })?.body).toBe('Q: Q?\nA: (skipped)')
  const chosen = { ...content, status: 'answered', answers: { 'Q?': '["A","B"]' } }
  expect(one('ask_user', chosen)?.body).toBe('Q: Q?\nA: A, B')
  expect(one('ask_user', { status: 'answered', question: 'constructor', answers: null })?.body).toContain('constructor')
})

// Without feedback the plan itself is the body: the blank line goes, three lines stay and "..."
// marks the rest. With feedback, the reviewer's words are the body and the plan moves to
// secondaryBody.
test.each([
  [{ status: 'rejected', plan: 'a\n\nb\nc\nd' }, 'plan_review:expired', 'a\nb\nc\n...', undefined],
  [{ status: 'revised', plan: 'a', feedback: 'f' }, 'plan_review:revised', 'f', 'a'],
])('a reviewed plan %j', (content, label, body, secondaryBody) => {
  expect(one('plan_review', content)).toMatchObject({ label, body })
  expect(one('plan_review', content)?.secondaryBody).toBe(secondaryBody)
})

test('a turn’s cost is the user’s own share first', () => {
  const money = (amount: number, currency = 'USD') => ({ amount, currency, approximate: false, kind: 'actual-cost' })
  const cost = (agentMeta: object) => one('assistant', 'x', { agentMeta })
  const turnCost = money(2, 'CNY')
  // The zero amount does not hide the user's 0.25, and the turn's 2 CNY does not replace it.
  expect(cost({ userTurnCost: money(0), userTurnCostUsd: 0.25, turnCost })?.turnCostUsd).toBe(0.25)
  expect(cost({ turnCost, turnCostIsEstimate: true })).toMatchObject({
    turnMoney: { currency: 'CNY', approximate: true, kind: 'value-estimate' },
    turnCompleted: true,
  })
  // A failed attempt does not complete its turn, even where the row says so.
  expect(cost({ turnCompleted: true, failedSamplingAttempt: true })?.turnCompleted).toBeUndefined()
})

test('a failed turn is told in words, without the secrets of its text', () => {
  const message = one('error', { message: 'Incorrect key sk-abcDEF123456 for Authorization: Bearer abc.def' })
  expect(message?.rawError).toBe('Incorrect key [REDACTED_KEY] for Authorization: [REDACTED]')
  expect(message?.body).toBe('The reply failed. Try again.')
})

test('within a turn, a picture of the text and a card shown before are not shown again', () => {
  const call = (url: string, card: string) => {
    // The id is built before row() raises the count: at 10 the call gets "u10", the count becomes
    // 11, and the result's count - 1 gives "u10" again.
    const use = row('tool_use', { toolUseId: `u${count}`, toolName: 'make', input: {} })
    return [
      use,
      row('tool_result', JSON.stringify({ zqt_image_url: url, zqt_card_id: card }), { toolUseId: `u${count - 1}` }),
    ]
  }
  const text = row('assistant', 'Here: ![x](zqt-image://1)')
  const rows = [
    ...call('zqt-image://1', 'a'),
    ...call('zqt-image://2', 'a'),
    text,
    row('user', 'more'),
    ...call('zqt-image://1', 'a'),
  ]
  // All rows carry the same time, so the order of the list is kept as given.
  const tools = normalizeRemoteMessages(rows, { preserveSourceOrder: true }).filter(({ kind }) => kind === 'tool')
  // The first call loses the picture that the later text shows, the second loses the repeated
  // card, and the third keeps both because a user message began a new turn.
  expect(tools.map(({ media, cardIds }) => [media?.length, cardIds])).toEqual([
    [0, ['a']],
    [1, []],
    [1, ['a']],
  ])
})

test('the record of an input that another screen took over is a card', () => {
  // The quoted value holds escaped quotes and the origin ends in a dot, which the card's data must
  // not keep.
  const text =
    '[UI_ACTION_TRIGGER][Input handoff ended] status=succeeded steps=2 origin=https://a.example. app="A \\"b\\"" answered_on="My Mac"'
  expect(one('user', text)).toMatchObject({
    systemCardType: 'input-handoff',
    systemCardData: { steps: 2, origin: 'https://a.example', app: 'A "b"', answeredOn: { name: 'My Mac' } },
  })
  expect(one('user', '[Input handoff ended] status=done steps=1')?.systemCardType).toBeUndefined()
})

test('what models write for machines is not shown, not even for a moment', () => {
  const streaming = { agentMeta: { isStreaming: true } }
  const bodyOf = (text: string, more = {}) => one('assistant', text, more)?.body
  expect(bodyOf('Dry soil \ue200cite\ue202turn0\ue201needs water.')).toBe('Dry soil needs water.')
  // An unfinished citation is held back from its opening mark on, but the space before it stays.
  expect(bodyOf('Dry soil \ue200cite\ue202tu', streaming)).toBe('Dry soil ')
  expect(bodyOf('<|im_end|>\n')).toBe('')
  expect(bodyOf('<|im_', streaming)).toBe('')
  // Once the answer is complete, the same beginning is ordinary text and is shown.
  expect(bodyOf('<|im_')).toBe('<|im_')
})
