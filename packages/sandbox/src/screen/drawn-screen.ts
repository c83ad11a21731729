/*
 * Joins a desktop with two displays and a phone into one screen that is addressed by surface id.
 * Pictures and video both go through `draw`, which keeps one canvas for each surface and repaints
 * it when its key has changed; `jpegOf` keeps the encoded form under the same key. Methods that
 * rearrange windows from here raise `desktop.revision` themselves to mark the desktop as changed.
 */
import { type Canvas, createCanvas } from '@napi-rs/canvas'
import type { HostScreen, ScreenSize, VideoOffer } from 'computer/remote-desktop/host-screen'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import { REMOTE_DESKTOP_MAX_FRAME_BYTES } from 'tamber-shared/remote-desktop/protocol'
import { Desktop, type Display } from './desktop/desktop.ts'
import { drawPointer, pointerPicture } from './desktop/pointer-picture.ts'
import { GardenPhone } from './device/garden-phone.ts'
import { displaySurface, findSurface, type Surface } from './surfaces.ts'
import { VideoSender } from './video-sender.ts'

/**
 * The first size of each display is the one it starts with and returns to when `resize` gets no
 * size.
 */
const SIZES: Record<string, ScreenSize[]> = {
  main: [
    { width: 1280, height: 800 },
    { width: 1440, height: 900 },
    { width: 1024, height: 640 },
  ],
  second: [
    { width: 1024, height: 768 },
    { width: 800, height: 600 },
  ],
}

