/*
 * Paints a scrollable list of 365 days, each with a chore and a box to tick. draw, press and
 * scroll share the scroll offset, and scroll relies on the height that draw saw last.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import { type App, type Point, SANS } from './app.ts'

const ROW = 44
const CHORES = ['Sow spinach', 'Prune the apple tree', 'Water the basil', 'Turn the compost', 'Mend the fence', 'Rest']

/** A page that is longer than its window, with something to tick. */
export class Almanac implements App {
  readonly name = 'Almanac'
  readonly title: string
  private readonly done = new Set<number>()
  private scrolled = 0
  private height = 300

  constructor(title: string) {
    this.title = title
  }

  draw(context: SKRSContext2D, width: number, height: number): void {
    this.height = height
    context.fillStyle = '#f5f1f8'
    context.fillRect(0, 0, width, height)
    context.textBaseline = 'middle'
    context.font = `15px ${SANS}`
    // Only visible rows are painted. Scrolled by 100, it starts with floor(100 / 44) = 2, whose
    // middle lies at 10.
    for (let day = Math.floor(this.scrolled / ROW); day * ROW - this.scrolled < height && day < 365; day++) {
      const middle = day * ROW - this.scrolled + ROW / 2
      context.fillStyle = this.done.has(day) ? '#2f7d55' : '#ffffff'
      context.strokeStyle = '#747078'
      context.fillRect(16, middle - 9, 18, 18)
      context.strokeRect(16, middle - 9, 18, 18)
      context.fillStyle = '#262626'
      context.fillText(`Day ${day + 1}: ${CHORES[day % CHORES.length]}`, 48, middle)
    }
  }
  press({ y }: Point): void {
    const day = Math.floor((y + this.scrolled) / ROW)
    // delete returns false when the day wasn't ticked, so a press toggles it.
    if (!this.done.delete(day)) this.done.add(day)
  }
  scroll(dy: number): void {
    // At height 300 the offset ends at 16060 - 300 = 15760.
    this.scrolled = Math.max(0, Math.min(this.scrolled + dy, 365 * ROW - this.height))
  }
  key(code: string): void {
    const pages = { PageDown: 1, PageUp: -1 }[code]
    // One row less than a page, so a row stays in view.
    if (pages) this.scroll(pages * (this.height - ROW))
  }
}
