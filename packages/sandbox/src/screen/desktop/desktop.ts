/*
 * Turns remote input into actions on simulated windows and paints the result. input takes every
 * event, moves the pointer and passes the event on to click, drag, press or type, which reach the
 * lock screen, the menu or a window. Held keys and buttons, the open menu and the grip on a window
 * are kept between events. draw only reads this state, and revision tells when a new picture is
 * due.
 */
import { join } from 'node:path'
import type { SKRSContext2D } from '@napi-rs/canvas'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import { Almanac } from './almanac.ts'
import { type Point, SANS } from './app.ts'
import { DesktopClipboard } from './clipboard.ts'
import { LockScreen } from './lock-screen.ts'
import { Speaker } from './speaker.ts'
import { TextEditor } from './text-editor.ts'
import { typedLetter } from './typed-letter.ts'
import { WindChimes } from './wind-chimes.ts'
import { type AppWindow, drawWindow, inContent, partOf, Windows } from './windows.ts'

export interface Display {
  id: string
  name: string
  width: number
  height: number
}

const MENU_ROW = 40
const MENU_WIDTH = 220
const LEFT = 0
const RIGHT = 2

/**
 * x and y are the top left corner on its display; the rows follow downwards, 40 high each.
 */
interface Menu extends Point {
  displayId: string
  entries: [label: string, run: () => void][]
}

/** A small desktop that lives in memory: windows, a text editor, a menu, a pointer and a keyboard. */
export class Desktop {
  readonly clipboard = new DesktopClipboard()
  readonly windows = new Windows()
  readonly speaker = new Speaker()
  /** Who stands before the display sees nothing of what is done. */
  isCovered = false
  readonly lockScreen: LockScreen
  /**
   * Fractions of the display from 0 to 1, not pixels: 0.5 on a width of 1200 is 600.
   */
  readonly pointer = { displayId: 'main', x: 0.5, y: 0.5 }
  /** Another number after everything that changes the picture. */
  revision = 0
  private readonly keys = new Set<string>()
  private readonly buttons = new Set<number>()
  private readonly folder: string
  private menu: Menu | null = null
  /**
   * What the pressed button holds. With from, the window itself moves, and from is where in it the
   * pointer took hold; with null, the drag belongs to the app inside.
   */
  private grip: { window: AppWindow; from: Point | null } | null = null

  constructor(folder: string, password: string) {
    this.folder = folder
    this.lockScreen = new LockScreen(password)
    this.windows.open('main', { x: 60, y: 60, width: 560, height: 620 }, new Almanac('Garden almanac'))
    this.windows.open('main', { x: 700, y: 630, width: 480, height: 150 }, new WindChimes(this.speaker))
    this.openNote('Notes.txt', 560, 140)
    this.windows.open('second', { x: 80, y: 80, width: 640, height: 520 }, new Almanac('Orchard almanac'))
  }

  held(): string[] {
    return [...this.keys, ...[...this.buttons].map((button) => `button ${button}`)]
  }

  input(display: Display, event: DesktopInput): void {
    // Raised for every event, even one that changes nothing; a picture too many does no harm.
    this.revision += 1
    if (event.kind === 'move' || event.kind === 'button') {
      Object.assign(this.pointer, { displayId: display.id, x: event.x, y: event.y })
      const at = { x: event.x * display.width, y: event.y * display.height }
      if (event.kind === 'move') this.drag(at)
      else this.click(display.id, at, event.button, event.down)
    } else if (event.kind === 'scroll') {
      // A scroll event brings no place of its own, so the last place of the pointer counts.
      const at = { x: this.pointer.x * display.width, y: this.pointer.y * display.height }
      if (!this.lockScreen.isLocked) this.windows.at(display.id, at)?.app.scroll?.(event.dy)
    } else if (event.kind === 'key') this.press(display.id, event.code, event.down)
    else if (event.kind === 'text') this.type(display.id, event.text)
    else if (event.kind === 'release') {
      // Forgets what is held, for when the matching "up" events will not come.
      this.keys.clear()
      this.buttons.clear()
      this.grip = null
    }
  }

  draw(context: SKRSContext2D, { id, width, height }: Display): void {
    if (this.lockScreen.isLocked) {
      this.lockScreen.draw(context, width, height)
      return
    }
    const sky = context.createLinearGradient(0, 0, 0, height)
    sky.addColorStop(0, '#9cc3b2')
    sky.addColorStop(1, '#5d8a74')
    context.fillStyle = sky
    context.fillRect(0, 0, width, height)
    const front = this.windows.front(id)
    for (const window of this.windows.on(id)) drawWindow(context, window, window === front)
    this.drawMenu(context, id)
  }

  /** No window is left outside a display that became smaller. */
  gather({ id, width, height }: Display): void {
    // With a display 800 wide, a window at x 700 and 480 wide moves to 320. At least 100 of the
    // height stays below its top edge, so its bar can still be reached.
    this.revision += 1
    for (const window of this.windows.on(id)) {
      window.width = Math.min(window.width, width - 40)
      window.x = Math.max(0, Math.min(window.x, width - window.width))
      window.y = Math.max(0, Math.min(window.y, height - 100))
    }
  }

