/*
 * Checks which snapshots parseTaskBadgeSnapshot turns down and which ones
 * createServerTaskBadgeSync lets through to apply. The helper builds a valid snapshot with one
 * unread task, so its badgeCount is waitingCount plus one; `more` overrides single fields to break
 * it.
 */
import { expect, test } from 'vitest'
import { parseTaskBadgeSnapshot, type TaskBadgeSnapshot } from './task-badge-snapshot'
import { createServerTaskBadgeSync } from './task-badge-sync'

const snapshot = (version: string, waitingCount: number, more: object = {}): TaskBadgeSnapshot => ({
  ...{ schemaVersion: 1, accountId: 'ada', complete: true, version, unreadCount: 1, runningCount: 0 },
  ...{ waitingCount, badgeCount: waitingCount + 1 },
  ...more,
})

test.each([
  ['another account', { accountId: 'grace' }],
  ['a leading zero', { version: '01' }],
  ['a sum that is none', { badgeCount: 5 }],
  ['half a task', { runningCount: 0.5 }],
  ['a later form', { schemaVersion: 2 }],
])('a count with %s is none', (_what, change) => {
  expect(parseTaskBadgeSnapshot(snapshot('1', 1, change), 'ada')).toBeNull()
})

test('a late count of the past never comes back, however long the numbers have grown', async () => {
  const shown: number[] = []
  const apply = async ({ badgeCount }: TaskBadgeSnapshot) => void shown.push(badgeCount)
  const fetchSnapshot = async () => snapshot('10', 3)
  const sync = createServerTaskBadgeSync({ fetchSnapshot, isCurrent: () => true, accountId: 'ada', apply })
  await sync.accept(snapshot('9', 1))
  await Promise.all([sync.refresh(), sync.refresh()])
  // As text "9" sorts after "10", but it is shorter and therefore older, so its count of 8 is
  // dropped.
  await sync.accept(snapshot('9', 7))
  await sync.accept(snapshot('11', 0))
  sync.dispose()
  await sync.accept(snapshot('12', 9))
  // These are 1 + 1, 3 + 1 and 0 + 1. Two refreshes at once show a single 4, and the 10 sent after
  // dispose is missing.
  expect(shown).toEqual([2, 4, 1])
})

test('a badge that could not be written is written the next time', async () => {
  let fails = true
  const shown: number[] = []
  const apply = async ({ badgeCount }: TaskBadgeSnapshot) => {
    if (fails) throw new Error('no launcher')
    shown.push(badgeCount)
  }
  const sync = createServerTaskBadgeSync({
    fetchSnapshot: async () => null,
    isCurrent: () => true,
    accountId: 'ada',
    apply,
  })
  await expect(sync.accept(snapshot('1', 1))).rejects.toThrow('no launcher')
  fails = false
  // The same version is not older than the one kept, so it passes and is applied now.
  await sync.accept(snapshot('1', 1))
  expect(shown).toEqual([2])
})
