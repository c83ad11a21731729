/*
 * Follows rows through the whole build of the mobile list: which calls still run, which text
 * closes a turn, how resume cards collapse, how subagents nest, and where a fork is marked. Rows
 * are stamped a minute apart by their place, so expected durations and times can be read off the
 * order. The helpers unpack the built items into plain values, such as statuses or bodies, because
 * the work groups around them are not the point of most cases.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { agentTaskItemStatus } from '../agents/agent-task-status'
import { buildMobileMessageRenderItems, insertMobileForkOriginItem, isOwnUserBubble } from './mobile-render-items'
import type { MessageRenderItem } from './render-items'

/**
 * Minutes are padded to two digits to keep the timestamp valid; this holds for places up to 59.
 */
const at = (minute: number) => `2026-01-01T10:${String(minute).padStart(2, '0')}:00.000Z`
/** Rows written as "role:text", one a minute. */
const rowsOf = (...rows: (string | Partial<MessageRow>)[]): MessageRow[] =>
  rows.map((row, index) => {
    // Only the parts before and after the first colon are used, so a text with a second colon
    // would be cut. An object row skips this and is spread over the defaults, where it may replace
    // even the time.
    const [role = '', content = ''] = typeof row === 'string' ? row.split(':') : []
    return { id: `${index}`, role, content, createdAt: at(index), ...(typeof row === 'object' && row) }
  })
/**
 * Here the call's id stands inside the content alone, while a result names it on the row.
 */
const call = (id: string, toolName = 'Bash', more = {}) => ({
  ...{ role: 'tool_use', content: { toolUseId: id, toolName, input: {} } },
  ...more,
})
const result = (id: string, content = 'ok') => ({ role: 'tool_result', toolUseId: id, content })
const resume = { role: 'user', agentMeta: { autoResume: true, autoResumeInfo: { attempt: 1, maxAttempts: 3 } } }
const build = (rows: MessageRow[], options = {}) => buildMobileMessageRenderItems(rows, options)
/**
 * Opens work groups at any depth but leaves subagent groups closed.
 */
const flat = (items: MessageRenderItem[]): MessageRenderItem[] =>
  items.flatMap((item) => (item.type === 'work_group' ? flat(item.children) : item))
const messages = (items: MessageRenderItem[]) =>
  items.flatMap((item) => (item.type === 'message' ? [item.message] : []))
/**
 * Bodies of the messages marked as the end of their turn, in order.
 */
const finals = (rows: MessageRow[], isSessionStreaming = false) =>
  messages(build(rows, { isSessionStreaming })).flatMap(({ isTurnFinalAssistant, body }) =>
    isTurnFinalAssistant ? [body] : [],
  )

test('only a call that nothing follows can still run', () => {
  // True for each tool call that is not yet settled. The session streams in both cases, so it is
  // the place of a call that decides.
  const running = (...rows: Parameters<typeof rowsOf>) =>
    flat(build(rowsOf(...rows), { isSessionStreaming: true })).flatMap((item) =>
      item.type === 'tool_group' ? item.tools.map(({ toolSettled }) => !toolSettled) : [],
    )
  // The message "b" settles the first call, although no result for it ever came.
  expect(running('user:a', call('1'), 'user:b', call('2'))).toEqual([false, true])
  expect(running('user:a', call('1'), 'assistant:done')).toEqual([false])
})

test('each turn has the text that closes it', () => {
  expect(finals(rowsOf('user:a', 'assistant:1', 'assistant:2', 'user:b', 'assistant:3'))).toEqual(['2', '3'])
  // While the session streams, the last turn is open and has no closing text. In the next case the
  // stream is over, and "1" counts even though a call follows it.
  expect(finals(rowsOf('user:a', 'assistant:1', call('1')), true)).toEqual([])
  expect(finals(rowsOf('user:a', 'assistant:1', call('1')))).toEqual(['1'])
  const completed = { role: 'assistant', content: '1', agentMeta: { turnCompleted: true } }
  // A text marked as completing the turn wins over a later one without the mark.
  expect(finals(rowsOf('user:a', completed, 'assistant:2'))).toEqual(['1'])
})

test('of resumes with nothing to see between them the last is shown, and one that is to come', () => {
  const cards = (...rows: Parameters<typeof rowsOf>) =>
    messages(build(rowsOf(...rows))).filter(({ systemCardType }) => systemCardType === 'auto-resume').length
  // Thinking, a triggered action and a text of nothing but a space and a zero-width character
  // leave nothing to see, so the two resumes count as neighbours. The visible "b" in the next case
  // keeps both cards.
  expect(cards('user:a', resume, 'thinking:hm', 'user:[UI_ACTION_TRIGGER] go', 'assistant: \u200b', resume)).toBe(1)
  expect(cards('user:a', resume, 'assistant:b', resume)).toBe(2)
  const pending = messages(build(rowsOf('user:a'), { autoResumePending: { attempt: 1 } })).at(-1)
  // The pending card is dated one millisecond after the last message, which keeps it at the end in
  // order of time.
  expect(pending).toMatchObject({ createdAt: '2026-01-01T10:00:00.001Z', systemCardData: { live: true } })
  // With a time that cannot be read there is nothing to count from, so the card gets an empty one.
  const odd = rowsOf({ role: 'user', content: 'a', createdAt: 'soon' })
  expect(messages(build(odd, { autoResumePending: {} })).at(-1)?.createdAt).toBe('')
})