  lock(): void {
    this.revision += 1
    this.lockScreen.lock()
    // An open menu must not be waiting when the screen is unlocked.
    this.menu = null
  }

  private openNote(title: string, x: number, y: number): void {
    const editor = new TextEditor(title, join(this.folder, title), this.clipboard)
    this.windows.open('main', { x, y, width: 600, height: 460 }, editor)
  }

  private click(displayId: string, at: Point, button: number, down: boolean): void {
    if (!down) {
      this.buttons.delete(button)
      // Letting go of any button ends the grip.
      this.grip = null
      return
    }
    this.buttons.add(button)
    // The button still counts as held, but no window or menu gets the click.
    if (this.lockScreen.isLocked) return
    const { menu } = this
    // Taken away before anything else, since a click with an open menu closes it, wherever it
    // lands.
    this.menu = null
    if (menu) {
      // With the menu at y 200, a click at 285 gives floor(85 / 40) = 2, the third entry. Above or
      // below the menu there is no such row, and nothing runs.
      const row = Math.floor((at.y - menu.y) / MENU_ROW)
      if (at.x >= menu.x && at.x < menu.x + MENU_WIDTH) menu.entries[row]?.[1]()
      return
    }
    const window = this.windows.at(displayId, at)
    // Raised for any button, so that the window also is in front when its menu entries run.
    if (window) this.windows.raise(window)
    if (button === RIGHT) this.menu = { displayId, ...at, entries: this.menuEntries(window) }
    if (button !== LEFT || !window) return
    const part = partOf(window, at)
    if (part === 'close') this.windows.close(window)
    else if (part === 'bar') this.grip = { window, from: { x: at.x - window.x, y: at.y - window.y } }
    else {
      window.app.press?.(inContent(window, at))
      this.grip = { window, from: null }
    }
  }

  private drag(at: Point): void {
    if (!this.grip) return
    const { window, from } = this.grip
    // The offset taken at the press keeps the window from jumping: held at 30 from its left edge
    // and dragged to 400, it lies at 370.
    if (from) Object.assign(window, { x: at.x - from.x, y: at.y - from.y })
    else window.app.drag?.(inContent(window, at))
  }

  private press(displayId: string, code: string, down: boolean): void {
    if (!down) {
      this.keys.delete(code)
      return
    }
    // Added first, so that a modifier counts from its own press on.
    this.keys.add(code)
    const shift = this.keys.has('ShiftLeft')
    const command = this.keys.has('ControlLeft') || this.keys.has('MetaLeft')
    // With a command key held, no letter is typed: Control and KeyA reach the app as an order
    // instead of writing an "a".
    const letter = command ? null : typedLetter(code, shift)
    if (letter !== null) this.type(displayId, letter)
    else if (this.lockScreen.isLocked) this.lockScreen.key(code)
    else if (command && code === 'KeyL') this.lock()
    else this.windows.front(displayId)?.app.key?.(code, { shift, command })
  }

  private type(displayId: string, text: string): void {
    if (this.lockScreen.isLocked) this.lockScreen.type(text)
    else this.windows.front(displayId)?.app.type?.(text)
  }

  private menuEntries(window: AppWindow | undefined): Menu['entries'] {
    // Runs an entry as if its shortcut had been pressed; without a window it does nothing.
    const order = (code: string) => () => window?.app.key?.(code, { shift: false, command: true })
    return [
      ['Select all', order('KeyA')],
      ['Copy', order('KeyC')],
      ['Paste', order('KeyV')],
      ['New note', () => this.openNote(`Note ${this.windows.all().length}.txt`, 200, 100)],
      ['Lock the screen', () => this.lock()],
    ]
  }
  /** In the middle, without anything that it would be about. */
  openMenu({ id, width, height }: Display): void {
    this.revision += 1
    // Keeps the last two entries, which need no window. This rests on the order in menuEntries:
    // what is added at its end would push one of them out here.
    const entries = this.menuEntries(undefined).slice(-2)
    if (!this.lockScreen.isLocked) this.menu = { displayId: id, x: (width - MENU_WIDTH) / 2, y: height / 3, entries }
  }
  drawMenu(context: SKRSContext2D, displayId: string): void {
    if (this.menu?.displayId !== displayId) return
    const { x, y, entries } = this.menu
    context.fillStyle = '#ffffff'
    context.fillRect(x, y, MENU_WIDTH, MENU_ROW * entries.length)
    context.fillStyle = '#262626'
    context.font = `15px ${SANS}`
    context.textBaseline = 'middle'
    // The half row puts the label in the middle: the first lies 20 below the top, the second 60.
    for (const [at, [label]] of entries.entries()) context.fillText(label, x + 16, y + MENU_ROW * (at + 0.5))
  }
}
