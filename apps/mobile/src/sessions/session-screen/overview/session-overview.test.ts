/*
 * Checks the wording and order of the session summary for tasks with something in the way, and how
 * the phone then splits the actions between buttons and menu. The helper passes null as texts, so
 * the expected strings are the fallbacks.
 */
import { expect, test } from 'vitest'
import type { RemoteSession } from '../../store/remote-session'
import { projectMobileSessionActions, type SessionOverviewInput, summarizeSessionOverview } from './session-overview'

const overview = (session: object, more: Partial<SessionOverviewInput> = {}) =>
  summarizeSessionOverview(
    {
      session: { id: 's', status: 'active', workingDir: '/work/garden/', ...session } as unknown as RemoteSession,
      ...{ pendingCount: 0, queuePaused: false, queueCount: 0, queueOpen: false, searchOpen: false, messageCount: 3 },
      ...more,
    },
    null,
  )

test('what waits for the user comes before everything else', () => {
  const { stateChips, actionCopy, attentionLabel } = overview({ status: 'archived' }, { pendingCount: 2 })
  expect(stateChips.map(({ label }) => label)).toEqual(['待处理 2', '已归档'])
  expect([actionCopy, attentionLabel]).toEqual(['先处理待处理请求，处理后输入区会恢复。', '待处理 2'])
})

test('what cannot be done says why and moves into the menu', () => {
  // A given queueAvailable of false wins over the three queued messages, so the queue is refused.
  // Nothing is pending, paused or empty, so the reason falls through to the last one.
  const { title, filesEnabled, actions } = overview({ workingDir: '' }, { queueAvailable: false, queueCount: 3 })
  expect([title, filesEnabled]).toEqual(['Dialogue', false])
  expect(actions.find(({ id }) => id === 'queue')?.disabledReason).toBe('当前状态暂不能打开队列面板。')
  const { primaryActions, hiddenActions } = projectMobileSessionActions(actions)
  expect(primaryActions.map(({ id }) => id)).toEqual(['settings', 'search'])
  expect(hiddenActions.map(({ id }) => id)).toEqual(['usage', 'files', 'queue'])
})
