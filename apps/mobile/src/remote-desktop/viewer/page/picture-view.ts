/**
 * Fits a picture into a stage element and converts between page positions and fractions of the
 * picture. Zoom, fill mode and the picture point at the stage's middle are the state, from which
 * `scale` and `frame` derive the geometry on demand. Changes to that state end in `place`, which
 * bounds the middle, restyles the layers and then calls `moved`.
 */
export interface Point {
  x: number
  y: number
}

const MAX_ZOOM = 6
const within = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value))

/** Where the computer's picture lies in the page, and what of it is under a finger. */
export class PictureView {
  private readonly stage: HTMLElement
  private readonly layers: HTMLElement[]
  private size = { width: 1280, height: 800 }
  private zoom = 1
  private fills = false
  /** Of the stage's middle, in parts of the picture. */
  private middle: Point = { x: 0.5, y: 0.5 }
  private readonly moved: () => void

  constructor(stage: HTMLElement, layers: HTMLElement[], moved: () => void) {
    this.stage = stage
    this.layers = layers
    this.moved = moved
    new ResizeObserver(() => this.place()).observe(stage)
  }

  resize(width: number, height: number): void {
    this.size = { width, height }
    this.zoom = 1
    this.place()
  }

  hasShape(width: number, height: number): boolean {
    return Math.abs(width / height - this.size.width / this.size.height) < 0.01
  }
  /** Over the whole page, whatever is cut off; or all of it, whatever room is left. */
  fill(fills: boolean): void {
    this.fills = fills
    this.zoom = 1
    this.place()
  }

  get scale(): number {
    const { clientWidth, clientHeight } = this.stage
    const sides = [clientWidth / this.size.width, clientHeight / this.size.height]
    // The smaller ratio shows the whole picture, the larger covers the stage: 1280x800 on a
    // 640x800 stage gives 0.5 or 1. A stage without size gives 0, which becomes 1 so that partAt
    // and pan don't divide by a zero width or height.
    return (this.fills ? Math.max(...sides) : Math.min(...sides)) * this.zoom || 1
  }

  /** The picture's part at a place of the page; outside it, the nearest. */
  partAt({ x, y }: Point): Point {
    const { left, top, width, height } = this.frame()
    return { x: within((x - left) / width, 0, 1), y: within((y - top) / height, 0, 1) }
  }
  placeOf({ x, y }: Point): Point {
    const { left, top, width, height } = this.frame()
    return { x: left + x * width, y: top + y * height }
  }

  pan(dx: number, dy: number): void {
    const { width, height } = this.frame()
    // Dragging right uncovers what lies further left, so the middle moves against the finger.
    this.middle = { x: this.middle.x - dx / width, y: this.middle.y - dy / height }
    this.place()
  }
  /** What lies under `at` stays there. */
  zoomBy(factor: number, at: Point): void {
    // Taken before the zoom changes. Afterwards the same part's new place is compared with `at`
    // and the difference is panned away, as far as the bounds in place allow.
    const under = this.partAt(at)
    this.zoom = within(this.zoom * factor, 1, MAX_ZOOM)
    this.place()
    const now = this.placeOf(under)
    this.pan(at.x - now.x, at.y - now.y)
  }

  place(): void {
    const { clientWidth, clientHeight } = this.stage
    const [width, height] = [this.size.width * this.scale, this.size.height * this.scale]
    // A side that fits is centred; a longer one moves only until its edge meets the stage's. With
    // room 400 and side 1000 the middle stays between 0.2 and 0.8.
    const bounded = (middle: number, room: number, side: number) =>
      side <= room ? 0.5 : within(middle, room / 2 / side, 1 - room / 2 / side)
    this.middle = {
      x: bounded(this.middle.x, clientWidth, width),
      y: bounded(this.middle.y, clientHeight, height),
    }
    const { left, top } = this.frame()
    for (const { style } of this.layers) {
      style.width = `${this.size.width}px`
      style.height = `${this.size.height}px`
      style.transform = `translate(${left}px, ${top}px) scale(${this.scale})`
    }
    this.moved()
  }

  private frame() {
    const { clientWidth, clientHeight } = this.stage
    const [width, height] = [this.size.width * this.scale, this.size.height * this.scale]
    return {
      width,
      height,
      left: clientWidth / 2 - this.middle.x * width,
      top: clientHeight / 2 - this.middle.y * height,
    }
  }
}