/** The screen of a computer that has none: its desktop is drawn in memory, and only when it has changed. */
export function createDrawnScreen(folder: string, password: string): HostScreen {
  const desktop = new Desktop(folder, password)
  const phone = new GardenPhone()
  const ownSize = (id: string) => SIZES[id]?.[0] as ScreenSize
  const displays: Display[] = [
    { id: 'main', name: 'Built-in display', ...ownSize('main') },
    { id: 'second', name: 'Second display', ...ownSize('second') },
  ]
  // An unknown id falls back to the main display, so the caller has a display in any case.
  const findDisplay = (id: string): Display => displays.find((display) => display.id === id) ?? (displays[0] as Display)
  // Returns a copy, so that callers do not hold the object that `resize` alters.
  const describe = ({ ...display }: Display) => ({ ...display, primary: display.id === 'main' })
  const find = (id: string): Surface =>
    findSurface(id, desktop, displays, phone) ?? displaySurface(desktop, findDisplay(id))

  const drawn = new Map<string, { of: string; canvas: Canvas }>()
  function draw(surface: Surface, withPointer: boolean): Canvas {
    const { id, width, height, revision } = surface
    const pointer = withPointer ? surface.pointer : null
    // The key of a drawing, such as 7,1280,800,true. The pointer's position is not part of it, so
    // a move alone causes no new drawing until the revision changes.
    const of = [revision, width, height, pointer !== null].join()
    const last = drawn.get(id)
    if (last?.of === of) return last.canvas
    const fits = last?.canvas.width === width && last.canvas.height === height
    // A canvas of the right size is painted over, so one handed out earlier changes with the next
    // drawing; a caller must be done with it by then.
    const canvas = last && fits ? last.canvas : createCanvas(width, height)
    const context = canvas.getContext('2d')
    surface.draw(context)
    if (pointer) drawPointer(context, pointer.x * width, pointer.y * height)
    drawn.set(id, { of, canvas })
    return canvas
  }

  const pictures = new Map<string, { of: string; jpeg: string }>()
  function jpegOf(surface: Surface, withPointer: boolean): string {
    const canvas = draw(surface, withPointer)
    const of = drawn.get(surface.id)?.of ?? ''
    const last = pictures.get(surface.id)
    if (last?.of === of) return last.jpeg
    let bytes = canvas.toBuffer('image/jpeg', 80)
    // Lower quality is tried only while the JPEG, counted before base64, is over the limit: one
    // that fits at 60 passes the remaining steps unchanged.
    for (const quality of [60, 40, 20, 5])
      if (bytes.length > REMOTE_DESKTOP_MAX_FRAME_BYTES) bytes = canvas.toBuffer('image/jpeg', quality)
    const jpeg = bytes.toString('base64')
    pictures.set(surface.id, { of, jpeg })
    return jpeg
  }

  const pointerLook = pointerPicture()
  const video = new VideoSender({
    draw: (surfaceId) => draw(find(surfaceId), true),
    revision: (surfaceId) => find(surfaceId).revision,
    speaker: desktop.speaker,
  })

  return {
    displays: async () => displays.map(describe),
    devices: async () => [phone.description],
    async surface(surfaceId) {
      // There is no fallback here, unlike in `find`, so an id that `findSurface` does not know is
      // not described as the main display.
      const surface = findSurface(surfaceId, desktop, displays, phone)
      const display = displays.find(({ id }) => id === surfaceId)
      if (display) return describe(display)
      return surface && { id: surface.id, width: surface.width, height: surface.height }
    },
    async picture(surfaceId, withPointer) {
      const surface = find(surfaceId)
      const { x, y } = surface.pointer ?? { x: 0, y: 0 }
      // Either the pointer is painted into the picture, or its place and look go along for the
      // viewer to draw; both together would show it twice.
      const cursor = withPointer ? null : { visible: surface.pointer !== null, x, y, ...pointerLook }
      return { jpeg: jpegOf(surface, withPointer), cursor }
    },
    async input(surfaceId: string, events: DesktopInput[]) {
      // The surface is looked up again for each event, since the one before may have changed it.
      for (const event of events) find(surfaceId).input(event)
    },
    desk: async () => ({
      held: desktop.held(),
      isLocked: desktop.lockScreen.isLocked,
      isMuted: desktop.speaker.isMuted,
      isCovered: desktop.isCovered,
      device: phone.shown,
      deviceNote: phone.note,
    }),
    async modes(displayId) {
      const { width, height } = findDisplay(displayId)
      return (SIZES[displayId] ?? []).map((size) => ({
        id: `${size.width}x${size.height}`,
        ...size,
        current: size.width === width && size.height === height,
      }))
    },
    async resize(displayId, size) {
      const display = findDisplay(displayId)
      const { width, height } = size ?? ownSize(display.id)
      // Changed in place, because `displays` holds this same object and later lookups read the
      // size from it.
      Object.assign(display, { width, height })
      desktop.gather(display)
    },
    windows: async () => desktop.windows.all().map(({ id, app }) => ({ id, title: app.title, app: app.name })),
    async activate(windowId) {
      const window = desktop.windows.all().find(({ id }) => id === windowId)
      if (window) desktop.windows.raise(window)
      desktop.revision += 1
      return window !== undefined
    },
    async showDesktop() {
      desktop.windows.hideAll()
      desktop.revision += 1
    },
    async changeWorkspace(by) {
      desktop.windows.changeWorkspace(by)
      desktop.revision += 1
    },
    openMenu: async (displayId) => desktop.openMenu(findDisplay(displayId)),
    async readClipboard() {
      const { content, version } = desktop.clipboard
      return { content, version }
    },
    async writeClipboard(content, basedOn) {
      const { clipboard } = desktop
      // A write based on version 3 is refused once the clipboard has reached 4; without a version
      // it goes through regardless.
      if (basedOn !== undefined && basedOn !== clipboard.version) return null
      clipboard.write(content)
      return clipboard.version
    },
    lock: async () => desktop.lock(),
    async mute(isMuted) {
      desktop.speaker.isMuted = isMuted
    },
    async cover(isCovered) {
      desktop.isCovered = isCovered
    },
    sendVideo: (offer: VideoOffer) => video.answer(offer),
    exchangeIce: async (attemptId, after, candidates) => video.exchange(attemptId, after, candidates),
    stopVideo: async () => video.stop(),
    close: () => video.stop(),
  }
}
