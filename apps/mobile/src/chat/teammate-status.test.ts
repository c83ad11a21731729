/*
 * Checks which status wins when several hold: being offline outranks waiting, unless the teammate
 * may be off quietly, and a finished activity shows as `done` only while unread.
 */
import { expect, test } from 'vitest'
import { resolveTeammateStatus } from './teammate-status'

test.each([
  [{ waiting: true, failed: true }, 'awaiting'],
  [{ online: null, working: true, activities: [{ phase: 'error' }] }, 'error'],
  [{ activities: [null, { phase: 'running' }], unread: true }, 'running'],
  [{ online: false, waiting: true }, 'error'],
  [{ online: false, quietOffline: true, waiting: true }, 'idle'],
  [{ unread: true, activities: [{ phase: 'completed' }] }, 'done'],
  [{ unread: true }, 'unread'],
])('%o', (input, status) => {
  expect(resolveTeammateStatus(input)).toBe(status)
})
