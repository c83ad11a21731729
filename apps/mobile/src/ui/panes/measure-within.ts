import type { ViewRef } from '../view-ref'

export interface PaneFrame {
  left: number
  top: number
  width: number
  height: number
}

/** Where a view stands in another one; null while it has no place, as on a covered screen. */
export function measureWithin(view: ViewRef | null, host: ViewRef | null): PaneFrame | null {
  if (!view || !host) return null
  const { left, top, width, height } = view.getBoundingClientRect()
  const origin = host.getBoundingClientRect()
  return width > 0 ? { left: left - origin.left, top: top - origin.top, width, height } : null
}

export const isSameFrame = (a: PaneFrame | null, b: PaneFrame | null): boolean =>
  a === b ||
  (a !== null && b !== null && a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height)
