/*
 * Pins the numbers of the layout functions at the widths where they switch from one form to the
 * next. Most cases come in pairs, such as 360 and 361, so moving a limit by one point shows up
 * here.
 */
import { expect, test } from 'vitest'
import { buildMessageContentLayout, nextSettledContentWidth } from '../message-content-layout'
import { buildMobileMarkdownTableColumnWidths } from './markdown/markdown-table-widths'
import {
  buildMessageHierarchyLayout,
  buildMobileReadableViewportLayout,
  buildPayloadBodyLayout,
  buildPayloadHeaderLayout,
} from './view-layouts'

test('what a message holds fits its width', () => {
  // An unreadable width must still give usable sizes. One point past 360 the table gets less room
  // than before, 297 against 312.
  const sizes = [Number.NaN, 320, 360, 361].map((screenWidth) => {
    const layout = buildMessageContentLayout({ screenWidth })
    return [
      layout.markdownTableAvailableWidth,
      layout.imagePreviewWidth,
      layout.imagePreviewHeight,
      layout.mediaPreviewWidth,
    ]
  })
  expect(sizes).toEqual([
    [326, 148, 96, 160],
    [280, 137, 89, 145],
    [312, 148, 96, 160],
    [297, 144, 94, 152],
  ])
  // A change of one point is ignored, one of 1.5 is taken over.
  expect([0, 301, 301.5].map((measured) => nextSettledContentWidth(300, measured))).toEqual([300, 300, 301.5])
})

test('columns share the width that their text leaves', () => {
  const cell = (text: string) => [{ type: 'text', text }]
  const table = { header: [cell('Name'), cell('Price')], rows: [[cell('a'), cell('b')]], minWidth: 96 }
  expect(buildMobileMarkdownTableColumnWidths({ ...table, availableWidth: 312 })).toEqual([156, 156])
  // The odd point goes to the first column: 157 + 156 = 313.
  expect(buildMobileMarkdownTableColumnWidths({ ...table, availableWidth: 313 })).toEqual([157, 156])
  // The only row has a single cell, so the second column rests on its header and the minimum
  // width.
  expect(buildMobileMarkdownTableColumnWidths({ ...table, rows: [[[{ type: 'image' }]]] })).toEqual([170, 96])
  expect(buildMobileMarkdownTableColumnWidths({ header: [], rows: [], minWidth: 96 })).toEqual([])
})

test('the two sides of a change stand side by side only where both can be read', () => {
  // At 600 the padding leaves 552, too little for two panes, so a pane gets 340. At 728 it leaves
  // 680, and (680 - 16) / 2 = 332.
  const widths = [360, 361, 600, 728, 1024]
  expect(widths.map((screenWidth) => buildPayloadBodyLayout({ screenWidth, kind: 'diff' }).diffPaneWidth)).toEqual([
    300, 300, 340, 332, 480,
  ])
})

test('headers, cards and columns follow the screen', () => {
  const header = (screenWidth: number, screenHeight: number) =>
    buildPayloadHeaderLayout({ screenWidth, screenHeight, canCopy: true, canOpen: true, canPageGallery: false })
  expect([header(390, 844).compact, header(290, 800).compact, header(844, 390).compact]).toEqual([false, true, false])
  const isCompact = (summaryCount: number) => buildMessageHierarchyLayout({ screenWidth: 390, summaryCount }).compact
  expect([3, 3.9, 4].map(isCompact)).toEqual([false, false, true])
  const column = (screenWidth: number, screenHeight: number) =>
    buildMobileReadableViewportLayout({ screenWidth, screenHeight }).contentWidth
  // From the second on: 800 - 96 = 704, then the cap of 760, then a phone on its side with 844 -
  // 96 = 748.
  expect([column(390, 844), column(800, 1280), column(1366, 1024), column(844, 390)]).toEqual([390, 704, 760, 748])
})
