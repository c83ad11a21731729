import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { PictureView, Point } from './picture-view'

type Button = 0 | 1 | 2
const PAD_SPEED = 1.6

/** The computer's pointer, as this hand moves it. Its place counts in parts of the picture. */
export class ScreenPointer implements Point {
  x = 0.5
  y = 0.5
  private readonly view: PictureView
  private readonly send: (events: DesktopInput[]) => void
  private readonly pressed = new Set<Button>()

  constructor(view: PictureView, send: (events: DesktopInput[]) => void) {
    this.view = view
    this.send = send
  }

  /** A button is down that something else than the moving finger holds. */
  get isHeld(): boolean {
    return this.pressed.size > 0
  }

  /** To what lies at this place of the page. */
  put(at: Point): void {
    Object.assign(this, this.view.partAt(at))
  }
  moveTo(at: Point): void {
    this.put(at)
    this.send([this.move()])
  }
  moveBy(by: Point): void {
    const place = this.view.placeOf(this)
    this.moveTo({ x: place.x + by.x, y: place.y + by.y })
  }
  /** From a touchpad, which is smaller than the screen. */
  push(dx: number, dy: number): void {
    this.moveBy({ x: dx * PAD_SPEED, y: dy * PAD_SPEED })
  }

  press(button: Button, down: boolean): void {
    if (down) this.pressed.add(button)
    else if (!this.pressed.delete(button)) return
    this.send([...(down ? [this.move()] : []), { kind: 'button', x: this.x, y: this.y, button, down }])
  }
  click(button: Button): void {
    this.press(button, true)
    this.press(button, false)
  }
  scroll(dx: number, dy: number): void {
    const bounded = (value: number) => Math.max(-2000, Math.min(2000, value))
    this.send([{ kind: 'scroll', dx: bounded(dx), dy: bounded(dy) }])
  }
  /** The computer holds nothing any more. */
  forget(): void {
    this.pressed.clear()
  }

  private move(): DesktopInput {
    return { kind: 'move', x: this.x, y: this.y }
  }
}
