/*
 * Checks the limits of title widths and shifts, and the window layout's compact form and measures,
 * by fixed numbers.
 */
import { expect, test } from 'vitest'
import { buildMainWindowLayout } from '../window/main-window-layout'
import { balancedTitleShift, centeredHomeTitleWidth, navigationTitleMaxWidth } from './title-sizing'

// Centred, the title would end at 180 + 50 = 230, which is 70 before the slot's end. In the last
// row the start holds it: the end cannot come before 100 + 100 = 200.
test.each([
  ['centred', 180, 100, -70],
  ['wider than its half of the slot', 180, 250, 0],
  ['pushed against the start', 120, 100, -100],
])('a title in a slot from 100 to 300 stands %s', (_place, center, contentWidth, shift) => {
  expect(balancedTitleShift({ center, contentWidth, slotStart: 100, slotEnd: 300 })).toBe(shift)
})

// At 390 the buttons and gaps take 196. No side buttons count as one; a second takes 44 on both
// sides, so 236 becomes 148.
test('titles leave their buttons room', () => {
  expect(navigationTitleMaxWidth(390)).toBe(194)
  expect(navigationTitleMaxWidth(100)).toBe(0)
  expect([0, 1, 2].map((buttons) => centeredHomeTitleWidth(412, buttons))).toEqual([236, 236, 148])
  expect([centeredHomeTitleWidth(120, 1), centeredHomeTitleWidth(1280, 1)]).toEqual([44, 360])
})

// At 361 the counts decide; at 400 the same two and two are not compact. NaN is not compact, yet 0
// is.
test.each([
  [360, 0, 0, true],
  [361, 2, 2, true],
  [361, 2.7, 1.2, false],
  [400, 2, 2, false],
  [Number.NaN, 0, 0, false],
  [0, 4, 0, true],
])('%d wide with %d metrics and %d actions: compact is %s', (screenWidth, metricCount, actionCount, compact) => {
  expect(buildMainWindowLayout({ screenWidth, metricCount, actionCount }).compact).toBe(compact)
})

// The two layouts are taken at different widths, and only the listed fields are compared.
test('forms and lists have measures of their own', () => {
  const layout = (kind: 'form' | 'list', screenWidth: number) =>
    buildMainWindowLayout({ kind, screenWidth, metricCount: 0, actionCount: 0 })
  expect(layout('form', 340)).toMatchObject({
    stackInlineRows: true,
    blockGap: 8,
    contentGap: 12,
    metricMinHeight: 58,
    emptyMinHeight: 132,
  })
  expect(layout('list', 412)).toMatchObject({
    stackInlineRows: false,
    blockGap: 8,
    contentGap: 12,
    metricMinHeight: 38,
    emptyMinHeight: 176,
  })
})
