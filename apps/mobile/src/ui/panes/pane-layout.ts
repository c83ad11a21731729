import { type AdaptiveWindow, safeWindowRect, type WindowRect, windowDivision } from '../window/window-geometry'

export interface WidthBounds {
  min: number
  max: number
}

export interface SessionPaneLayout {
  /** The task list stays beside the detail pane. */
  persistent: boolean
  sidebarWidth: number
  /** What a hinge takes between the two. */
  sidebarGap: number
  detail: WindowRect
  /** Null where the pane cannot be resized. */
  resizeBounds: WidthBounds | null
}

export const TASK_LIST_WIDTH = { min: 300, max: 420, default: 400 }
/** A drag this near to the divider, both sides together, resizes the pane. */
export const PANE_DIVIDER_BAND = 48

/** The parts of a folded window that hold a list and a conversation. */
const MIN_FOLD = { list: 240, detail: 320 }
const MIN_PERSISTENT = { width: 760, height: 480 }
const MIN_DETAIL = 400
const MIN_DRAWER_WINDOW = 600
/** Beside a drawer something of the conversation stays in view, to touch and to return to. */
const MIN_DRAWER_RESERVE = 96

const clamp = (value: number, { min, max }: WidthBounds) => Math.max(min, Math.min(max, value))
const positive = (value: number) => (Number.isFinite(value) && value > 0 ? value : 0)

export function taskListResizeBounds(available: number): WidthBounds {
  const max = Math.max(0, Math.min(TASK_LIST_WIDTH.max, available))
  return { min: Math.min(TASK_LIST_WIDTH.min, max), max }
}

export function taskListWidth(preferred: unknown, bounds: WidthBounds): number {
  const width = typeof preferred === 'number' && Number.isFinite(preferred) ? preferred : TASK_LIST_WIDTH.default
  return Math.round(clamp(width, bounds))
}

/** Where a drag of the divider leaves the pane, and how far beyond its bounds the finger is. */
export function dragPaneWidth(startWidth: number, dx: number, bounds: WidthBounds) {
  const wanted = startWidth + dx
  const reached = clamp(wanted, bounds)
  return { width: Math.round(reached), overshoot: wanted - reached }
}

export function sessionPaneLayout(window: AdaptiveWindow, preferredWidth: number | null): SessionPaneLayout {
  const safe = safeWindowRect(window)
  const division = windowDivision(window)
  if (division?.axis === 'vertical') {
    const { first, second } = division
    if (first.width >= MIN_FOLD.list && second.width >= MIN_FOLD.detail) {
      const sidebarGap = second.x - safe.x - first.width
      return paneBeside(safe, first.width, sidebarGap, null)
    }
  }
  const isLarge = window.regularWidth && safe.width >= MIN_PERSISTENT.width && safe.height >= MIN_PERSISTENT.height
  if (division || !isLarge)
    return { persistent: false, sidebarWidth: 0, sidebarGap: 0, detail: safe, resizeBounds: null }
  const bounds = taskListResizeBounds(safe.width - MIN_DETAIL)
  return paneBeside(safe, taskListWidth(preferredWidth, bounds), 0, bounds)
}

function paneBeside(safe: WindowRect, sidebarWidth: number, sidebarGap: number, resizeBounds: WidthBounds | null) {
  const taken = sidebarWidth + sidebarGap
  const detail = { ...safe, x: safe.x + taken, width: safe.width - taken }
  return { persistent: true, sidebarWidth, sidebarGap, detail, resizeBounds }
}

export interface WideSessionNavLayout {
  enabled: boolean
  drawerWidth: number
  resizeBounds: WidthBounds | null
}

/** The drawer that holds the task list where a window has room for one, yet not for a column. */
export function buildWideSessionNavLayout(options: {
  windowWidth: number
  preferredWidth: number | null
  trailingReserve: number
}): WideSessionNavLayout {
  const width = positive(options.windowWidth)
  if (width < MIN_DRAWER_WINDOW) return { drawerWidth: 0, enabled: false, resizeBounds: null }
  const resizeBounds = taskListResizeBounds(width - Math.max(MIN_DRAWER_RESERVE, positive(options.trailingReserve)))
  return { drawerWidth: taskListWidth(options.preferredWidth, resizeBounds), enabled: true, resizeBounds }
}
