/*
 * Checks the zoom arithmetic on a wide picture in a tall page. `placeOf` maps picture points to
 * page points, so a test can follow one point through a zoom.
 */
import { expect, test } from 'vitest'
import { doubleTapZoom, MAX_SCALE, settledZoom, zoomAbout } from './zoom-rules'

const page = { width: 400, height: 800 }
const displayed = { width: 400, height: 300 }
const rest = { scale: 1, x: 0, y: 0 }
/** Where a point of the picture, told from its middle, lies on the page. */
const placeOf = (zoom: typeof rest, point: { x: number; y: number }) => ({
  x: point.x * zoom.scale + zoom.x,
  y: point.y * zoom.scale + zoom.y,
})

test('what lies under the fingers stays there, also when the picture became too large', () => {
  const focal = { x: 80, y: -40 }
  const pinched = zoomAbout({ scale: 2, x: 10, y: 5 }, 3, focal)
  // Undoes `placeOf` for the starting zoom: (80 - 10) / 2 = 35 and (-40 - 5) / 2 = -22.5.
  const leaf = { x: (focal.x - 10) / 2, y: (focal.y - 5) / 2 }
  expect(placeOf(pinched, leaf)).toEqual({ x: expect.closeTo(focal.x), y: expect.closeTo(focal.y) })
  const settled = settledZoom(zoomAbout(rest, MAX_SCALE * 1.3, focal), focal, page, displayed)
  expect(settled.scale).toBe(MAX_SCALE)
  expect(placeOf(settled, focal)).toEqual({ x: expect.closeTo(focal.x), y: expect.closeTo(focal.y) })
})

test('a picture comes to rest whole, or with no more of its ground in sight than it must', () => {
  expect(settledZoom({ scale: 0.8, x: 30, y: 30 }, rest, page, displayed)).toEqual(rest)
  // Width 400 * 2 overhangs the page by 200 a side, so x stops there; height 600 still fits within
  // 800, so y returns to 0.
  expect(settledZoom({ scale: 2, x: 900, y: 90 }, rest, page, displayed)).toEqual({ scale: 2, x: 200, y: 0 })
  const zoomed = doubleTapZoom(rest, { x: 200, y: 0 }, page, displayed)
  // 200 - 200 * 2.5 = -300, exactly the bound (1000 - 400) / 2.
  expect(zoomed).toEqual({ scale: 2.5, x: -300, y: 0 })
  expect(doubleTapZoom(zoomed, { x: 0, y: 0 }, page, displayed)).toEqual(rest)
})
