/*
 * Checks the order in which a task's computer is found: the canonical id, then the linked one,
 * then the lookup by session id.
 */
import { expect, test } from 'vitest'
import { taskListSessionTarget } from './task-list-session-target'

test('a task opens on its computer as it is known now, and not at all without one', () => {
  const session = { id: 's', canonicalDeviceId: 'new', deviceLinkDeviceId: 'old', deviceLinkDeviceName: 'Desk' }
  expect(taskListSessionTarget({ session, searchFocusClientId: 'm' }, () => null)).toEqual({
    sessionId: 's',
    deviceId: 'new',
    deviceName: 'Desk',
    focusClientId: 'm',
  })
  expect(taskListSessionTarget({ session: { id: 's' } }, (id) => `of ${id}`)?.deviceId).toBe('of s')
  // With no id from any source there is no target at all, rather than one without a computer.
  expect(taskListSessionTarget({ session: { id: 's' } }, () => null)).toBeNull()
})
