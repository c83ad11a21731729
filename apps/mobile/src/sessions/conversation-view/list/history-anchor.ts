import type { MessageRenderItem } from '../../conversation/items/render-items'

/** What a list knows of the place of its rows. Positions and sizes of rows never measured are not finite. */
export interface MessageListLayoutState {
  data: readonly { key: string }[]
  /** The first row on show. */
  start: number
  scroll: number
  scrollLength: number
  contentLength: number
  positionAtIndex(index: number): number
  sizeAtIndex(index: number): number
  positionByKey(key: string): number
  topOffsetAdjustment?: number
  keyByIdentity?: (identityKey: string) => string | undefined
}

interface AnchorRow {
  key: string
  /** What the row is known by when it is regrouped under another key. */
  identityKey?: string
  /** From the top of the viewport to the top of the row. */
  viewportOffset: number
}
/** What someone is reading: a row, and its neighbours in case it goes. */
export interface MobileHistoryAnchor extends AnchorRow {
  fallbacks?: AnchorRow[]
}

const MAX_ROWS = 8
const MAX_PROBES = 24
const OVERFLOW_SLACK = 2

const finite = (value: number | undefined, otherwise = 0) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise
const atLeastZero = (value: number) => Math.max(0, finite(value))

/** Where the platform cannot hold a row still while others come in above it, the list does so itself. */
export const mobileHistoryPrependUsesAppOwnedAnchor = (platform: string): boolean => platform === 'android'

function findClosestMobileHistoryAnchorIndex(layout: MessageListLayoutState): number | null {
  const { data, start } = layout
  if (Number.isInteger(start) && start >= 0 && start < data.length) return start
  const target = layout.scroll - finite(layout.topOffsetAdjustment)
  let above: number | null = null
  let below: number | null = null
  for (let low = 0, high = data.length - 1; low <= high; ) {
    const middle = Math.floor((low + high) / 2)
    const position = layout.positionAtIndex(middle)
    if (!Number.isFinite(position)) break
    if (position <= target) {
      above = middle
      low = middle + 1
    } else {
      below = middle
      high = middle - 1
    }
  }
  return above ?? below
}

/** The centre, then ever further below and above it. */
function* probes(centre: number, length: number) {
  let probed = 0
  for (let ring = 0; ring === 0 || centre + ring < length || centre - ring >= 0; ring++) {
    for (const index of ring === 0 ? [centre] : [centre + ring, centre - ring]) {
      if (index < 0 || index >= length) continue
      yield index
      if (++probed === MAX_PROBES) return
    }
  }
}

/** Remembers the rows at the top of the viewport, to find them again after the list has changed above them. */
export function captureMobileHistoryAnchor<Row extends { key: string }>(
  layout: MessageListLayoutState & { data: readonly Row[] },
  keyOf: (row: Row) => string,
  identityOf?: (row: Row) => string,
): MobileHistoryAnchor | undefined {
  if (!Number.isFinite(layout.scroll)) return
  const centre = findClosestMobileHistoryAnchorIndex(layout)
  if (centre === null) return
  const adjustment = finite(layout.topOffsetAdjustment)
  const taken: AnchorRow[] = []
  let main: AnchorRow | undefined
  for (const index of probes(centre, layout.data.length)) {
    const row = layout.data[index] as Row
    const key = keyOf(row)
    const position = layout.positionAtIndex(index)
    if (!key || taken.some((anchor) => anchor.key === key) || !Number.isFinite(position)) continue
    const identityKey = identityOf?.(row)
    const anchor = {
      key,
      ...(identityKey && identityKey !== key && { identityKey }),
      viewportOffset: position + adjustment - layout.scroll,
    }
    if (index === centre) main = anchor
    taken.push(anchor)
    if (taken.length === MAX_ROWS) break
  }
  const others = taken
    .filter((anchor) => anchor !== main)
    .sort((a, b) => Math.abs(a.viewportOffset) - Math.abs(b.viewportOffset))
  const [first, ...fallbacks] = main ? [main, ...others] : others
  return first && { ...first, ...(fallbacks.length > 0 && { fallbacks }) }
}

function positionOf(layout: MessageListLayoutState, key: string): number {
  const position = layout.positionByKey(key)
  if (Number.isFinite(position)) return position
  const index = layout.data.findIndex((row) => row.key === key)
  return index < 0 ? Number.NaN : layout.positionAtIndex(index)
}

