/*
 * Computes the measures of the payload viewer, of message cards and of the text column from the
 * size of the screen. The builders keep no state: each passes the raw sizes through readableSize
 * with a fallback, picks a form such as compact, wide or landscape, and returns plain numbers and
 * style values. The forms are decided separately in each builder, so a screen can be compact for
 * one and not for another.
 */
import type { ViewStyle } from 'react-native'
import { spacing } from '@/theme/tokens'
import { readableSize } from '../message-content-layout'

const DEFAULT_WIDTH = 390
const COMPACT_WIDTH = 360
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

export interface PayloadHeaderLayout {
  compact: boolean
  landscape: boolean
  actionsAlignItems: 'center' | 'flex-end' | 'flex-start'
  actionsDirection: 'row' | 'column'
  actionsWidth: 'auto' | '100%'
  headerDirection: 'row' | 'column'
  headerGap: number
  headerMinHeight: number
  headerPaddingHorizontal: number
  primaryActionsJustifyContent: 'flex-end' | 'flex-start'
  showSubtitle: boolean
  titleNumberOfLines: number
  actionButtonMinWidth: number
  actionGap: number
  closeButtonMinWidth: number
  galleryButtonMinWidth: number
}

const BUTTON = 36
const CLOSE_BUTTON = 40
const BUTTON_GAP = 4
const MIN_TITLE_WIDTH = 176

export function buildPayloadHeaderLayout(viewer: {
  screenWidth: number
  screenHeight: number
  canCopy: boolean
  canOpen: boolean
  canPageGallery: boolean
}): PayloadHeaderLayout {
  const width = readableSize(viewer.screenWidth, DEFAULT_WIDTH)
  const landscape = width > readableSize(viewer.screenHeight, 844)
  const buttons = Number(viewer.canCopy) + Number(viewer.canOpen)
  // Gaps stand only between buttons: two take 2 * 36 + 4 = 76, one takes 36. Zero is handled apart
  // because the formula would give -4.
  const rowOf = (count: number) => (count === 0 ? 0 : count * BUTTON + (count - 1) * BUTTON_GAP)
  // In portrait the groups of buttons are stacked, so the widest one counts, not their sum.
  const actions = Math.max(rowOf(buttons), viewer.canPageGallery ? rowOf(2) : 0, CLOSE_BUTTON)
  // Landscape never stacks the header. The 32 and 12 are the side paddings and the gap of the
  // unstacked form and have to follow headerPaddingHorizontal and headerGap below. At 390 with two
  // buttons, 390 - 32 - 12 - 76 = 270 remain for the title.
  const compact = !landscape && (width <= 300 || width - 32 - 12 - actions < MIN_TITLE_WIDTH)
  const side = compact ? 'flex-start' : 'flex-end'
  return {
    compact,
    landscape,
    actionsAlignItems: landscape ? 'center' : side,
    actionsDirection: landscape ? 'row' : 'column',
    actionsWidth: compact ? '100%' : 'auto',
    headerDirection: compact ? 'column' : 'row',
    headerGap: compact ? 4 : 12,
    headerMinHeight: landscape ? 48 : 72,
    headerPaddingHorizontal: compact ? 12 : 16,
    primaryActionsJustifyContent: side,
    showSubtitle: !landscape,
    titleNumberOfLines: landscape ? 1 : 2,
    actionButtonMinWidth: BUTTON,
    actionGap: BUTTON_GAP,
    closeButtonMinWidth: CLOSE_BUTTON,
    galleryButtonMinWidth: BUTTON,
  }
}

/**
 * The values for an edge compete and are not added up: on iOS in portrait a top inset of 59 gives
 * 59, and one of 0 gives the floor of 56. The height of the status bar counts on Android only.
 */
export function buildPayloadModalSafeArea(screen: {
  safeAreaTop: number
  safeAreaBottom: number
  androidStatusBarHeight?: number
  landscape: boolean
  platform: string
}): { paddingTop: number; paddingBottom: number } {
  const isIos = screen.platform === 'ios'
  const top = readableSize(screen.safeAreaTop, 0)
  const bottom = readableSize(screen.safeAreaBottom, 0)
  const statusBar = screen.platform === 'android' ? readableSize(screen.androidStatusBarHeight, 0) : 0
  return {
    paddingTop: Math.max(top, statusBar, isIos ? (screen.landscape ? 12 : 56) : 0),
    paddingBottom: Math.max(bottom, isIos ? (screen.landscape ? 12 : 24) : 0),
  }
}

