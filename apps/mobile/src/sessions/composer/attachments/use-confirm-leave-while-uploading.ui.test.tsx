/*
 * Renders the hook with uploads held and plays the navigator through a mocked `usePreventRemove`,
 * keeping each question's resolver in `answers` so that the test decides when the user replies.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { showConfirm } from '@/ui/sheets/confirm'
import { useConfirmLeaveWhileUploading } from './use-confirm-leave-while-uploading'

/**
 * Hoisted because `vi.mock` factories run before the module's ordinary constants exist.
 */
const screen = vi.hoisted(() => ({ isHeld: false, leave: (_: { repeat: () => void }) => undefined as unknown }))
vi.mock('expo-router/react-navigation', () => ({
  usePreventRemove(isHeld: boolean, leave: typeof screen.leave) {
    Object.assign(screen, { isHeld, leave })
  },
}))
vi.mock('@/ui/sheets/confirm', () => ({ showConfirm: vi.fn() }))

test('the screen is left only once the user gives the uploads up, and is asked one question at a time', async () => {
  const answers: ((leave: boolean) => void)[] = []
  vi.mocked(showConfirm).mockImplementation(() => new Promise((resolve) => answers.push(resolve)))
  const { result } = renderHook(() => useConfirmLeaveWhileUploading(true))
  const repeat = vi.fn()
  expect(await result.current()).toBe(false)

  // A second attempt and a direct call arrive while one question is open, so `answers` stays at
  // one and a single no settles them.
  screen.leave({ repeat })
  screen.leave({ repeat })
  const waiting = result.current()
  await act(async () => answers[0]?.(false))
  expect([answers.length, await waiting, repeat.mock.calls.length]).toEqual([1, false, 0])

  screen.leave({ repeat })
  await act(async () => answers[1]?.(true))
  expect([await result.current(), repeat.mock.calls.length, screen.isHeld]).toEqual([true, 1, false])
})
