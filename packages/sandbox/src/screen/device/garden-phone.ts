/*
 * Simulates a phone: `input` changes its state from buttons, text, keys and touches, and `draw`
 * paints that state from scratch. Touches come as fractions of the screen and are turned into
 * pixels; `follow` then tells a drag, which scrolls, from a tap, which `tap` maps to a row.
 * `drawRow` and `tap` use the same row height and scroll offset, so what is hit is what is seen.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import type { DeviceScreen, ScreenSize } from 'computer/remote-desktop/host-screen'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import { type Point, SANS } from '../desktop/app.ts'

/**
 * How far, in pixels, a finger may stray from where it began and still count as tapping.
 */
const SLACK = 12
const TOP = 90
const ROW = 84
const BEDS = 40
const APPS = ['Watering', 'Notes'] as const
type Shown = 'Home' | 'Recent apps' | 'Off' | (typeof APPS)[number]

const BUTTONS = [
  ...[
    { id: 'home', label: 'Home' },
    { id: 'back', label: 'Back' },
    { id: 'recents', label: 'Recent apps' },
  ],
  ...[
    { id: 'lock', label: 'Lock' },
    { id: 'volume-down', label: 'Quieter' },
    { id: 'volume-up', label: 'Louder' },
  ],
  ...[
    { id: 'rotate-left', label: 'Turn left' },
    { id: 'rotate-right', label: 'Turn right' },
  ],
  ...[
    { id: 'posture-closed', label: 'Closed' },
    { id: 'posture-open', label: 'Open' },
    { id: 'posture-flat', label: 'Flat' },
  ],
]

/** A foldable phone on the bench: two small apps, worked by fingers, buttons and typed text. */
export class GardenPhone {
  readonly description: DeviceScreen = {
    ...{ id: 'garden-phone', name: 'Garden phone', platform: 'android', keyboard: true, buttons: BUTTONS },
  }
  revision = 0
  shown: Shown = 'Home'
  note = ''
  private readonly watered = new Set<number>()
  private isOpen = false
  private isTurned = false
  private volume = 3
  private scrolled = 0
  private finger: { id: number; from: Point; last: Point; hasMoved: boolean } | null = null

  /**
   * Opening doubles the width and turning swaps the sides, so closed and turned gives 1170 by 540.
   * Touches are scaled by this size as well.
   */
  get size(): ScreenSize {
    const [width, height] = this.isOpen ? [1080, 1170] : [540, 1170]
    return this.isTurned ? { width: height, height: width } : { width, height }
  }

  input(event: DesktopInput): void {
    this.revision += 1
    if (event.kind === 'press') this.press(event.button)
    else if (event.kind === 'text' && this.shown === 'Notes') this.note += event.text
    else if (event.kind === 'key' && event.code === 'Backspace' && event.down) this.note = this.note.slice(0, -1)
    else if (event.kind === 'release') this.finger = null
    else if (event.kind === 'touch')
      for (const { id, x, y, phase } of event.touches) {
        const at = { x: x * this.size.width, y: y * this.size.height }
        // One finger is followed at a time: while it is down, `??=` ignores another that begins,
        // and the moves of that other fail the id check.
        if (phase === 'began') this.finger ??= { id, from: at, last: at, hasMoved: false }
        else if (this.finger?.id === id) this.follow(at, phase)
      }
  }

  draw(context: SKRSContext2D): void {
    const { width, height } = this.size
    context.textBaseline = 'middle'
    context.fillStyle = this.shown === 'Off' ? '#000000' : '#f4f7f5'
    context.fillRect(0, 0, width, height)
    if (this.shown === 'Off') return
    context.fillStyle = '#262626'
    if (this.shown === 'Watering')
      for (let bed = 0; bed < BEDS; bed++) this.drawRow(context, bed, `Bed ${bed + 1}`, this.watered.has(bed))
    else if (this.shown === 'Notes') {
      context.font = `28px ${SANS}`
      context.fillText(this.note || 'Write something', 32, TOP + ROW / 2)
    } else for (const [at, app] of APPS.entries()) this.drawRow(context, at, app, false)
    // The header is painted after the rows, so that scrolled rows vanish under it.
    context.fillStyle = '#3b5a4a'
    context.fillRect(0, 0, width, TOP)
    context.fillStyle = '#ffffff'
    context.font = `30px ${SANS}`
    context.fillText(this.shown, 32, TOP / 2)
    context.fillText('▮'.repeat(this.volume), width - 190, TOP / 2)
  }

  private press(button: string): void {
    const opens: Record<string, Shown> = { home: 'Home', back: 'Home', recents: 'Recent apps', lock: 'Off' }
    // The lock button wakes a dark phone to Home, not to the app it showed before.
    if (button === 'lock' && this.shown === 'Off') this.shown = 'Home'
    else this.shown = opens[button] ?? this.shown
    if (button.startsWith('rotate-')) this.isTurned = !this.isTurned
    if (button.startsWith('posture-')) this.isOpen = button !== 'posture-closed'
    if (button.startsWith('volume-'))
      this.volume = Math.max(0, Math.min(6, this.volume + (button.endsWith('up') ? 1 : -1)))
  }

  private follow(at: Point, phase: string): void {
    const { finger } = this
    if (!finger) return
    // Once set, this stays, so a finger that returns to its start still does not tap.
    if (Math.hypot(at.x - finger.from.x, at.y - finger.from.y) > SLACK) finger.hasMoved = true
    // Dragging up from 500 to 470 scrolls 30 further. The offset stays between 0 and 40 * 84 - 600
    // = 2760.
    if (finger.hasMoved) this.scrolled = Math.max(0, Math.min(BEDS * ROW - 600, this.scrolled + finger.last.y - at.y))
    // Must come after the scrolling, which needs the distance from the previous point.
    finger.last = at
    if (phase !== 'ended' && phase !== 'cancelled') return
    this.finger = null
    // A cancelled touch is forgotten without a tap.
    if (phase === 'ended' && !finger.hasMoved) this.tap(at)
  }

  private tap({ y }: Point): void {
    // Undoes the placing in `drawRow`: in Watering with 84 scrolled, y = 300 gives (300 - 90 + 84)
    // / 84 = 3.5, so row 3, labelled Bed 4.
    const row = Math.floor((y - TOP + (this.shown === 'Watering' ? this.scrolled : 0)) / ROW)
    if (this.shown === 'Watering') {
      // `delete` tells whether the bed was in the set, so one tap marks it and the next takes the
      // mark back.
      if (!this.watered.delete(row)) this.watered.add(row)
    } else if (this.shown !== 'Notes') this.shown = APPS[row] ?? this.shown
  }

  private drawRow(context: SKRSContext2D, at: number, text: string, isDone: boolean): void {
    const y = TOP + at * ROW - (this.shown === 'Watering' ? this.scrolled : 0)
    context.fillStyle = isDone ? '#cfe3d8' : '#ffffff'
    context.fillRect(16, y + 6, this.size.width - 32, ROW - 12)
    context.fillStyle = '#262626'
    context.font = `28px ${SANS}`
    context.fillText(isDone ? `✓ ${text}` : text, 40, y + ROW / 2)
  }
}
