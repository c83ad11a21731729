/*
 * Checks the session's render window against a fake host, from the folded pages through the
 * controller and the row building to the finished items. Most cases open a view, build a window
 * and compare the kinds of its items. Some pass an earlier window as previous and compare by
 * identity, because an unchanged item must stay the same object. The last case searches hand-made
 * items without a host.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { createTestStore } from '../../store/store-fixtures'
import { FakeHistoryHost } from '../history-fixtures'
import { HistoryViewHandoff } from '../history-handoff'
import { HistoryViewController } from '../history-view-controller'
import { isStreamingRow } from '../rows/history-render-items'
import { findMobileMessageSearchHits } from '../rows/render-item-search'
import {
  buildMobileSessionRenderWindow,
  type SessionRenderInput,
  type SessionRenderWindow,
} from './session-render-window'

/**
 * Cloning gives every read new objects, so a window that stays identical proves that values were
 * compared, not that the host's objects were shared.
 */
const copyOf = <Value>(value: Value): Value => structuredClone(value)

/**
 * The first refresh must finish before a window is built, since the input takes its snapshot from
 * the view at that moment.
 */
async function openHistory(host: FakeHistoryHost) {
  const view = new HistoryViewController({
    page: async (cursor) => copyOf(host.page(cursor)),
    details: async (work, cursor) => copyOf(host.details(work, cursor)),
    expanded: async () => undefined,
  })
  await view.refresh()
  return view
}

/**
 * The same messages go to both the folded path and the raw one. Call it again after each change:
 * the snapshot inside is the one of the time of the call.
 */
function input(view: HistoryViewController, messages: readonly MessageRow[], more: Partial<SessionRenderInput> = {}) {
  return {
    history: {
      ...{ view, snapshot: view.getSnapshot(), messages, streaming: false, sessionId: 's' },
      localUserClientIds: new Set<string>(),
    },
    raw: { messages, options: { sessionId: 's' } },
    ...more,
  }
}
type WorkGroup = Extract<MessageRenderItem, { type: 'work_group' }>
/**
 * Looks one level down only: the outer group is the row in the list, and the groups inside it
 * carry the binding that opens the work.
 */
const innerWork = (item?: MessageRenderItem): WorkGroup[] =>
  item?.type === 'work_group' ? item.children.filter((child): child is WorkGroup => child.type === 'work_group') : []
const kinds = (items: readonly MessageRenderItem[]) => items.map(({ type }) => type)

test('folded work is one row that opens to what was done, and reads again change nothing that is drawn', async () => {
  const host = new FakeHistoryHost(20)
  host.turn('First')
  host.turn('Second')
  const view = await openHistory(host)
  const closed = buildMobileSessionRenderWindow(input(view, []))
  // Each turn gives three items: the question, its work and the answer.
  expect(kinds(closed.items)).toEqual(['message', 'work_group', 'message', 'message', 'work_group', 'message'])
  const [first] = innerWork(closed.items[1])
  // The placeholder row has been taken out of the closed group, so it has no children, but the
  // binding that can open it remains.
  expect([first?.children, first?.deferred?.expanded]).toEqual([[], false])

  await view.refresh()
  // toBe asks for the very same window object, although the refresh read everything anew.
  expect(buildMobileSessionRenderWindow(input(view, [], { previous: closed }))).toBe(closed)

  first?.deferred?.toggle()
  // Opening reads the details asynchronously, so the rows are there only after the clock has moved
  // on.
  await settle(60)
  const open = buildMobileSessionRenderWindow(input(view, [], { previous: closed }))
  // Only the opened group at index 1 is a new object; the five others are reused.
  expect(open.items.map((item, at) => item === closed.items[at])).toEqual([true, false, true, true, true, true])
  // The second group is empty because a turn contributes more than one piece of work to the outer
  // group, or none of its rows were read; only the first was toggled.
  expect(innerWork(open.items[1]).map(({ children }) => kinds(children))).toEqual([['tool_group'], []])
})

