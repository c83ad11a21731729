/*
 * Checks the selection store and the limits of a tap. All tests work on the one store that the
 * module exports, so it is emptied before each of them.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import {
  shareSelectionStore as selection,
  shareSelectionTapMoved,
  shouldCommitShareSelectionTap,
} from './share-selection'

beforeEach(() => selection.exit())

test('a selection belongs to one conversation', () => {
  selection.enter('s1', 'b')
  selection.enter('s1', 'a')
  selection.enter('', 'c')
  expect(selection.getSelectedIds()).toEqual(['b', 'a'])
  expect(selection.getSelectedIdsInOrder(['x', 'a', 'b'])).toEqual(['a', 'b'])
  // Another conversation drops the ticks of the first, and being named without a message it starts
  // with none.
  selection.enter('s2')
  expect([selection.count(), selection.isActive('s1'), selection.isActive('s2')]).toEqual([0, false, true])
  // Ends the selection of s2, so the exit further down finds nothing to end and must tell nobody.
  selection.exitIfNotSession('s1')
  const tell = vi.fn()
  const end = selection.subscribe(tell)
  selection.exit()
  end()
  expect(tell).not.toHaveBeenCalled()
})

test('what was ticked comes back after a failure, but never over a newer selection', () => {
  selection.enter('s1', 'b')
  selection.toggle('a')
  const restore = selection.exitForShare()
  expect(selection.getActiveSessionId()).toBeNull()
  expect([restore(), selection.getActiveSessionId(), selection.getSelectedIds()]).toEqual([true, 's1', ['b', 'a']])
  expect(restore()).toBe(false)

  const late = selection.exitForShare()
  // Entering raises the revision, by which the late restore sees that it is outdated.
  selection.enter('s1', 'c')
  expect([late(), selection.getSelectedIds()]).toEqual([false, ['c']])
})

// Both limits still count as a tap: exactly 8 points and exactly 450 ms.
test.each([
  [8, 450, true],
  [8.01, 450, false],
  [0, 451, false],
  [0, -1, false],
])('a touch that moves %d points in %d ms ticks: %s', (pageX, durationMs, ticks) => {
  const moved = shareSelectionTapMoved({ pageX: 0, pageY: 0 }, { pageX, pageY: 0 })
  expect(shouldCommitShareSelectionTap({ durationMs, moved })).toBe(ticks)
})
