/*
 * Checks the controller's queue and timer without any rendering. Fake timers move the window's end
 * by hand, and each test plays the part of the list by committing levels itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  commitRegisteredLevel,
  createDisclosureController,
  DISCLOSURE_WINDOW_TAIL_MS,
  detachDisclosureScope,
  runDisclosure,
} from './disclosure-controller'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Records the levels asked for but never commits one, so changes wait until a test does so.
 */
function attached() {
  const levels: number[] = []
  const controller = createDisclosureController()
  controller.setLevel = (level) => levels.push(level)
  return { controller, levels }
}

test('changes wait for the level they ask for and keep their order', () => {
  const { controller, levels } = attached()
  const ran: string[] = []
  runDisclosure(controller, () => ran.push('a'), 2, true)
  runDisclosure(controller, () => ran.push('b'), 1, true)
  // Only 2 is recorded: the second change asks for 1, which is not above the level already
  // requested.
  expect([ran, levels]).toEqual([[], [2]])
  commitRegisteredLevel(controller, 2)
  // Level 2 covers 1 and the queue is empty, so this change runs straight away.
  runDisclosure(controller, () => ran.push('c'), 1, true)
  expect(ran).toEqual(['a', 'b', 'c'])
})

test('the window closes by itself, without running what still waits', () => {
  const { controller, levels } = attached()
  const change = vi.fn()
  runDisclosure(controller, change, 1, true)
  vi.advanceTimersByTime(DISCLOSURE_WINDOW_TAIL_MS)
  expect(levels).toEqual([1, 0])
  expect(change).not.toHaveBeenCalled()
  // Committing 0 still empties the queue, but starts no new timer, as the count below confirms.
  commitRegisteredLevel(controller, 0)
  expect(change).toHaveBeenCalledOnce()
  expect(vi.getTimerCount()).toBe(0)
})

test('nothing waits for ever: a list that goes away runs its changes, and later ones run at once', () => {
  const { controller } = attached()
  const change = vi.fn()
  runDisclosure(controller, change, 1, true)
  detachDisclosureScope(controller)
  // With no list attached no window opens, so the change cannot be queued.
  runDisclosure(controller, change, 1, true)
  expect(change).toHaveBeenCalledTimes(2)
  expect(vi.getTimerCount()).toBe(0)
})
