/** A place on an image as fractions of its width and height, whatever its size and zoom. */
export interface AnnotationPoint {
  x: number
  y: number
}
export interface AnnotationStroke {
  points: AnnotationPoint[]
}
/** Where the image stands in its view, in screen points. */
export interface AnnotationRect {
  left: number
  top: number
  width: number
  height: number
}

export const ANNOTATION_STROKE_COLOR = '#FF3B30'
export const ANNOTATION_OUTLINE_COLOR = 'rgba(255,255,255,0.9)'
export const ANNOTATION_OUTLINE_WIDTH_RATIO = 1.8
export const MIN_POINT_DISTANCE_RATIO = 0.002
export const ANNOTATION_MIN_POINT_SCREEN_PX = 1.5
export const INTERRUPTED_STROKE_DISCARD_SCREEN_PX = 12
export const ANNOTATION_MULTI_TOUCH_DISCARD_SCREEN_PX = INTERRUPTED_STROKE_DISCARD_SCREEN_PX

/** What moves, or has no size of its own, would lose that with the first stroke. */
export function canAnnotateImageMime(mimeType?: string | null): boolean {
  const type = mimeType?.toLowerCase() ?? ''
  return type === '' || (type.startsWith('image/') && type !== 'image/gif' && type !== 'image/svg+xml')
}

/** The image as large as it fits, in the middle of the view. */
export function annotationBaseRect(
  viewWidth: number,
  viewHeight: number,
  imageWidth: number,
  imageHeight: number,
): AnnotationRect | null {
  if (Math.min(viewWidth, viewHeight, imageWidth, imageHeight) <= 0) return null
  const scale = Math.min(viewWidth / imageWidth, viewHeight / imageHeight)
  const width = imageWidth * scale
  const height = imageHeight * scale
  return { left: (viewWidth - width) / 2, top: (viewHeight - height) / 2, width, height }
}

/** Zoomed about the middle of the view, then moved. */
export function annotationDisplayRect(
  base: AnnotationRect,
  viewWidth: number,
  viewHeight: number,
  translateX: number,
  translateY: number,
  scale: number,
): AnnotationRect {
  const width = base.width * scale
  const height = base.height * scale
  return {
    left: viewWidth / 2 + translateX - width / 2,
    top: viewHeight / 2 + translateY - height / 2,
    width,
    height,
  }
}

export const quantizeAnnotationCoordinate = (value: number): number => Math.round(value * 10_000) / 10_000
const clamped = (value: number) => Math.min(1, Math.max(0, value))

/** A touch beside the image counts as one at its edge. */
export function normalizeAnnotationPoint(x: number, y: number, rect: AnnotationRect): AnnotationPoint | null {
  if (!(rect.width > 0 && rect.height > 0)) return null
  return {
    x: quantizeAnnotationCoordinate(clamped((x - rect.left) / rect.width)),
    y: quantizeAnnotationCoordinate(clamped((y - rect.top) / rect.height)),
  }
}

export function annotationMinPointDistanceForRect(
  { width, height }: Pick<AnnotationRect, 'width' | 'height'>,
  screenPx: number = ANNOTATION_MIN_POINT_SCREEN_PX,
): number | undefined {
  const longest = Math.max(width, height)
  return longest > 0 && Number.isFinite(longest) ? screenPx / longest : undefined
}

export function shouldAppendAnnotationPoint(
  { points }: AnnotationStroke,
  point: AnnotationPoint,
  minDistance: number = MIN_POINT_DISTANCE_RATIO,
): boolean {
  const last = points.at(-1)
  return !last || Math.hypot(point.x - last.x, point.y - last.y) >= minDistance
}

export function annotationStrokeScreenLength(
  points: readonly AnnotationPoint[],
  width: number,
  height: number,
): number {
  let length = 0
  for (const [at, point] of points.entries()) {
    const before = points[at - 1]
    if (before) length += Math.hypot((point.x - before.x) * width, (point.y - before.y) * height)
  }
  return length
}

/** The first finger of a zoom leaves a short mark that nobody meant. */
export const shouldDiscardInterruptedStroke = (completed: boolean, screenLength: number): boolean =>
  !completed && screenLength < INTERRUPTED_STROKE_DISCARD_SCREEN_PX

export const annotationStrokesEqual = (a: readonly AnnotationStroke[], b: readonly AnnotationStroke[]): boolean =>
  a.length === b.length && a.every((stroke, at) => stroke === b[at])

/** By the image's pixels alone; very long images get a little more. */
export function annotationStrokeWidth(width: number, height: number): number {
  const short = Math.min(width, height)
  const fromShort = short * 0.005
  const fromLong = Math.min((Math.max(width, height) / 1568) * 3, short * 0.02)
  const primary = Math.min(24, Math.max(4, fromShort))
  return Math.round(Math.max(primary, fromLong > fromShort ? fromLong : 0))
}
export const annotationOutlineWidth = (strokeWidth: number): number =>
  Math.round(strokeWidth * ANNOTATION_OUTLINE_WIDTH_RATIO)

export function annotationStrokeToSvgPath({ points }: AnnotationStroke, width: number, height: number): string {
  const [first, ...rest] = points.map(({ x, y }) => ({ x: x * width, y: y * height }))
  if (!first) return ''
  const further = rest.length > 0 ? rest : [{ x: first.x + 0.1, y: first.y }]
  const place = ({ x, y }: AnnotationPoint) => `${x.toFixed(1)} ${y.toFixed(1)}`
  return [`M ${place(first)}`, ...further.map((point) => `L ${place(point)}`)].join(' ')
}
