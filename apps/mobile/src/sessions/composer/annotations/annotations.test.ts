/*
 * Checks the calculations around annotations without a device: drawing, line widths, regions,
 * upload plans and the messages of the burning page. The main one runs the page script and the
 * app's drawing function on the same strokes and compares their context calls one by one. The rest
 * feed fixed values to functions and compare the results, mostly in tables whose rows sit at or
 * near a limit.
 */
import { describe, expect, test } from 'vitest'
import { annotationStrokeToSvgPath, annotationStrokeWidth } from '@/files/lightbox/annotation-strokes'
import { planMobileImageUploadPreprocess } from '../../outbox/attachments/image-preprocessing'
import {
  annotationBurnCanvasSize,
  parseAnnotationBurnInMessage,
  planAnnotationBurnSource,
  sniffImageMimeFromBase64,
} from './annotation-burn-in'
import { ANNOTATION_CANVAS_SCRIPT, drawAnnotationStrokes } from './annotation-canvas'
import { sanitizeAnnotationRegions, summarizeAnnotationRegions } from './annotation-regions'

const stroke = (...points: [number, number][]) => ({ points: points.map(([x, y]) => ({ x, y })) })
const dot = (x: number, y: number) => stroke([x, y])

test('the page draws what the app draws', () => {
  // A dot, a line and an empty stroke, one for each branch of the drawing loop.
  const strokes = [dot(0.5, 0.5), stroke([0, 0], [1, 0.5], [0.2, 1]), { points: [] }]
  const drawn = (draw: (context: never) => void) => {
    const calls: unknown[] = []
    // Stands in for a canvas and logs method calls and property writes in one list, so their order
    // is compared too.
    const context = new Proxy(
      {},
      {
        get:
          (_target, name) =>
          (...args: unknown[]) =>
            void calls.push([name, ...args]),
        // A set trap must return a true value, or the write throws in strict code; push returns
        // the new length, which is above zero here.
        set: (_target, name, value) => calls.push([name, value]) > 0,
      },
    )
    draw(context as never)
    return calls
  }
  // The script only declares functions, so the added return hands the drawing function out.
  const inPage = new Function(`${ANNOTATION_CANVAS_SCRIPT}; return zephynDrawAnnotationStrokes`)()
  const inApp = drawn((context) => drawAnnotationStrokes(context, strokes, 4000, 3000))
  expect(drawn((context) => inPage(context, strokes, 4000, 3000))).toEqual(inApp)
  expect(inApp).toContainEqual(['lineWidth', 27])
  // The dot is at 0.5 × 10 and 0.5 × 20, with the same tenth of a pixel to the side as on the
  // canvas.
  expect(annotationStrokeToSvgPath(dot(0.5, 0.5), 10, 20)).toBe('M 5.0 10.0 L 5.1 10.0')
})

// By the formula in the page script, 1080 × 2400 gives 5.4 from the short side, rounded to 5. For
// 300 × 5000 the short side gives 1.5 and the long side 9.6, capped at 0.02 × 300 = 6, which beats
// the minimum of 4.
test.each([
  [1000, 1000, 5],
  [4000, 3000, 15],
  [1080, 2400, 5],
  [100, 100, 4],
  [300, 5000, 6],
])('marks on %i × %i pixels are %i wide', (width, height, expected) =>
  expect(annotationStrokeWidth(width, height)).toBe(expected),
)

test('marks that lie together are one region, and the largest few are told from top to bottom', () => {
  // The ends, 0.03 apart, are beyond the merging gap and join through the dots between them.
  const chain = [0, 0.01, 0.02, 0.03].map((offset) => dot(0.5 + offset, 0.5))
  expect(summarizeAnnotationRegions(chain)).toEqual([{ x0: 0.5, y0: 0.5, x1: 0.53, y1: 0.5 }])
  // Seven boxes of equal height, 0.01 to 0.07 wide and listed from the bottom up. The narrowest,
  // at y 0.9, is the one too many.
  const apart = Array.from({ length: 7 }, (_, at) => stroke([0.1, 0.9 - at / 10], [0.11 + at / 100, 0.91 - at / 10]))
  expect(summarizeAnnotationRegions(apart).map(({ y0 }) => y0)).toEqual([0.3, 0.4, 0.5, 0.6, 0.7, 0.8])
  // The first box is turned round and the second has a text for a bound, so nothing usable is
  // left.
  expect(
    sanitizeAnnotationRegions([
      { x0: 1, y0: 0, x1: 0, y1: 1 },
      { x0: 0.125, y0: 0, x1: 1.2, y1: '1' },
    ]),
  ).toBeUndefined()
})

describe('what is done to a picture before it goes up', () => {
  // The longer side is what comes down to 2048, so the portrait row sets a height. The two JPEG
  // rows of 1200 × 900 differ in bytes alone: the heavier is compressed again at its own size.
  test.each([
    ['image/jpeg', 3_000_000, 4032, 3024, { resize: { width: 2048 }, format: 'jpeg', compress: 0.8 }],
    ['image/jpeg', 300_000, 1200, 900, null],
    ['image/jpeg', 500_000, 1200, 900, { resize: null, format: 'jpeg', compress: 0.8 }],
    ['image/png', 5_000_000, 1000, 1000, null],
    ['image/webp', 5_000_000, 3000, 4000, { resize: { height: 2048 }, format: 'png', compress: 1 }],
    ['image/gif', 5_000_000, 4000, 4000, null],
  ])('%s of %i bytes, %i × %i', (mimeType, size, width, height, plan) =>
    expect(planMobileImageUploadPreprocess({ mimeType, size, width, height })).toEqual(plan),
  )

  // The picture shrinks to a height of 2048, while strokeSpace still holds 2000 × 3000 as the
  // measure for the marks.
  test('marks are as wide as on the picture before it shrank', () => {
    const heic = { mimeType: 'IMAGE/HEIC', naturalWidth: 2000, naturalHeight: 3000, platformOS: 'android' }
    const strokeSpace = { width: 2000, height: 3000 }
    expect(planAnnotationBurnSource(heic)).toEqual({
      resize: { height: 2048 },
      format: 'jpeg',
      compress: 0.92,
      strokeSpace,
    })
    expect(planAnnotationBurnSource({ ...heic, mimeType: 'image/png', naturalHeight: 800 })).toBeNull()
    // Scaled to a height of 4096, the width would be 0.46 and round to nothing, so it is held at
    // 1.
    expect(annotationBurnCanvasSize(1, 9000)).toEqual({ width: 1, height: 4096 })
  })

  // The last row is the WebP one cut short by a byte, which is no longer enough to name a type.
  test.each([
    ['image/png', '89504e470d0a1a0a'],
    ['image/jpeg', 'ffd8ffe0'],
    ['image/gif', '474946383961'],
    ['image/webp', '524946460000000057454250'],
    [null, '5249464600000000574542'],
  ])('%s is known by its first bytes', (type, hex) =>
    expect(sniffImageMimeFromBase64(Buffer.from(hex, 'hex').toString('base64'))).toBe(type),
  )

  // A success without a picture is treated like nonsense, whereas a failure without a reason is
  // still reported.
  test.each([
    ['{"ready":true,"id":"a"}', { ready: true }],
    ['{"id":"a","ok":true}', null],
    ['{"id":"a","ok":false}', { id: 'a', ok: false, error: 'unknown' }],
    ['nonsense', null],
  ])('the page says %s', (text, message) => expect(parseAnnotationBurnInMessage(text)).toEqual(message))
})
