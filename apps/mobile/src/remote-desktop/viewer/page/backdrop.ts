/**
 * Paints the picture's source onto a canvas around it, at once when shown and then once a second
 * until hidden; while hidden, a paint draws nothing.
 */
const PAINT_MS = 1_000

/** The picture's own colours around it, where it leaves room. */
export class Backdrop {
  private readonly place: HTMLElement
  private readonly canvas: HTMLCanvasElement
  private readonly source: () => CanvasImageSource | null
  private timer: number | undefined

  constructor(place: HTMLElement, source: () => CanvasImageSource | null) {
    this.place = place
    this.canvas = place.querySelector('canvas') as HTMLCanvasElement
    this.source = source
  }

  show(isShown: boolean): void {
    // Clearing first keeps a repeated show(true) from leaving a second interval running beside the
    // new one.
    clearInterval(this.timer)
    this.place.hidden = !isShown
    if (!isShown) return
    this.timer = window.setInterval(() => this.paint(), PAINT_MS)
    this.paint()
  }

  paint(): void {
    const source = this.place.hidden ? null : this.source()
    const { width, height } = this.canvas
    if (source) this.canvas.getContext('2d')?.drawImage(source, 0, 0, width, height)
  }
}
