/*
 * Pins the fold geometry and the order of skins to worked numbers. A made-up window with a
 * horizontal division feeds the split into halves, while the case and deck functions get plain
 * sizes.
 */
import { expect, test } from 'vitest'
import type { AdaptiveWindow } from '@/ui/window/window-geometry'
import { foldDesktopLayout, retroDeckLayout, retroDesktopViewport } from './fold-layout'
import { neighbourSkin } from './skins'

/**
 * Insets of 30 and 20 and a division 20 high leave the upper half from 30 to y and the lower one
 * from y + 20 to 880.
 */
const folded = (y: number, size = { width: 400, height: 900 }): AdaptiveWindow => ({
  ...size,
  insets: { top: 30, bottom: 20, left: 0, right: 0 },
  ...{ regularWidth: false, regularHeight: true, barEdge: 'none', reservedRegionsSupported: true },
  regions: [{ kind: 'division', x: 0, y, width: size.width, height: 20 }],
})

test('the picture takes the upper half, the hands the lower one', () => {
  // The halves are 440 - 30 = 410 and 880 - 460 = 420 high.
  expect(foldDesktopLayout(folded(440))).toEqual({
    media: { x: 0, y: 30, width: 400, height: 410 },
    controls: { x: 0, y: 460, width: 400, height: 420 },
  })
  // The phone's keyboard reaches over the fold.
  expect(foldDesktopLayout(folded(440), 700)).toMatchObject({ media: { height: 170 }, controls: { height: 0 } })
  // A half needs 160 on its shorter side: 189 - 30 is 159, one too few.
  expect(foldDesktopLayout(folded(189))).toBeNull()
  expect(foldDesktopLayout(folded(190))).not.toBeNull()
  // A window wider than it is high is refused before its halves are measured.
  expect(foldDesktopLayout(folded(340, { width: 800, height: 700 }))).toBeNull()
})

test('the screen fits into its case, and the keys into theirs', () => {
  const region = { x: 0, y: 0, width: 1000, height: 800 }
  expect(retroDesktopViewport(region)).toEqual({ x: 65, y: 64, width: 870, height: 608 })
  // At full width 870 the height is 870 / (16 / 9) = 489.375, and half of the 118.625 left over
  // moves y from 64 to 123.3125.
  expect(retroDesktopViewport(region, 'classic', region, 16 / 9)).toEqual({
    ...{ x: 65, y: 123.3125, width: 870, height: 489.375 },
  })
  const { well, control } = retroDeckLayout(
    { width: 768, height: 600 },
    'classic',
    { top: 0, bottom: 0, left: 0, right: 0 },
    0,
  )
  // The margins are 29 and 24.5. A thirteenth of the remaining width gives no round key size,
  // hence the rounding below.
  expect(well).toMatchObject({ x: 29, y: 44, width: 714.5 })
  expect([well.height, control.y, control.height].map((side) => side.toFixed(2))).toEqual([
    '279.12',
    '323.12',
    '276.88',
  ])
})

test('the looks go round', () => {
  expect(neighbourSkin('keyboard', 1)).toBe('classic')
  expect(neighbourSkin('classic', -1)).toBe('keyboard')
})
