/** How a picture lies on its page: enlarged about the middle, then moved by points of the screen. */
export interface PictureZoom {
  scale: number
  x: number
  y: number
}
interface Size {
  width: number
  height: number
}

export const MAX_SCALE = 6
const ZOOMED_FROM = 1.01
const DOUBLE_TAP_SCALE = 2.5
/** While fingers are down, a picture gives way a little beyond what it may stay at. */
const LOWEST_PINCH = 0.6
const HIGHEST_PINCH = MAX_SCALE * 1.4

export function isZoomedScale(scale: number): boolean {
  'worklet'
  return scale > ZOOMED_FROM
}

export function pinchScale(scale: number): number {
  'worklet'
  return Math.min(HIGHEST_PINCH, Math.max(LOWEST_PINCH, scale))
}

/** How far the middle of the picture may leave the middle of its page. */
export function panBound(page: number, displayed: number, scale: number): number {
  'worklet'
  return Math.max(0, (displayed * scale - page) / 2)
}

function within(value: number, bound: number): number {
  'worklet'
  return Math.min(bound, Math.max(-bound, value))
}

export function clampZoom({ scale, x, y }: PictureZoom, page: Size, displayed: Size): PictureZoom {
  'worklet'
  return {
    scale,
    x: within(x, panBound(page.width, displayed.width, scale)),
    y: within(y, panBound(page.height, displayed.height, scale)),
  }
}

/** Changes the scale and keeps what lies under a point, told from the page's middle, where it is. */
export function zoomAbout({ scale, x, y }: PictureZoom, next: number, focal: { x: number; y: number }): PictureZoom {
  'worklet'
  const ratio = next / scale
  return { scale: next, x: focal.x - (focal.x - x) * ratio, y: focal.y - (focal.y - y) * ratio }
}

/** Where a picture comes to rest once the fingers have left it. */
export function settledZoom(
  zoom: PictureZoom,
  focal: { x: number; y: number },
  page: Size,
  displayed: Size,
): PictureZoom {
  'worklet'
  if (!isZoomedScale(zoom.scale)) return { scale: 1, x: 0, y: 0 }
  const capped = zoom.scale > MAX_SCALE ? zoomAbout(zoom, MAX_SCALE, focal) : zoom
  return clampZoom(capped, page, displayed)
}

/** Two taps enlarge what lies under them, or show the whole picture again. */
export function doubleTapZoom(
  zoom: PictureZoom,
  tap: { x: number; y: number },
  page: Size,
  displayed: Size,
): PictureZoom {
  'worklet'
  if (isZoomedScale(zoom.scale)) return { scale: 1, x: 0, y: 0 }
  return clampZoom(zoomAbout(zoom, DOUBLE_TAP_SCALE, tap), page, displayed)
}
