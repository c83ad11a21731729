/*
 * Reduces strokes to a few boxes that say where on the picture the marks are. Each stroke gives
 * one box, boxes that nearly touch are merged, and the largest are kept, rounded and put in
 * reading order. Boxes read back from storage are checked and rounded by the same rules but not
 * merged again. Coordinates are fractions from 0 to 1, with y growing downwards.
 */
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import { asRecord, readFitting, readNumber } from '@/lib/read-record'

/** A box around marks that the user made, in fractions of the image. */
export interface AnnotationRegion {
  x0: number
  y0: number
  x1: number
  y1: number
}

export const MAX_ANNOTATION_REGIONS = 6
/**
 * A fraction of the width or height, so the gap in pixels differs between the axes of a picture
 * that is not square.
 */
const MERGE_GAP = 0.02

const clamped = (value: number) => Math.min(1, Math.max(0, value))
const mapBounds = ({ x0, y0, x1, y1 }: AnnotationRegion, change: (value: number) => number): AnnotationRegion => ({
  x0: change(x0),
  y0: change(y0),
  x1: change(x1),
  y1: change(y1),
})
/**
 * Clamps first, then rounds to hundredths: 0.125 becomes 0.13, and 1.2 becomes 1.
 */
const rounded = (region: AnnotationRegion) => mapBounds(region, (value) => Math.round(clamped(value) * 100) / 100)

/**
 * Points with a missing or infinite coordinate are ignored. A stroke with none left has no box,
 * instead of one made of infinities.
 */
function boundsOf({ points }: AnnotationStroke): AnnotationRegion | null {
  const valid = (Array.isArray(points) ? points : []).filter(({ x, y }) => Number.isFinite(x) && Number.isFinite(y))
  if (valid.length === 0) return null
  const xs = valid.map(({ x }) => x)
  const ys = valid.map(({ y }) => y)
  const bounds = { x0: Math.min(...xs), y0: Math.min(...ys), x1: Math.max(...xs), y1: Math.max(...ys) }
  return mapBounds(bounds, clamped)
}

/**
 * Both axes have to come within the gap. Dots at x 0.50 and 0.51 on one height are near; at 0.50
 * and 0.53 they are not, as 0.53 − 0.02 is still beyond 0.50.
 */
const isNear = (a: AnnotationRegion, b: AnnotationRegion) =>
  a.x0 - MERGE_GAP <= b.x1 && b.x0 - MERGE_GAP <= a.x1 && a.y0 - MERGE_GAP <= b.y1 && b.y0 - MERGE_GAP <= a.y1
const union = (a: AnnotationRegion, b: AnnotationRegion): AnnotationRegion => ({
  x0: Math.min(a.x0, b.x0),
  y0: Math.min(a.y0, b.y0),
  x1: Math.max(a.x1, b.x1),
  y1: Math.max(a.y1, b.y1),
})

/**
 * A box that grew may now reach one it missed, so passes repeat until nothing merges. Dots at x
 * 0.10, 0.13 and 0.115: the third joins the first as 0.10–0.115, and the next pass takes in 0.13.
 * The list shrinks with each repeat, so this ends.
 */
function mergeNeighbours(boxes: readonly AnnotationRegion[]): AnnotationRegion[] {
  const merged: AnnotationRegion[] = []
  for (const box of boxes) {
    const at = merged.findIndex((other) => isNear(other, box))
    if (at < 0) merged.push(box)
    else merged[at] = union(merged[at] as AnnotationRegion, box)
  }
  return merged.length === boxes.length ? merged : mergeNeighbours(merged)
}

/**
 * Zero for a dot or a level line, so these are the first to go when there are too many boxes.
 */
const area = ({ x0, y0, x1, y1 }: AnnotationRegion) => (x1 - x0) * (y1 - y0)

/** Where the marks are, so that an agent finds them: the largest few, from top to bottom. */
export function summarizeAnnotationRegions(
  strokes: readonly AnnotationStroke[] | null | undefined,
): AnnotationRegion[] {
  const boxes = mergeNeighbours((strokes ?? []).map(boundsOf).filter((box) => box !== null))
  const kept =
    boxes.length > MAX_ANNOTATION_REGIONS
      ? [...boxes].sort((a, b) => area(b) - area(a)).slice(0, MAX_ANNOTATION_REGIONS)
      : boxes
  // Rounding comes after merging and choosing, which thus work on exact values. Boxes whose
  // rounded tops are equal go from left to right.
  return kept.map(rounded).sort((a, b) => a.y0 - b.y0 || a.x0 - b.x0)
}

/** For stored regions; undefined when none of them is of use. */
export function sanitizeAnnotationRegions(value: unknown): AnnotationRegion[] | undefined {
  const regions = readFitting(
    value,
    (entry) => {
      const record = asRecord(entry)
      const [x0, y0, x1, y1] = ['x0', 'y0', 'x1', 'y1'].map((bound) => readNumber(record?.[bound]))
      if (x0 == null || y0 == null || x1 == null || y1 == null) return null
      const region = rounded({ x0, y0, x1, y1 })
      // Turned-round boxes are dropped, while one without width or height stays, since a dot gives
      // just that.
      return region.x1 < region.x0 || region.y1 < region.y0 ? null : region
    },
    MAX_ANNOTATION_REGIONS,
  )
  return regions.length > 0 ? regions : undefined
}

/**
 * A box from 0.5 to 0.53 across and 0.5 to 0.5 down reads "x 0.50–0.53, y 0.50–0.50".
 */
export function formatAnnotationRegion({ x0, y0, x1, y1 }: AnnotationRegion): string {
  const span = (from: number, to: number) => `${from.toFixed(2)}–${to.toFixed(2)}`
  return `x ${span(x0, x1)}, y ${span(y0, y1)}`
}
