/*
 * Checks that one broken session record does not take the other tasks of its computer down with
 * it. For each of 1,000 seeds a full record is damaged, placed between two intact ones, and sent
 * through the store, the home list and its entries. Nothing may throw, and both intact tasks must
 * still be among the sessions of the store.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { chooser, damaged } from '@/lib/testing/damaged'
import { createTestStore } from '@/sessions/store/store-fixtures'
import { buildHomeListEntries } from '../screens/list/home-list-entries'
import { buildHomeList } from './list/home-list'
import { normalizeHomeViewPreferences } from './preferences/home-view-preferences'

/**
 * One hour after the tasks were updated, and fixed, so that the day of the run plays no part.
 */
const NOW = Date.parse('2026-03-01T12:00:00.000Z')
const NOTHING_FOLDED = {
  ...{ pinnedCollapsed: false, sharedCollapsed: false },
  ...{ collapsedProjectKeys: [], expandedAutomationGroups: [], openedLists: [] },
}

/** With every field that the lists read. */
const task = (id: string): SessionRecord => ({
  ...{ id, title: `Task ${id}`, status: 'active', agentKind: 'codex', model: 'm', source: 'scheduler' },
  ...{ createdAt: '2026-03-01T10:00:00.000Z', updatedAt: '2026-03-01T11:00:00.000Z', pinnedAt: null },
  ...{ workingDir: '/work/app', worktreePath: '/work/app/.zephyn/worktrees/a', workspaceKind: 'project' },
  ...{ preview: 'Last words', lastMessageContent: { text: 'x', images: [{ name: 'a.png' }] }, brumeRole: 'lead' },
  ...{ interruptedTurnStartedAt: 1_000, activeTurnStartedAt: 1_000, lastTurnEndedAt: 900, clearedAt: null },
  tags: [{ id: 't', name: 'Later', color: 'red', revision: 1, sortOrder: 1, favoriteOrder: null }],
  companion: { id: 'b', role: 'routine' },
  totalMoney: { amount: 0.2, currency: 'USD' },
})

test('a computer that lists one damaged task still shows all its others', () => {
  const { store } = createTestStore()
  for (let seed = 1; seed <= 1_000; seed += 1) {
    // The damaged task stands in the middle: tasks before it and after it both have to survive.
    const listed = [task('a'), damaged(task('b'), chooser(seed * 7_919)), task('c')] as SessionRecord[]
    const shown = () => {
      store.setDeviceSessions('desk', 'Desk', listed)
      const sessions = store.getHomeSessions()
      // Two passes cover both orders and both layouts: priority is grouped by project, updated is
      // not.
      for (const sortBy of ['priority', 'updated']) {
        const view = normalizeHomeViewPreferences({ sortBy, groupByProject: sortBy === 'priority' })
        const list = buildHomeList({ sessions, devices: [{ deviceId: 'desk', name: 'Desk' }], view, now: NOW })
        buildHomeListEntries({ ...list, folds: NOTHING_FOLDED, isRunning: () => false, now: NOW })
      }
      // The ids come from the store; the lists built above only have to be built without an error.
      return sessions.map(({ id }) => id)
    }
    // The message carries the seed and the damaged record, so that a failure can be repeated and
    // read.
    expect(shown, `seed ${seed}: ${JSON.stringify(listed[1])}`).not.toThrow()
    // The id of the damaged task is not asked for, as it may itself be damaged.
    expect(shown(), `seed ${seed}`).toEqual(expect.arrayContaining(['a', 'c']))
  }
})
