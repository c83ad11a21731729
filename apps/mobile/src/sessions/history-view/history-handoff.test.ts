/*
 * Checks how saved history and the phone's live rows are joined, in `renderHistoryView` and in
 * `HistoryViewHandoff`. `FakeHistoryHost` gives the saved side, `snapshotOf` takes it as it is at
 * that moment, and live rows are mostly made by adding to the same host. The order of the lines
 * matters: receipts tell whether a row came before or after a read, so they have to be taken in
 * the order that the test describes.
 */
import { historyWorkSummaries } from 'tamber-shared/history/history-items'
import type { HistoryRow, MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { FakeHistoryHost } from './history-fixtures'
import { HistoryViewHandoff } from './history-handoff'
import { HistoryViewController } from './history-view-controller'
import type { HistoryViewSnapshot } from './history-view-types'
import { nextHistoryCacheReceipt } from './reads/history-receipts'
import { type HistoryRenderInput, renderHistoryView } from './rows/history-render'

const isStreaming = (row: MessageRow) => row.agentMeta?.isStreaming === true
/**
 * Nothing is read through it. Its snapshot is the state before any read, which `snapshotOf` builds
 * on and some tests pass as it is.
 */
const empty = new HistoryViewController({
  page: async () => null,
  details: async () => Promise.reject(),
  expanded: async () => null,
})
/**
 * Each call takes a new receipt, so a later snapshot counts as a later read even when the items
 * are the same. `more` comes last and can replace the items or mark them stale.
 */
const snapshotOf = (host: FakeHistoryHost, more: Partial<HistoryViewSnapshot> = {}): HistoryViewSnapshot => ({
  ...empty.getSnapshot(),
  ...{ items: host.items(), ready: true, readReceipt: nextHistoryCacheReceipt() },
  ...more,
})

/** An item is a row's name, or a list of them for a group of work. */
type Item = string | { children: Item[]; opened?: boolean }
const render = (snapshot: HistoryViewSnapshot, input: Partial<HistoryRenderInput<Item>> = {}) =>
  renderHistoryView<Item>({
    ...{ view: empty, snapshot, liveMessages: [], streaming: false },
    // Neighbouring thinking and tool rows share a group, and any other row ends it. A question, a
    // call and an answer become a name, a group with two children, and a name.
    build: (rows) => {
      const items: Item[] = []
      for (const { clientId = '', role } of rows) {
        const last = items.at(-1)
        if (!['thinking', 'tool_use', 'tool_result'].includes(role)) items.push(clientId)
        else if (typeof last === 'object') last.children.push(clientId)
        else items.push({ children: [clientId] })
      }
      return items
    },
    structure: {
      // The role puts the placeholder into a group in `build`, so closed work has one although its
      // rows are not there.
      placeholder: ({ anchorClientId = '' }) => ({
        role: 'thinking',
        clientId: anchorClientId,
        content: '',
        createdAt: '',
      }),
      children: (item) => (typeof item === 'object' ? item.children : undefined),
      sourceIds: (item) => (typeof item === 'string' ? [item] : []),
      // `opened` is there only when a binding is passed.
      rebuild: (_item, children, binding) => ({ children, ...(binding && { opened: binding.expanded }) }),
    },
    ...input,
  })

test('closed work is an empty group that can be opened; opened, it holds its rows', () => {
  const host = new FakeHistoryHost()
  host.turn('One')
  const [work] = historyWorkSummaries(host.items())
  if (!work) throw new Error('no work')
  expect(render(snapshotOf(host))).toEqual([
    'user-0',
    { children: [], opened: false },
    'assistant-3',
    { children: [], opened: false },
    'assistant-6',
  ])
  const { key, revision, lastMessageId } = work
  // A turn is seven rows: question, call, result, answer, call, result, answer. Rows 1 and 2 are
  // what the first work holds.
  const messages = host.rows.slice(1, 3)
  const details = new Map([[key, { messages, revision, lastMessageId, complete: true, loading: false, error: null }]])
  expect(render(snapshotOf(host, { details, expanded: new Set([key]) }))[1]).toEqual({
    children: messages.map(({ clientId }) => clientId),
    opened: true,
  })
})

test('what happened since the history was read follows it; what the phone sent keeps its place', () => {
  const host = new FakeHistoryHost()
  host.add('user', 'One')
  host.add('assistant', 'Yes')
  const snapshot = snapshotOf(host)
  // Both are added after the snapshot, so the history lacks them. `user-2` has the time of
  // `user-0` and lies before the end of the history; `assistant-3` lies after it.
  const rows = [host.add('user', 'old', { createdAt: host.rows[0]?.createdAt }), host.add('assistant', 'new')]
  const liveMessages = [...rows.slice(0, 1), ...host.rows.slice(0, 2), ...rows.slice(1)]
  const isLive = () => true
  expect(render(snapshot, { liveMessages, isLive })).toEqual(['user-0', 'assistant-1', 'assistant-3'])
  // Compared by identity: just this one row counts as sent from the phone, and so the old time no
  // longer drops it.
  const isLocalUser = (row: MessageRow) => row === rows[0]
  expect(render(snapshot, { liveMessages, isLive, isLocalUser })).toEqual([
    'user-2',
    'user-0',
    'assistant-1',
    'assistant-3',
  ])
})

test('a streamed answer stays until the history holds all of it', () => {
  const host = new FakeHistoryHost()
  host.add('user', 'One')
  const handoff = new HistoryViewHandoff(isStreaming)
  const before = snapshotOf(host)
  // This also appends to the host, which is why the rows are put back before each new snapshot.
  const saved = (content: string): HistoryRow => host.add('assistant', content, { id: 'a', clientId: 'a' })
  const live = (content: string, streams: boolean): MessageRow => ({
    ...saved(content),
    agentMeta: { isStreaming: streams },
  })
  // The same handoff serves all calls below, so each one starts from what the last one left
  // pending.
  const pending = (snapshot: HistoryViewSnapshot, row: MessageRow) => [...handoff.reconcile(snapshot, [row]).pending]
  const rows = host.rows
  const streaming = live('All o', true)
  expect(pending(before, streaming)).toEqual(['a'])
  // No longer streaming, but the snapshot has no such row yet, so the name stays pending.
  const done = { ...streaming, content: 'All of it', agentMeta: {} }
  expect(pending(before, done)).toEqual(['a'])
  // Starts again from the question alone, so the host holds one saved copy of the answer and not a
  // row for each call.
  const holding = (content: string) => {
    host.rows = rows
    saved(content)
    return snapshotOf(host)
  }
  const half = holding('All')
  // "All" is only the beginning of "All of it", so the live row is still needed, and its text is
  // the one shown.
  expect(pending(half, done)).toEqual(['a'])
  expect(handoff.reconcile(half, [done]).messages.at(-1)?.content).toBe('All of it')
  // The saved text is now as long as the live one. It is no mere beginning any more, and the name
  // is let go.
  expect(pending(holding('All of it'), done)).toEqual([])
})

test('a row that came after the read stays at the end, until a later read was asked for it', () => {
  const host = new FakeHistoryHost()
  host.add('user', 'One')
  const handoff = new HistoryViewHandoff(isStreaming)
  const read = snapshotOf(host)
  // The receipt is taken after the one in `read`, which makes the row newer than that read.
  const row = { ...host.add('user', 'Two'), cacheReceipt: nextHistoryCacheReceipt() }
  expect([...handoff.reconcile(read, [row]).tail]).toEqual([row.clientId])
  // This snapshot has a later receipt and holds the row, so the row leaves the tail.
  expect([...handoff.reconcile(snapshotOf(host), [row]).tail]).toEqual([])
  // The conversation was cleared on the computer after the row had come.
  const cleared = handoff.reconcile(snapshotOf(host, { items: [] }), [row])
  expect([cleared.messages, [...cleared.tail]]).toEqual([[], []])
  // Going back to an unread snapshot clears what was kept, and the live rows pass through as they
  // are.
  const unread = handoff.reconcile(empty.getSnapshot(), [row])
  expect([unread.messages, unread.tail.size]).toEqual([[row], 0])
})

test('what was taken back at the computer while the phone was away does not stay', () => {
  const host = new FakeHistoryHost()
  const asked = host.add('user', 'One')
  const half = { ...host.add('assistant', 'Half an'), cacheReceipt: nextHistoryCacheReceipt() }
  host.rows = [asked]
  const shown = (isRunning: boolean) => {
    // A new handoff for each case, or the name pending from one would carry over into the other.
    const handoff = new HistoryViewHandoff(isStreaming)
    handoff.reconcile(empty.getSnapshot(), [{ ...half, agentMeta: { isStreaming: true } }])
    // The row has stopped streaming and its receipt is older than the read. Only a running agent
    // can still explain why the history lacks it.
    return handoff.reconcile(snapshotOf(host), [half], isRunning).messages.map(({ content }) => content)
  }
  // The agent may still be writing it.
  expect([shown(true), shown(false)]).toEqual([['One', 'Half an'], ['One']])
  // Takes up the second place, so that "Two" is two seconds after the start and "Half an" one.
  // Without it both would have the same time, and a row as late as the last question may still be
  // unsaved.
  host.add('assistant', 'gone')
  host.rows = [asked, host.add('user', 'Two')]
  expect(shown(true)).toEqual(['One', 'Two'])
})

test('an old copy of a message makes way for a history that does not have it any more', () => {
  const host = new FakeHistoryHost()
  host.add('user', 'One')
  const handoff = new HistoryViewHandoff(isStreaming)
  const stale = snapshotOf(host, { stale: true })
  const [one] = host.rows
  // Added after the stale snapshot and then taken off the host, so the phone alone has it. It has
  // no receipt.
  const old = host.add('user', 'Two')
  host.rows = host.rows.slice(0, 1)
  const shown = (snapshot: HistoryViewSnapshot) =>
    handoff.reconcile(snapshot, [one as MessageRow, old]).messages.map(({ content }) => content)
  // The order counts: the stale snapshot first puts "Two" into the tail, and the fresh one must
  // take it out again.
  expect([shown(stale), shown(snapshotOf(host))]).toEqual([['One', 'Two'], ['One']])
})
