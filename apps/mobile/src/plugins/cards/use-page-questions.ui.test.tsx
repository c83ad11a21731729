import { act, renderHook } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'
import { usePageQuestions } from './use-page-questions'

/**
 * Reports `c1` on every call, even after it was answered, so the final null can only come from the
 * hook remembering what is closed. Hoisted because `vi.mock` runs before the imports.
 */
const computer = vi.hoisted(() => ({ invoke: async () => ({ result: { confirms: [{ id: 'c1' }] } }) }))
vi.mock('@/device-link/provider/device-link-context', () => ({ useDeviceLinkOperations: () => computer }))
afterEach(() => void vi.useRealTimers())

test('news that were on their way do not bring back a question that is answered', async () => {
  vi.useFakeTimers()
  const { result } = renderHook(() => usePageQuestions('desk', 'mail', true))
  // One polling interval, so each call lets one poll run.
  const aSecond = () => act(() => vi.advanceTimersByTimeAsync(1_000))
  act(() => result.current.follow('page'))
  await aSecond()
  expect(result.current.question?.id).toBe('c1')
  await act(() => result.current.answer(true))
  await aSecond()
  expect(result.current.question).toBeNull()
})
