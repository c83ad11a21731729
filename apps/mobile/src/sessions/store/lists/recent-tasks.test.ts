/*
 * Checks the short history of opened conversations: its limit, its order, when subscribers hear of
 * a change, and that another account empties it.
 */
import { expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { getRecentTasks, rememberRecentTask, subscribeRecentTasks } from './recent-tasks'

test('remembers the last five conversations of an account, the newest last', () => {
  const open = (sessionId: string, deviceName = 'Desk') =>
    rememberRecentTask({ params: { deviceId: 'd', deviceName, sessionId } })
  const ids = () => getRecentTasks().map(({ params }) => params.sessionId)
  let changes = 0
  const stop = subscribeRecentTasks(() => {
    changes += 1
  })
  for (const id of ['1', '2', '3', '4', '5', '6', '', '2']) open(id)
  // The empty id is ignored, so eight calls make seven changes. '6' pushed '1' out before '2'
  // moved to the end.
  expect(ids()).toEqual(['3', '4', '5', '6', '2'])
  expect(changes).toBe(7)
  open('2')
  expect(changes).toBe(7)
  open('2', 'Attic')
  expect([changes, getRecentTasks().at(-1)?.params.deviceName]).toEqual([8, 'Attic'])
  setMobileAuthOwner('another')
  expect(ids()).toEqual([])
  stop()
})
