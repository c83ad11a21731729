/*
 * Checks the width arithmetic of the panes: when a window gets a fixed column, how wide column and
 * drawer become, and how preferred or dragged widths are held within bounds.
 */
import { expect, test } from 'vitest'
import type { AdaptiveWindow, WindowRect } from '../window/window-geometry'
import {
  buildWideSessionNavLayout,
  dragPaneWidth,
  sessionPaneLayout,
  taskListResizeBounds,
  taskListWidth,
} from './pane-layout'

/**
 * A window without insets; `fold` adds one dividing region, whose omitted sides are 0.
 */
const windowOf = (width: number, height: number, fold?: Partial<WindowRect>): AdaptiveWindow => ({
  width,
  height,
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
  regularWidth: width >= 600,
  regularHeight: height >= 600,
  barEdge: 'none',
  regions: fold ? [{ kind: 'division', x: 0, y: 0, width: 0, height: 0, ...fold }] : [],
  reservedRegionsSupported: false,
})

// The detail pane keeps 400, so a window of 760 leaves the list at most 360, which also cuts its
// default of 400. In the book, the page of 250 and the hinge of 20 put the detail at 270; a page
// of 230 is under the minimum of 240.
test.each([
  ['a tablet', windowOf(1000, 700), { sidebarWidth: 400, detailX: 400, bounds: { min: 300, max: 420 } }],
  [
    'the smallest window with two panes',
    windowOf(760, 480),
    { sidebarWidth: 360, detailX: 360, bounds: { min: 300, max: 360 } },
  ],
  ['a point less', windowOf(759, 480), null],
  ['a book', windowOf(600, 700, { x: 250, width: 20, height: 700 }), { sidebarWidth: 250, detailX: 270, bounds: null }],
  ['a book with a narrow page', windowOf(650, 700, { x: 230, width: 20, height: 700 }), null],
  ['a laptop fold, however wide', windowOf(1200, 900, { y: 440, width: 1200, height: 20 }), null],
])('lays out %s', (_name, window, expected) => {
  const layout = sessionPaneLayout(window, null)
  expect(layout.persistent).toBe(expected !== null)
  expect(layout.sidebarWidth).toBe(expected?.sidebarWidth ?? 0)
  expect(layout.detail.x).toBe(expected?.detailX ?? 0)
  expect(layout.resizeBounds).toEqual(expected?.bounds ?? null)
  expect(layout.detail.x + layout.detail.width).toBe(window.width)
})

test('keeps widths inside what the window allows', () => {
  const bounds = { min: 300, max: 420 }
  // `NaN` and the string fall back to the default of 400; the others are clamped, then rounded.
  expect([Number.NaN, '350', 299.6, 333.4, 900].map((width) => taskListWidth(width, bounds))).toEqual([
    400, 400, 300, 333, 420,
  ])
  // With less than 300 available the minimum drops to the maximum, so the bounds never cross.
  expect([-10, 250, 380].map(taskListResizeBounds)).toEqual([
    { min: 0, max: 0 },
    { min: 250, max: 250 },
    { min: 300, max: 380 },
  ])
  expect(dragPaneWidth(400, 60, bounds)).toEqual({ width: 420, overshoot: 40 })
  expect(dragPaneWidth(400, 0, bounds)).toEqual({ width: 400, overshoot: 0 })
})

// At least 96 stays free beside the drawer: 600 leaves 504, capped at 420. A reserve of 250 leaves
// 350, which also limits the default width.
test.each([
  [599, 0, null, 0],
  [600, 0, { min: 300, max: 420 }, 400],
  [450 + 150, 250, { min: 300, max: 350 }, 350],
])(
  'a window %i wide with %i reserved has the drawer that fits',
  (windowWidth, trailingReserve, resizeBounds, drawerWidth) => {
    const layout = buildWideSessionNavLayout({ windowWidth, preferredWidth: null, trailingReserve })
    expect(layout).toEqual({ enabled: resizeBounds !== null, resizeBounds, drawerWidth })
  },
)