export type PayloadBodyLayout = ReturnType<typeof buildPayloadBodyLayout>

export function buildPayloadBodyLayout({ screenWidth, kind }: { screenWidth: number; kind: string }) {
  const width = readableSize(screenWidth, DEFAULT_WIDTH)
  const compact = width <= COMPACT_WIDTH
  const wide = width >= 600
  // Three steps: up to 360, between that and 600, and from 600 on.
  const size = (narrow: number, regular: number, large: number) => (compact ? narrow : wide ? large : regular)
  const bodyPadding = size(12, 16, 24)
  const inner = Math.max(0, width - 2 * bodyPadding)
  const diffPaneGap = size(8, 12, 16)
  // The width of a pane that does not share the screen with a second one: 320 gives 276, 361 gives
  // 300, and 600 reaches the cap of 340.
  const readablePane = compact ? clamp(width - 44, 276, 300) : clamp(width - 64, 300, 340)
  // Two panes stand side by side once 680 remain inside the padding, which a wide screen reaches
  // at 680 + 2 * 24 = 728. Rounding down keeps both panes and their gap within that space.
  return {
    bodyPadding,
    compact,
    diffPaneGap,
    diffPaneWidth: wide && inner >= 680 ? Math.floor((inner - diffPaneGap) / 2) : readablePane,
    actionButtonMinHeight: 40,
    actionButtonMinWidth: size(92, 104, 104),
    actionGap: size(8, 12, 12),
    diffContentGap: size(8, 12, 12),
    diffLineMinHeight: size(22, 24, 24),
    diffLineNumberWidth: size(30, 34, 34),
    diffLinePrefixWidth: size(12, 14, 14),
    filePreviewMaxHeight: size(184, 220, 300),
    mediaFrameMinHeight: size(260, 300, 360),
    mediaPlayerMinHeight: size(220, 260, 320),
    mediaPlaceholderMinHeight: size(220, 260, 320),
    textScrollMaxHeight: kind === 'media' ? size(168, 192, 260) : size(184, 220, 320),
  }
}

export type MessageHierarchyLayout = ReturnType<typeof buildMessageHierarchyLayout>

/** Cards within cards. A card with many entries is set tighter on any screen. */
export function buildMessageHierarchyLayout(card: { screenWidth: number; summaryCount: number }) {
  const width = readableSize(card.screenWidth, DEFAULT_WIDTH)
  // The count is floored first, so 3.9 still counts as three entries and the fourth makes the card
  // compact.
  const compact = width <= COMPACT_WIDTH || Math.floor(readableSize(card.summaryCount, 0)) > 3
  const size = (narrow: number, regular: number) => (compact ? narrow : regular)
  return {
    compact,
    foldBodyPaddingBottom: size(12, 16),
    foldBodyPaddingHorizontal: size(12, 16),
    foldHeaderGap: size(8, 12),
    foldHeaderMinHeight: size(42, 46),
    foldHeaderPaddingHorizontal: size(12, 16),
    foldHeaderPaddingVertical: size(8, 10),
    railPaddingLeft: size(10, 12),
    stackGap: size(8, 12),
    stackSmallGap: size(6, 8),
    todoMarkWidth: size(20, 22),
    todoRowGap: size(6, 8),
    todoRowMinHeight: size(40, 44),
    todoSummaryInset: size(26, 30),
  }
}

/** The width in which text reads well; a tablet keeps margins around it. */
export function buildMobileReadableViewportLayout(screen: { screenWidth: number; screenHeight: number }) {
  const width = readableSize(screen.screenWidth, DEFAULT_WIDTH)
  const height = readableSize(screen.screenHeight, 812)
  const landscape = width > height
  // Landscape counts as wide at any width, so a window of 600 by 400 gets margins too.
  const wideViewport = width >= 700 || landscape
  // Margins of 48 on each side, until the column reaches 760. The outer minimum matters where the
  // lower bound of 520 exceeds the screen: a landscape window 500 wide gets 500.
  const contentMaxWidth = wideViewport ? Math.min(width, clamp(width - 96, 520, 760)) : width
  return {
    contentMaxWidth,
    contentWidth: Math.min(width, contentMaxWidth),
    landscape,
    shortViewport: height < 520,
    wideViewport,
  }
}

/** A column of this width in the middle of whatever is wider, with the screen's margins beside it. */
export const readableColumn = (contentWidth: number): ViewStyle => ({
  width: '100%',
  maxWidth: contentWidth + 2 * spacing.lg,
  alignSelf: 'center',
  paddingHorizontal: spacing.lg,
})
