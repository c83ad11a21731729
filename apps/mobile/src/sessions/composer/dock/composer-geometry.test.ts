/*
 * Checks with worked numbers when a remembered place is used and when the fallback is, then the
 * two memories behind it. Those live in their module, so they carry over from one test to the
 * next.
 */
import { afterEach, expect, it, test, vi } from 'vitest'
import { composerPillHeight, composerRestingBottom, dockedKeyboardHeight } from './composer-geometry'
import {
  readComposerEntry,
  rememberComposerEntry,
  rememberComposerGeometry,
  rememberedComposerGeometry,
} from './remembered-composer'

const place = { x: 16, y: 700, width: 380, height: 60, windowWidth: 412, windowHeight: 800 }
afterEach(() => {
  vi.useRealTimers()
})

it.each([
  ['as it stood', {}, 40, 60],
  ['in a window a fraction wider', { windowWidth: 412.6 }, 40, 60],
  ['before the phone was turned', { windowWidth: 800, windowHeight: 412 }, 32, 55],
  ['below the window', { y: 750 }, 32, 55],
  ['above the window', { y: -1 }, 32, 55],
  ['without a height', { height: 0 }, 32, 55],
])('the composer rests %s', (_, change, bottom, height) => {
  // The remembered place gives 800 - 700 - 60 = 40. A place that is refused gives the safe area of
  // 24 plus a gap of 8, so 32, and the default height of 55.
  const geometry = { ...place, ...change }
  expect(composerRestingBottom(geometry, 412, 800, 24)).toBe(bottom)
  expect(composerPillHeight(geometry, 412, 800)).toBe(height)
})

it.each([
  ['above the bar of the system', { screenX: 0, screenY: 500, width: 412, height: 276 }, 300],
  ['that floats', { screenX: 50, screenY: 300, width: 300, height: 250 }, 0],
  ['that is gone', null, 0],
])('a keyboard %s', (_, frame, covered) => {
  expect(dockedKeyboardHeight(frame, { width: 412, height: 800 }, 24)).toBe(covered)
})

// Has to run before an entry with this same place is remembered: the store would hold it already,
// and the count would be 0.
test('listeners hear of a new place once, and of no place that is none', () => {
  const heard = vi.fn()
  const leave = rememberedComposerGeometry.subscribe(heard)
  rememberComposerGeometry(place)
  rememberComposerGeometry({ ...place })
  rememberComposerGeometry({ ...place, x: Number.NaN })
  leave()
  expect(heard).toHaveBeenCalledTimes(1)
})

test('a screen finds the composer that it opens from, for a moment, and only the last one', () => {
  vi.useFakeTimers()
  rememberComposerEntry({ ...place, id: 'home' })
  // The fake timers move Date.now too, and the limit is exclusive: 2499 ms still counts, 2500 does
  // not.
  vi.advanceTimersByTime(2_499)
  expect(readComposerEntry('home')?.id).toBe('home')
  vi.advanceTimersByTime(1)
  expect(readComposerEntry('home')).toBeNull()
  rememberComposerEntry({ ...place, id: 'home' })
  rememberComposerEntry({ ...place, id: 'group' })
  expect(readComposerEntry('home')).toBeNull()
  expect(readComposerEntry('')).toBeNull()
})
