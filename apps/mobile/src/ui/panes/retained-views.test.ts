/*
 * Checks how views are published, released, pruned and measured. The helpers fill partial entries
 * up to whole ones and fold them, in the order given, into a map that starts empty.
 */
import { expect, test } from 'vitest'
import {
  type MessageHistoryEntry,
  pruneViews,
  publishView,
  type RetainedViews,
  releaseViews,
  visiblePart,
} from './retained-views'

const entry = (change: Partial<MessageHistoryEntry>): MessageHistoryEntry => ({
  key: 'a',
  owner: 'first',
  frame: { left: 0, top: 50, width: 400, height: 600 },
  focused: true,
  ready: true,
  topInset: 0,
  bottomInset: 0,
  interactive: true,
  children: 'text',
  ...change,
})
/**
 * The order of arguments is the order of publication: the first entry meets an empty map, each
 * later one the result of those before it.
 */
const publish = (...entries: Partial<MessageHistoryEntry>[]) =>
  entries.map(entry).reduce<RetainedViews>(publishView, new Map())
const focusedKeys = (views: RetainedViews) => [...views.values()].filter((view) => view.focused).map((view) => view.key)

test('keeps a conversation from when it is ready, with what it showed while it loads again', () => {
  expect(publish({ ready: false }).size).toBe(0)
  // The second offer is not ready, so the held children stay and only the state around them
  // changes.
  const views = publish({}, { ready: false, children: 'nothing yet' })
  expect(views.get('a')).toMatchObject({ children: 'text', focused: true, ready: false, interactive: false })
})

test('one conversation is in front, and a covered screen does not take it away', () => {
  expect(focusedKeys(publish({}, { key: 'b' }))).toEqual(['b'])
  expect(publish({}, { owner: 'second', focused: false }).get('a')).toMatchObject({ owner: 'first', focused: true })
  expect(publish({}, { owner: 'second' }).get('a')?.owner).toBe('second')
  const released = releaseViews(publish({}, { key: 'b', owner: 'second' }), 'second')
  // Publishing b had already taken the focus from a, so releasing b's owner leaves none in front,
  // yet both stay held.
  expect([focusedKeys(released), released.size]).toEqual([[], 2])
  expect([...pruneViews(released, new Set(['b'])).keys()]).toEqual(['b'])
})

test('shows what header and composer leave', () => {
  expect(visiblePart(entry({ topInset: 100, bottomInset: 60 }))).toMatchObject({ top: 150, height: 440 })
  expect(visiblePart(entry({ topInset: 900, bottomInset: 60 }))).toMatchObject({ height: 0 })
  // The top band takes 500 of 600, so the bottom band is cut from 300 to the remaining 100 and the
  // height ends at 0, not below.
  expect(visiblePart(entry({ topInset: 500, bottomInset: 300 }))).toMatchObject({ height: 0 })
})