test('a message from another device shows at once; once it has been read, that draws nothing again', async () => {
  const host = new FakeHistoryHost(20)
  host.turn('First')
  const view = await openHistory(host)
  const { store, push } = createTestStore()
  const handoff = new HistoryViewHandoff(isStreamingRow)
  const show = (previous?: SessionRenderWindow) => {
    const messages = store.getMessages('s')
    // The handoff compares the snapshot with the store first; its two sets tell the renderer which
    // rows the history still lacks.
    const { pending, tail } = handoff.reconcile(view.getSnapshot(), messages)
    const { history, raw } = input(view, messages)
    const next = { ...history, pendingHandoff: pending, staleTail: tail }
    return buildMobileSessionRenderWindow({ history: next, raw, previous })
  }
  const message = host.add('user', 'And the roses?')
  push('local-db:messages:created', { message })
  const shown = show()
  expect(shown.items.at(-1)).toMatchObject({ type: 'message', message: { body: 'And the roses?' } })
  // The same message is pushed twice and then read as part of the history. It must neither appear
  // twice nor change the window.
  push('local-db:messages:created', { message })
  await view.refresh()
  expect(show(shown)).toBe(shown)
})

test('a card of the phone keeps its place before the work that followed it, open or closed', async () => {
  const host = new FakeHistoryHost(20)
  host.turn('First')
  const view = await openHistory(host)
  const card = {
    ...host.rows[0],
    id: 'mobile-system-cost',
    clientId: 'mobile-system-cost',
    role: 'system',
  } as MessageRow
  // The card goes in at index 1, between the question and the work that followed it.
  const messages = host.rows.toSpliced(1, 0, card as never)
  const build = () => buildMobileSessionRenderWindow(input(view, messages)).items
  const closed = build()
  const [work] = closed.flatMap(innerWork)
  // The toggle changes the view itself, so the second build below sees the work open while the
  // input stays the same.
  work?.deferred?.toggle()
  await settle(60)
  // Both builds must give the same order: closed work has no rows of its own in the list, yet
  // still marks the place before which the card stands.
  expect([kinds(closed), kinds(build())]).toEqual(Array(2).fill(['message', 'message', 'work_group', 'message']))
})

test('a turn that the computer will take up again is told of, also below folded history', async () => {
  const host = new FakeHistoryHost(20)
  host.turn('First')
  // No messages are passed, so the notice at the end comes from autoResumePending and not from a
  // held row.
  const { history, raw } = input(await openHistory(host), [])
  const { items } = buildMobileSessionRenderWindow({ raw, history: { ...history, autoResumePending: { attempt: 1 } } })
  expect(items.at(-1)).toMatchObject({ message: { systemCardType: 'auto-resume', systemCardData: { live: true } } })
})

test('without folded history the rows themselves are drawn, less the error that is shown below them', () => {
  const host = new FakeHistoryHost()
  host.add('user', 'Go')
  host.add('error', { message: 'No more credit' })
  const view = new HistoryViewController({
    // A page of null means that the host offers no folded history, which makes the window fall
    // back to the raw rows.
    page: async () => null,
    details: async () => ({}) as never,
    expanded: async () => undefined,
  })
  const shown = (more: Partial<SessionRenderInput> = {}) =>
    buildMobileSessionRenderWindow(input(view, host.rows, more)).items.length
  // Two rows are drawn, one when the error's own client id is named, and two again when the id
  // matches no row.
  expect([shown(), shown({ errorTailClientId: 'error-1' }), shown({ errorTailClientId: 'other' })]).toEqual([2, 1, 2])
})

test('a search finds what a subagent did under the subagent', () => {
  const text = (key: string, body: string) =>
    ({ type: 'message', key, message: { key, kind: 'assistant', role: 'assistant', label: '', body } }) as never
  const items: MessageRenderItem[] = [
    text('a', 'Watering the basil'),
    {
      ...{ type: 'subagent_group', key: 'sub', summary: 'All basil is fine', status: 'completed' },
      header: { description: 'Look at the herbs', subagentType: 'gardener' },
      childItems: [text('b', 'Basil needs sun'), text('c', 'basil')],
    },
  ]
  // Case and outer spaces do not matter. Both children of the subagent match, but only the first,
  // 'b', is reported, under the key of the group.
  expect(findMobileMessageSearchHits(items, ' basil ').map(({ itemKey, sourceKey }) => [itemKey, sourceKey])).toEqual([
    ['a', 'a'],
    ['sub', 'b'],
  ])
  // Neither the children nor the summary hold the word, so the description gives the hit, labelled
  // with the subagent's type.
  expect(findMobileMessageSearchHits(items, 'herbs')).toMatchObject([{ itemKey: 'sub', label: 'gardener' }])
  expect(findMobileMessageSearchHits(items, '  ')).toEqual([])
})
