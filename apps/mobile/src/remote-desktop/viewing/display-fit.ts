/*
 * Works out display sizes in the proportions of the phone's viewport, and finds a remembered mode
 * again in a list. fittedDisplayModes runs viewerDisplaySize over several long edges, adds the
 * display's present size, and drops sizes that are out of range or repeated.
 */
import type { DesktopDisplayMode } from 'tamber-shared/remote-desktop/protocol'

interface Size {
  width: number
  height: number
}
export interface RememberedMode extends Size {
  modeId: string
}

const LONG_EDGES = [960, 1280, 1600, 1920, 2560]
const MIN_SIDE = 320
const MAX_SIDE = 2560

/** The phone's shape at a size that a computer can show: even sides, none too short. */
export function viewerDisplaySize(width: number, height: number, longEdge = 1920): Size | null {
  if (!(width > 0 && height > 0 && Number.isFinite(width) && Number.isFinite(height))) return null
  const scale = longEdge / Math.max(width, height)
  // Rounds to the nearest even number: a 390x844 viewport at long edge 1920 gives 887.2 by 1920,
  // so 888x1920.
  const even = (side: number) => Math.round((side * scale) / 2) * 2
  const size = { width: even(width), height: even(height) }
  return Math.min(size.width, size.height) < MIN_SIDE ? null : size
}

/** What a display fitted to this phone can be set to, the narrowest first. */
export function fittedDisplayModes(viewport: Size, display: Size): DesktopDisplayMode[] {
  const isSide = (side: number) => Number.isInteger(side) && side >= MIN_SIDE && side <= MAX_SIDE
  const sizes = [...LONG_EDGES.map((edge) => viewerDisplaySize(viewport.width, viewport.height, edge)), display]
  const modes = new Map<string, DesktopDisplayMode>()
  for (const size of sizes) {
    if (!size || !isSide(size.width) || !isSide(size.height)) continue
    const { width, height } = size
    const id = `fitted:${width}x${height}`
    const current = width === display.width && height === display.height
    if (!modes.has(id)) modes.set(id, { id, width, height, current })
  }
  return [...modes.values()].sort((a, b) => a.width - b.width)
}

export function findRememberedMode(
  modes: readonly DesktopDisplayMode[],
  { modeId, width, height }: RememberedMode,
): DesktopDisplayMode | undefined {
  // The size has to match first. The id only chooses among modes of that size, and the first of
  // them serves if none has it.
  const alike = modes.filter((mode) => mode.width === width && mode.height === height)
  return alike.find(({ id }) => id === modeId) ?? alike[0]
}
