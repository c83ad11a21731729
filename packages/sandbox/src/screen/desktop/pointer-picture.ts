/*
 * Draws an arrow whose tip is the point it is given, either into a larger picture or alone as a
 * base64 PNG.
 */
import { createCanvas, type SKRSContext2D } from '@napi-rs/canvas'

const SIDE = 24

export function drawPointer(context: SKRSContext2D, x: number, y: number): void {
  context.save()
  context.translate(x, y)
  context.beginPath()
  for (const [at, [px, py]] of [
    [0, 0],
    [0, 17],
    [4, 13],
    [7, 20],
    [10, 19],
    [7, 12],
    [12, 12],
  ].entries())
    if (at === 0) context.moveTo(px as number, py as number)
    else context.lineTo(px as number, py as number)
  context.closePath()
  context.fillStyle = '#111111'
  context.strokeStyle = '#ffffff'
  context.lineWidth = 1.5
  context.fill()
  context.stroke()
  context.restore()
}

/** Alone, for viewers that draw it themselves. */
export function pointerPicture() {
  const canvas = createCanvas(SIDE, SIDE)
  // The offset of 1 leaves room for outline above and left of the tip; hotX and hotY repeat it, so
  // a viewer can put the tip on the pointer's position.
  drawPointer(canvas.getContext('2d'), 1, 1)
  return { width: SIDE, height: SIDE, hotX: 1, hotY: 1, png: canvas.toBuffer('image/png').toString('base64') }
}
