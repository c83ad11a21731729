/*
 * Draws a row of bars and turns a press into a note on the speaker it was given. A press counts
 * for the column it falls in, at whatever height, measured by the width of the last `draw`.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import type { App, Point } from './app.ts'
import type { Speaker } from './speaker.ts'

const NOTES = [523.25, 587.33, 659.25, 783.99, 880]

/** Something to hear: each bar rings when it is touched. */
export class WindChimes implements App {
  readonly name = 'Wind Chimes'
  readonly title = 'Wind chimes'
  private readonly speaker: Speaker
  private width = 400
  private rung = -1

  constructor(speaker: Speaker) {
    this.speaker = speaker
  }

  draw(context: SKRSContext2D, width: number, height: number): void {
    this.width = width
    context.fillStyle = '#eef3f0'
    context.fillRect(0, 0, width, height)
    const step = width / NOTES.length
    for (const [at] of NOTES.entries()) {
      context.fillStyle = at === this.rung ? '#2f7d55' : '#8fb3a2'
      context.fillRect(at * step + step * 0.3, 0, step * 0.4, height * (0.9 - at * 0.1))
    }
  }
  press({ x }: Point): void {
    // With a width of 400, x = 170 gives 2.125, so bar 2 rings at 659.25; the clamp keeps x = 400
    // on the last bar.
    this.rung = Math.max(0, Math.min(NOTES.length - 1, Math.floor((x / this.width) * NOTES.length)))
    this.speaker.ring(NOTES[this.rung] as number)
  }
}
