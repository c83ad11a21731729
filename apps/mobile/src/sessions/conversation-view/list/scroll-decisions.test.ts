/*
 * Checks the pure scroll rules with plain numbers: when a list counts as at its end, when a drag
 * releases it and when older history loads by itself.
 */
import { expect, test } from 'vitest'
import {
  isNearMobileMessageListBottom,
  resolveMobileNearBottomOnScroll,
  shouldAutoLoadEarlier,
  shouldUnpinMobileFollowOnDrag,
} from './scroll-decisions'

/**
 * With these defaults the end lies at offset 1500.
 */
const at = (offsetY: number, contentHeight = 2000) => ({ offsetY, contentHeight, viewportHeight: 500 })

test('only a hand leaves the end, and only a hand finds it again', () => {
  const near = (wasNearBottom: boolean, offsetY: number, scrollDelta: number, programmaticScrollInFlight = false) =>
    resolveMobileNearBottomOnScroll({
      wasNearBottom,
      metrics: at(offsetY),
      programmaticScrollInFlight,
      scrollDelta,
      bottomOverlayHeight: 0,
    })
  // All three are far from the end, so the step alone decides: up to one point upwards is noise,
  // two are a hand.
  expect([near(true, 500, 0), near(true, 500, -1), near(true, 500, -2)]).toEqual([true, true, false])
  // Coming back takes a downward step of more than 1 and at most 32 points left; 1480 leaves 20,
  // 1200 leaves 300.
  expect([near(false, 1480, 20), near(false, 1480, 0), near(false, 1200, 20)]).toEqual([true, false, false])
  // A scroll made by the program keeps the earlier answer, whatever the offset.
  expect([near(true, 0, -900, true), near(false, 1500, 900, true)]).toEqual([true, false])
  expect(isNearMobileMessageListBottom(at(1300), 110)).toBe(true)
  // An unusable overlay height falls back to the allowance of 24, too little for 200 points.
  expect(isNearMobileMessageListBottom(at(1300), Number.NaN)).toBe(false)
})

test('a drag up takes the list from its end', () => {
  const unpins = (offsetY: number, dragStartOffsetY: number | null = 1500) =>
    shouldUnpinMobileFollowOnDrag({ dragging: true, dragStartOffsetY, metrics: at(offsetY) })
  // The slop is 4: 1490 lies below 1496, 1498 does not.
  expect([unpins(1490), unpins(1498), unpins(1490, null)]).toEqual([true, false, false])
})

test('history loads once for each stretch, for those who look for it or see too little', () => {
  const list = {
    userScrolledForOlder: true,
    initialAutoFillAllowed: false,
    atStart: false,
    atEnd: false,
    nearStart: true,
    actionVisible: true,
    actionDisabled: false,
    progressKey: 'm40',
    lastAttemptedProgressKey: 'm60',
  }
  const shortList = { ...list, userScrolledForOlder: false, initialAutoFillAllowed: true, atStart: true, atEnd: true }
  expect([list, shortList].map(shouldAutoLoadEarlier)).toEqual([true, true])
  // Each entry spoils one condition of a list that would otherwise load.
  const refused = [
    { ...list, lastAttemptedProgressKey: 'm40' },
    { ...list, progressKey: null },
    { ...list, nearStart: false },
    { ...list, actionDisabled: true },
    { ...list, atEnd: true },
    { ...shortList, atStart: false },
  ]
  expect(refused.map(shouldAutoLoadEarlier)).toEqual(refused.map(() => false))
})
