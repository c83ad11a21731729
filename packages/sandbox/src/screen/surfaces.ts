/*
 * Turns a surface id into something that can be painted and given input: a display, a single
 * window or the phone. findSurface picks the kind from the id, and each kind wraps the desktop or
 * phone object that does the work. Size, revision and pointer are read when the surface is made,
 * so newer values need a new lookup, while drawing and input go on to the objects behind it.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import { DEVICE_SURFACE, type ScreenSize, WINDOW_SURFACE } from 'computer/remote-desktop/host-screen'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { Point } from './desktop/app.ts'
import type { Desktop, Display } from './desktop/desktop.ts'
import { drawWindow } from './desktop/windows.ts'
import type { GardenPhone } from './device/garden-phone.ts'

/** Something that can be looked at, and worked on, by itself. */
export interface Surface extends ScreenSize {
  id: string
  /** Another number after everything that changes its picture. */
  revision: number
  /** In parts of it; null when it is elsewhere or there is none. */
  pointer: Point | null
  draw(context: SKRSContext2D): void
  input(event: DesktopInput): void
}

export function displaySurface(desktop: Desktop, display: Display): Surface {
  const { pointer, revision } = desktop
  const { id, width, height } = display
  return {
    ...{ id, width, height, revision },
    pointer: pointer.displayId === id ? pointer : null,
    draw: (context) => desktop.draw(context, display),
    input: (event) => desktop.input(display, event),
  }
}

/** One window, wherever it stands on its display. */
function windowSurface(desktop: Desktop, displays: Display[], windowId: string): Surface | null {
  const window = desktop.windows.all().find(({ id }) => id === windowId)
  const display = displays.find(({ id }) => id === window?.displayId)
  if (!window || !display) return null
  const { x, y, width, height } = window
  const { pointer, revision } = desktop
  // The desktop's pointer is a fraction of the display; this makes it a fraction of the window. On
  // a display 1000 wide, a pointer at 0.5 and a window 200 wide at x 400 give (500 - 400) / 200 =
  // 0.5.
  const at = { x: (pointer.x * display.width - x) / width, y: (pointer.y * display.height - y) / height }
  const isOver = pointer.displayId === display.id && Math.min(at.x, at.y) >= 0 && Math.max(at.x, at.y) <= 1
  return {
    ...{ id: `${WINDOW_SURFACE}${windowId}`, width, height, revision, pointer: isOver ? at : null },
    draw(context) {
      context.save()
      context.translate(-x, -y)
      drawWindow(context, window, true)
      desktop.drawMenu(context, display.id)
      context.restore()
    },
    input(event) {
      // The input goes in by its place on the display, where another window could cover this one,
      // so it comes to the front first.
      desktop.windows.raise(window)
      const isPlaced = event.kind === 'move' || event.kind === 'button'
      if (!isPlaced) desktop.input(display, event)
      else {
        // The way back: 0.5 in that window is (400 + 100) / 1000 = 0.5 of the display.
        const place = { x: (x + event.x * width) / display.width, y: (y + event.y * height) / display.height }
        desktop.input(display, { ...event, ...place })
      }
    },
  }
}

const phoneSurface = (phone: GardenPhone): Surface => ({
  ...phone.size,
  ...{ id: `${DEVICE_SURFACE}${phone.description.id}`, revision: phone.revision, pointer: null },
  draw: (context) => phone.draw(context),
  input: (event) => phone.input(event),
})

export function findSurface(id: string, desktop: Desktop, displays: Display[], phone: GardenPhone): Surface | null {
  if (id.startsWith(WINDOW_SURFACE)) return windowSurface(desktop, displays, id.slice(WINDOW_SURFACE.length))
  if (id === `${DEVICE_SURFACE}${phone.description.id}`) return phoneSurface(phone)
  const display = displays.find((candidate) => candidate.id === id)
  return display ? displaySurface(desktop, display) : null
}
