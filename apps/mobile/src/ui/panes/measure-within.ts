import type { ViewRef } from '../view-ref'

export interface PaneFrame {
  left: number
  top: number
  width: number
  height: number
}

const inWindow = (view: ViewRef) =>
  new Promise<PaneFrame>((resolve) =>
    view.measureInWindow((left, top, width, height) => resolve({ left, top, width, height })),
  )

/** Where a view stands in another one; null while it has no size, as on a covered screen. */
export async function measureWithin(view: ViewRef, host: ViewRef): Promise<PaneFrame | null> {
  const frame = await inWindow(view)
  const origin = await inWindow(host)
  if (!(frame.width > 0 && frame.height > 0)) return null
  return { ...frame, left: frame.left - origin.left, top: frame.top - origin.top }
}

export const isSameFrame = (a: PaneFrame | null, b: PaneFrame | null): boolean =>
  a === b ||
  (a !== null && b !== null && a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height)
