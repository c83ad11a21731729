/*
 * Drives the two hooks that open the composer, one by drag and one by tap, on a fake clock. Time
 * moves only through one helper, so the tests can stand one millisecond before and exactly at a
 * time limit. Reduced motion comes from a shared object behind a mock, which a test can change
 * between renders.
 */
import { act, renderHook } from '@testing-library/react'
import { Activity, type ReactNode } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useComposerDragOpen } from './use-composer-drag-open'
import { useComposerPillOpen } from './use-composer-pill-open'

/**
 * Hoisted because vi.mock is moved above the imports and its factory needs this object. It is not
 * reset between tests.
 */
const motion = vi.hoisted(() => ({ reduced: false as boolean | null }))
vi.mock('@/ui/motion/reduce-motion', () => ({ useReduceMotionEnabled: () => motion.reduced }))

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})
/**
 * Inside act, so that state set by a timer is rendered before the next check.
 */
const after = (ms: number) => act(() => vi.advanceTimersByTime(ms))

test('a composer pulled open stays so until it holds itself open, or for a moment', () => {
  const commit = vi.fn()
  const { result, rerender } = renderHook(({ settled }) => useComposerDragOpen(settled, commit), {
    initialProps: { settled: false },
  })
  const pullOpen = () =>
    act(() => {
      result.current.handleComposerDragOpenChange(true)
      result.current.handleComposerDragOpenCommit()
    })
  pullOpen()
  // The drag holds the composer open for 800 ms: still open at 799, closed one later.
  after(799)
  expect(result.current.composerDragOpen).toBe(true)
  after(1)
  expect(result.current.composerDragOpen).toBe(false)
  pullOpen()
  rerender({ settled: true })
  expect(result.current.composerDragOpen).toBe(false)
  // Once for each pull; neither the timeout nor settling commits again.
  expect(commit).toHaveBeenCalledTimes(2)
})

// A hidden Activity keeps state but cleans up effects, so an opening flag could outlive the timer
// that was to clear it.
test('a screen that is hidden while its composer opens comes back with one that can be opened', () => {
  let mode: 'visible' | 'hidden' = 'visible'
  const wrapper = ({ children }: { children: ReactNode }) => <Activity mode={mode}>{children}</Activity>
  const { result, rerender } = renderHook(
    () => ({ pill: useComposerPillOpen(true, () => {}), drag: useComposerDragOpen(false, () => {}) }),
    { wrapper },
  )
  const open = () =>
    act(() => {
      result.current.pill.onCollapsedPress?.()
      result.current.drag.handleComposerDragOpenChange(true)
    })
  const isOpen = () => [result.current.pill.opening, result.current.drag.composerDragOpen]
  open()
  // The loop assigns the outer variable, which the wrapper reads on each rerender: first hidden,
  // then visible.
  for (mode of ['hidden', 'visible'] as const) rerender()
  expect(isOpen()).toEqual([false, false])
  open()
  expect(isOpen()).toEqual([true, true])
})

test('a tap on the closed composer opens it once, however often it is tapped meanwhile', () => {
  const open = vi.fn()
  const { result, rerender } = renderHook(() => useComposerPillOpen(true, open))
  const tap = () => act(() => result.current.onCollapsedPress?.())
  tap()
  after(719)
  tap()
  // The second tap came at 719 ms, within the first opening, and changed neither the call count
  // nor the token.
  expect([open.mock.calls.length, result.current.opening, result.current.expandToken]).toEqual([1, true, '1'])
  after(1)
  tap()
  expect([result.current.opening, result.current.expandToken]).toEqual([true, '2'])
  // Null, unlike false, leaves the closed composer without a press handler.
  motion.reduced = null
  rerender()
  expect(result.current.onCollapsedPress).toBeUndefined()
})