test('what a subagent wrote stands under its call, five levels deep', () => {
  // Without a parent, `parent && …` is undefined, so `call` falls back to its default and the row
  // stands at the top level.
  const spawn = (id: string, parent?: string) => call(id, 'Agent', parent && { agentMeta: { parentUuid: parent } })
  const said = (parent: string) => ({ role: 'assistant', content: parent, agentMeta: { parentUuid: parent } })
  // The call is row 1 and its result row 3, two minutes apart, hence 120,000 ms. The error tag at
  // the start of the result makes the status failed.
  const [, group] = build(rowsOf('user:a', spawn('1'), said('1'), result('1', '<tool_use_error>no'), 'assistant:b'))
  expect(group).toMatchObject({ type: 'subagent_group', key: 'subagent-1', status: 'failed', durationMs: 120_000 })
  expect(group).toMatchObject({ childItems: [{ type: 'message', message: { body: '1' } }] })
  expect(build(rowsOf(spawn('1')), { isSessionStreaming: true })[0]).toMatchObject({ status: 'running' })
  // Six calls, each made by the one before, and each with a text of its own.
  const nested = [1, 2, 3, 4, 5, 6].flatMap((n) => [spawn(`${n}`, n > 1 ? `${n - 1}` : undefined), said(`${n}`)])
  const items = build(rowsOf(...nested))
  // Counts subagent groups only, one for each level.
  const depth = (list: MessageRenderItem[]): number =>
    Math.max(0, ...list.map((item) => (item.type === 'subagent_group' ? 1 + depth(item.childItems) : 0)))
  expect(depth(items)).toBe(5)
  // `messages` looks at the top level alone, so this shows that the text under the sixth call is
  // lifted out to the top instead of being lost below the limit.
  expect(messages(items).map(({ body }) => body)).toEqual(['6'])
})

test('once the user has spoken again, no earlier work goes on, neither around a subagent nor in it', () => {
  const spawn = call('s', 'Agent')
  const within = call('w', 'Read', { agentMeta: { parentUuid: 's' } })
  // The subagent's call and the read within it lie between the two user messages; nothing but the
  // last call belongs to the current turn.
  const items = build(rowsOf('user:a', call('1'), spawn, within, 'user:b', call('2')), { isSessionStreaming: true })
  // Lists the state of each work group, and for a subagent its status followed by the states
  // inside it.
  const running = (list: MessageRenderItem[]): unknown[] =>
    list.flatMap((item) => {
      if (item.type === 'subagent_group') return [item.status, ...running(item.childItems)]
      return item.type === 'work_group' ? item.isStreaming : []
    })
  expect(running(items)).toEqual([false, 'completed', false, true])
  // The same rows without the second question: now the outer work, the subagent and its own work
  // all go on.
  const current = build(rowsOf('user:a', call('1'), spawn, within), { isSessionStreaming: true })
  expect(running(current)).toEqual([true, 'running', true])
  // Task calls become rows with a derived status, and the same rule must hold for them.
  const tasks = flat(
    build(rowsOf('user:a', call('1', 'Task'), 'user:b', call('2', 'Task')), { isSessionStreaming: true }),
  )
  expect(tasks.flatMap((item) => (item.type === 'agent_task' ? agentTaskItemStatus(item) : []))).toEqual([
    ...['completed', 'running'],
  ])
})

test('a fork is marked where the inherited history ends', () => {
  const items = build(rowsOf('user:a', 'assistant:b'))
  const marked = (time: string) =>
    insertMobileForkOriginItem(items, { parentSessionId: 'p', forkedAtMessageId: 'm', forkedSessionCreatedAt: time })
  // The items stand at 10:00 and 10:01, so a fork at 10:00:30 falls between them.
  expect(marked('2026-01-01T10:00:30Z').map(({ type }) => type)).toEqual(['message', 'fork_origin', 'message'])
  // No mark is set when nothing comes before the fork, when nothing comes after it, or when its
  // time cannot be read. The very same array comes back, which toBe checks by identity.
  for (const time of [at(0), '2027-01-01', 'soon']) expect(marked(time)).toBe(items)
})

test('in a shared task a message is one’s own only by its author', () => {
  const own = (author: object, accountId = 'me') => isOwnUserBubble(author, { accountId, remoteDeviceId: 'd' })
  // A name without an account id is enough to make the message someone else's.
  expect([own({}), own({ sharedAuthorAccountId: 'me' }), own({ sharedAuthorName: 'Ann' })]).toEqual([true, true, false])
  expect(own({ sharedAuthorAccountId: '', sharedAuthorName: 'x' }, '')).toBe(false)
})
