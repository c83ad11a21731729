/*
 * Keeps the open windows in one list whose order is their depth, and draws and hit-tests them.
 * `on` narrows the list to a display and the current workspace; `front` and `at` search that from
 * the end, so they find no hidden window. `partOf` and `inContent` split a window by the same bar
 * height that `drawWindow` paints.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import { type App, type Point, SANS } from './app.ts'

const BAR = 36
const CLOSE = 36

export interface AppWindow {
  id: string
  displayId: string
  x: number
  y: number
  width: number
  height: number
  app: App
  hidden: boolean
  workspace: number
}

const isIn = ({ x, y, width, height }: AppWindow, at: Point) =>
  at.x >= x && at.x < x + width && at.y >= y && at.y < y + height

/** The windows of all displays, the one in front last. */
export class Windows {
  private list: AppWindow[] = []
  private opened = 0
  private workspace = 0

  open(displayId: string, place: Pick<AppWindow, 'x' | 'y' | 'width' | 'height'>, app: App): void {
    this.opened += 1
    // The count only grows, so a closed window's id does not come back; the first is 0xa01.
    const id = `0x${(0xa00 + this.opened).toString(16)}`
    this.list.push({ ...place, displayId, app, hidden: false, workspace: this.workspace, id })
  }
  /** There are two of them, side by side. */
  changeWorkspace(by: 1 | -1): void {
    this.workspace = Math.max(0, Math.min(1, this.workspace + by))
  }
  all(): readonly AppWindow[] {
    // The front window comes first here, the opposite of `on`.
    return this.list.toReversed()
  }
  on(displayId: string): AppWindow[] {
    const isHere = ({ hidden, workspace }: AppWindow) => !hidden && workspace === this.workspace
    return this.list.filter((window) => window.displayId === displayId && isHere(window))
  }
  front(displayId: string): AppWindow | undefined {
    return this.on(displayId).at(-1)
  }
  at(displayId: string, place: Point): AppWindow | undefined {
    return this.on(displayId).findLast((window) => isIn(window, place))
  }
  raise(window: AppWindow): void {
    window.hidden = false
    // The window may lie in the other workspace, where it would stay out of sight without this
    // switch.
    this.workspace = window.workspace
    this.list = [...this.list.filter((other) => other !== window), window]
  }
  close(window: AppWindow): void {
    this.list = this.list.filter((other) => other !== window)
  }
  hideAll(): void {
    for (const window of this.list) window.hidden = true
  }
}

export type WindowPart = 'close' | 'bar' | 'content'
/**
 * Expects a point already inside the window, since the outer edges are not checked. In a window at
 * 100, 50 that is 400 wide, y = 80 lies in the bar, and from x = 464 on it is the close button.
 */
export function partOf(window: AppWindow, at: Point): WindowPart {
  if (at.y >= window.y + BAR) return 'content'
  return at.x >= window.x + window.width - CLOSE ? 'close' : 'bar'
}
export const inContent = (window: AppWindow, at: Point): Point => ({ x: at.x - window.x, y: at.y - window.y - BAR })

export function drawWindow(context: SKRSContext2D, window: AppWindow, isFocused: boolean): void {
  const { x, y, width, height, app } = window
  context.save()
  context.shadowColor = 'rgba(0, 0, 0, 0.35)'
  context.shadowBlur = 16
  context.fillStyle = isFocused ? '#3b5a4a' : '#8a978f'
  context.fillRect(x, y, width, height)
  context.restore()
  context.fillStyle = '#ffffff'
  context.font = `15px ${SANS}`
  context.textBaseline = 'middle'
  context.fillText(app.title, x + 12, y + BAR / 2)
  context.fillText('✕', x + width - CLOSE + 11, y + BAR / 2)
  context.save()
  context.beginPath()
  context.rect(x, y + BAR, width, height - BAR)
  // Keeps the app from painting outside its window; with the shifted origin it draws from 0, 0,
  // matching `inContent`.
  context.clip()
  context.translate(x, y + BAR)
  app.draw(context, width, height - BAR, isFocused)
  context.restore()
}
