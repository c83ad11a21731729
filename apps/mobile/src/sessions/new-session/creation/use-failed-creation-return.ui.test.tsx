/*
 * Checks that the hook stays put while a message is still being sent, and leads back to the text
 * exactly once after that.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { useFailedCreationReturnToEdit } from './use-failed-creation-return'

/**
 * `vi.mock` calls are moved to the top of the module, so what their factories use must be hoisted
 * too.
 */
const replace = vi.hoisted(() => vi.fn())
const task = vi.hoisted(() => ({ status: 'create-failed', deviceId: 'desk', deviceName: 'Desk' }))
vi.mock('expo-router', () => ({ useIsFocused: () => true, useRouter: () => ({ replace }) }))
vi.mock('./use-creation-task', () => ({ useNewSessionCreationTask: () => task }))

test('what is being sent to a task that could not be made reaches the outbox before its text is opened again', () => {
  const { rerender } = renderHook(({ isSending }) => useFailedCreationReturnToEdit('s', isSending), {
    initialProps: { isSending: true },
  })
  expect(replace).not.toHaveBeenCalled()
  rerender({ isSending: false })
  expect(replace).toHaveBeenCalledTimes(1)
})