/** The scroll offset that puts the anchor back where it was on screen. */
export function resolveMobileHistoryAnchorOffset(
  anchor: MobileHistoryAnchor,
  layout: MessageListLayoutState,
): number | undefined {
  for (const row of [anchor, ...(anchor.fallbacks ?? [])]) {
    let position = positionOf(layout, row.key)
    if (!Number.isFinite(position) && row.identityKey) {
      const key = layout.keyByIdentity?.(row.identityKey)
      if (key) position = positionOf(layout, key)
    }
    if (Number.isFinite(position)) {
      return Math.max(0, position + finite(layout.topOffsetAdjustment) - row.viewportOffset)
    }
  }
}

/** The space above the first row: what the list has there, and what content shorter than the viewport leaves empty. */
export function mobileHistoryTopOffsetAdjustment(
  layout: MessageListLayoutState,
  edges: { baseTopOffset: number; footerSize: number; bottomPadding: number },
): number {
  const base = atLeastZero(edges.baseTopOffset)
  const { contentLength, scrollLength } = layout
  const last = layout.data.length - 1
  if (last < 0 || !Number.isFinite(contentLength) || !Number.isFinite(scrollLength)) return base
  if (contentLength > scrollLength + OVERFLOW_SLACK) return base
  const rowsEnd = layout.positionAtIndex(last) + layout.sizeAtIndex(last)
  return Math.max(
    base,
    finite(contentLength - atLeastZero(edges.footerSize) - atLeastZero(edges.bottomPadding) - rowsEnd, base),
  )
}

export interface HistoryCorrection {
  requestedAfterNativeScrollSequence: number
  targetOffset: number
}

/** Whether a correction has shown in a scroll event. */
export function mobileHistoryAnchorCorrectionStatus(
  correction: HistoryCorrection,
  latest: { nativeOffset: number; nativeScrollSequence: number },
  tolerance: number,
): 'waiting' | 'acknowledged' | 'missed' {
  if (latest.nativeScrollSequence <= correction.requestedAfterNativeScrollSequence) return 'waiting'
  return Math.abs(latest.nativeOffset - correction.targetOffset) <= Math.max(0, tolerance) ? 'acknowledged' : 'missed'
}

/** The list stands where it should, and that place no longer moves. */
export function isMobileHistoryAnchorSettled(
  offset: number,
  target: number,
  previousTarget: number | undefined,
  tolerance: number,
): boolean {
  return (
    previousTarget !== undefined &&
    Math.abs(offset - target) <= tolerance &&
    Math.abs(target - previousTarget) <= tolerance
  )
}

const firstIdentity = (items: readonly MessageRenderItem[]) => {
  for (const item of items) {
    const identity = mobileMessageHistoryAnchorIdentity(item)
    if (identity) return identity
  }
}

/** What an item is known by, however the work around it is grouped. */
export function mobileMessageHistoryAnchorIdentity(item: MessageRenderItem): string {
  if (item.type === 'work_group') return firstIdentity(item.children) ?? item.key
  if (item.type === 'subagent_group') return firstIdentity(item.childItems) ?? item.key
  if (item.type === 'tool_group' || item.type === 'tool_media') return item.tools[0]?.key ?? item.key
  return item.key
}

function holdsIdentity(item: MessageRenderItem, identityKey: string): boolean {
  if (item.key === identityKey) return true
  if (item.type === 'work_group') return item.children.some((child) => holdsIdentity(child, identityKey))
  if (item.type === 'subagent_group') return item.childItems.some((child) => holdsIdentity(child, identityKey))
  if (item.type === 'tool_group' || item.type === 'tool_media') return item.tools.some(({ key }) => key === identityKey)
  return false
}

export const mobileMessageHistoryRowKeyByIdentity = (
  rows: readonly MessageRenderItem[],
  identityKey: string,
): string | undefined => rows.find((row) => holdsIdentity(row, identityKey))?.key

/** Older activity only joined the run of work that already stood first. */
export function mobileMessageHistoryOnlyExpandedFirstWorkGroup(
  previous: readonly MessageRenderItem[],
  next: readonly MessageRenderItem[],
): boolean {
  const [before] = previous
  const [after] = next
  if (before?.type !== 'work_group' || after?.type !== 'work_group' || before.key === after.key) return false
  return holdsIdentity(after, mobileMessageHistoryAnchorIdentity(before))
}
