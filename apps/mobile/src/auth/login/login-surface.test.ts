/*
 * Checks the sign-in layout as plain geometry, with made-up windows in place of a device. One
 * table fixes the mode that a size gets, another the place of the panel in two wide windows, and
 * the last test sets the panel against a side bar, a keyboard and an occlusion.
 */
import { expect, test } from 'vitest'
import type { AdaptiveWindow } from '@/ui/window/window-geometry'
import {
  resolveLoginGroupPlacement,
  resolveLoginSurface,
  resolveLoginSurfaceMode,
  resolveLoginWindowSurface,
} from './login-surface'

/**
 * A window without insets or regions. The changes are spread last, so they win over the flags
 * derived from the size.
 */
const window = (width: number, height: number, changes: Partial<AdaptiveWindow> = {}): AdaptiveWindow => ({
  width,
  height,
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
  regularWidth: width >= 600,
  regularHeight: height >= 600,
  barEdge: 'none',
  regions: [],
  reservedRegionsSupported: false,
  ...changes,
})

test.each([
  [412, 915, 'phone'],
  [500, 500, 'phone'],
  [550, 300, 'phone'],
  [844, 390, 'compact-wide'],
  [820, 1180, 'pad-portrait'],
  [1280, 800, 'pad-landscape'],
])('%s by %s is laid out as %s', (width, height, mode) => {
  expect(resolveLoginSurfaceMode(width, height)).toBe(mode)
})

// At a scale of 0.58 the panel is 394.4 wide and counts as 622 * 0.58 = 360.76 high. For 700 by
// 400 that gives x = 700 - 394.4 - 16 = 289.6 and y = (400 - 360.76) / 2 = 19.62.
test.each([
  [700, 400, { x: 289.6, y: 19.62, width: 394.4 }],
  [1000, 700, { x: 552.8, y: 169.62, width: 394.4 }],
])('in a wide window of %s by %s the panel stands at its place', (width, height, place) => {
  const placement = resolveLoginGroupPlacement(window(width, height), resolveLoginSurface(width, height), 100, 0)
  expect(placement.x).toBeCloseTo(place.x, 2)
  expect(placement.y).toBeCloseTo(place.y, 2)
  expect(placement.width).toBeCloseTo(place.width, 2)
})

test('the panel keeps clear of a system bar, the keyboard and what covers the screen', () => {
  const side = window(900, 1000, { barEdge: 'left', insets: { top: 0, right: 0, bottom: 0, left: 100 } })
  expect(resolveLoginWindowSurface(side)).toMatchObject({ viewportWidth: 900, offsetX: expect.any(Number) })
  const phone = window(412, 915)
  const surface = resolveLoginWindowSurface(phone)
  const free = resolveLoginGroupPlacement(phone, surface, 700, 0)
  const typing = resolveLoginGroupPlacement(phone, surface, 700, 400)
  // The keyboard leaves 915 - 400 = 515 pixels. The free panel has to reach below that, or the
  // next check would hold without any move.
  expect(free.y + free.height).toBeGreaterThan(515)
  expect(typing.y + typing.height).toBeLessThanOrEqual(515)
  const covered = window(412, 915, { regions: [{ kind: 'occlusion', x: 0, y: 0, width: 412, height: 500 }] })
  expect(resolveLoginGroupPlacement(covered, surface, 600, 0).y).toBeGreaterThanOrEqual(500)
})
