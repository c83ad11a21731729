/*
 * Checks that notices are told apart by id and are cleared before their undo runs.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { archiveUndo, clearArchiveUndo, showTaskArchiveUndo, undoArchive } from './archive-undo-notice'

// The store belongs to the module, so a notice left by one test would still be there in the next.
beforeEach(() => archiveUndo.notice.set(null))

test('an older notice can still be undone but never takes the newer one away', () => {
  const undoFirst = vi.fn()
  showTaskArchiveUndo('first', undoFirst)
  const first = archiveUndo.notice.get()
  showTaskArchiveUndo('second', vi.fn())
  if (first) {
    // The first id no longer matches the current notice, so this changes nothing.
    clearArchiveUndo(first.id)
    undoArchive(first)
  }
  expect(undoFirst).toHaveBeenCalledOnce()
  expect(archiveUndo.notice.get()?.title).toBe('second')
})

test('the notice is gone before its undo runs', () => {
  let shownDuringUndo: unknown = 'not run'
  showTaskArchiveUndo('task', () => {
    shownDuringUndo = archiveUndo.notice.get()
  })
  const shown = archiveUndo.notice.get()
  if (shown) undoArchive(shown)
  expect(shownDuringUndo).toBeNull()
})
