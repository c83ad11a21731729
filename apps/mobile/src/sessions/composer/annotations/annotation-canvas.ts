/*
 * Paints strokes over a picture on a 2D canvas, once as a typed function and once as script text
 * for a page. Points are fractions of the picture and are scaled by its width and height, while
 * the line width follows from the pixel size. Both forms have to issue the same context calls with
 * the same values. The script takes its colours from the shared constants but repeats the width
 * formula and the outline factor as text, so a change to either belongs on both sides.
 */
import {
  ANNOTATION_OUTLINE_COLOR,
  ANNOTATION_STROKE_COLOR,
  type AnnotationStroke,
  annotationOutlineWidth,
  annotationStrokeWidth,
} from '@/files/lightbox/annotation-strokes'

export type AnnotationCanvas = Pick<
  CanvasRenderingContext2D,
  'lineCap' | 'lineJoin' | 'strokeStyle' | 'lineWidth' | 'beginPath' | 'moveTo' | 'lineTo' | 'stroke'
>

/** All outlines first: where strokes cross, none covers the colour of another. */
export function drawAnnotationStrokes(
  context: AnnotationCanvas,
  strokes: readonly AnnotationStroke[],
  width: number,
  height: number,
): void {
  const strokeWidth = annotationStrokeWidth(width, height)
  context.lineCap = 'round'
  context.lineJoin = 'round'
  const pass = (color: string, lineWidth: number) => {
    context.strokeStyle = color
    context.lineWidth = lineWidth
    for (const { points } of strokes) {
      // A stroke without points issues no call at all; the page script skips it likewise.
      const first = points?.[0]
      if (!first) continue
      context.beginPath()
      context.moveTo(first.x * width, first.y * height)
      // A path of one point has no length and would paint nothing. The tenth of a pixel gives the
      // round caps a line to sit on, so a tap leaves a dot.
      if (points.length === 1) context.lineTo(first.x * width + 0.1, first.y * height)
      for (const point of points.slice(1)) context.lineTo(point.x * width, point.y * height)
      context.stroke()
    }
  }
  // On 4000 × 3000 pixels the stroke is 15 wide and the outline 27, which leaves 6 pixels of
  // outline on either side.
  pass(ANNOTATION_OUTLINE_COLOR, annotationOutlineWidth(strokeWidth))
  pass(ANNOTATION_STROKE_COLOR, strokeWidth)
}

/**
 * Draws marks on a picture, for a page of its own, which cannot import. All outlines first: where strokes cross, none
 * covers the colour of another.
 */
export const ANNOTATION_CANVAS_SCRIPT = `
function zephynAnnotationStrokeWidth(width, height) {
  var short = Math.min(width, height)
  var fromShort = short * 0.005
  var fromLong = Math.min((Math.max(width, height) / 1568) * 3, short * 0.02)
  var primary = Math.min(24, Math.max(4, fromShort))
  return Math.round(Math.max(primary, fromLong > fromShort ? fromLong : 0))
}
function zephynDrawAnnotationStrokes(ctx, strokes, width, height) {
  var strokeWidth = zephynAnnotationStrokeWidth(width, height)
  ctx.lineCap = 'round'
  ctx.lineJoin = 'round'
  function pass(color, lineWidth) {
    ctx.strokeStyle = color
    ctx.lineWidth = lineWidth
    for (var s = 0; s < strokes.length; s++) {
      var points = strokes[s].points
      if (!points || points.length === 0) continue
      ctx.beginPath()
      ctx.moveTo(points[0].x * width, points[0].y * height)
      if (points.length === 1) ctx.lineTo(points[0].x * width + 0.1, points[0].y * height)
      for (var p = 1; p < points.length; p++) ctx.lineTo(points[p].x * width, points[p].y * height)
      ctx.stroke()
    }
  }
  pass(${JSON.stringify(ANNOTATION_OUTLINE_COLOR)}, Math.round(strokeWidth * 1.8))
  pass(${JSON.stringify(ANNOTATION_STROKE_COLOR)}, strokeWidth)
}
`
