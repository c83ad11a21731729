import {
  type AnnotationPoint,
  type AnnotationRect,
  type AnnotationStroke,
  annotationMinPointDistanceForRect,
  normalizeAnnotationPoint,
  shouldAppendAnnotationPoint,
  shouldDiscardInterruptedStroke,
} from './annotation-strokes'

/** Follows one finger across a picture. Points are given as they lie on the screen. */
export function createStrokeRecorder() {
  let stroke: AnnotationStroke | null = null
  let last: AnnotationPoint = { x: 0, y: 0 }
  let travelled = 0
  return {
    start(point: AnnotationPoint, rect: AnnotationRect): AnnotationStroke | null {
      const first = normalizeAnnotationPoint(point.x, point.y, rect)
      stroke = first && { points: [first] }
      last = point
      travelled = 0
      return stroke
    },
    /** The stroke as it stands now, or null when it is as it was. */
    move(point: AnnotationPoint, rect: AnnotationRect): AnnotationStroke | null {
      const next = stroke && normalizeAnnotationPoint(point.x, point.y, rect)
      if (!stroke || !next) return null
      travelled += Math.hypot(point.x - last.x, point.y - last.y)
      last = point
      if (!shouldAppendAnnotationPoint(stroke, next, annotationMinPointDistanceForRect(rect))) return null
      stroke = { points: [...stroke.points, next] }
      return stroke
    },
    /** The finished stroke; null for the short mark that a second finger leaves. */
    end(isComplete: boolean): AnnotationStroke | null {
      const ended = stroke
      stroke = null
      return ended && !shouldDiscardInterruptedStroke(isComplete, travelled) ? ended : null
    },
  }
}
