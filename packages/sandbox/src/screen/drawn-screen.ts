import { type Canvas, createCanvas } from '@napi-rs/canvas'
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import { REMOTE_DESKTOP_MAX_FRAME_BYTES } from 'tamber-shared/remote-desktop/protocol'
import type { HostScreen, ScreenSize, VideoOffer } from '../host/remote-desktop/host-screen.ts'
import { Desktop, type Display } from './desktop/desktop.ts'
import { drawPointer, pointerPicture } from './desktop/pointer-picture.ts'
import { VideoSender } from './video-sender.ts'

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
  const ownSize = (id: string) => SIZES[id]?.[0] as ScreenSize
  const displays: Display[] = [
    { id: 'main', name: 'Built-in display', ...ownSize('main') },
    { id: 'second', name: 'Second display', ...ownSize('second') },
  ]
  const find = (id: string): Display => displays.find((display) => display.id === id) ?? (displays[0] as Display)
  const describe = ({ ...display }: Display) => ({ ...display, primary: display.id === 'main' })

  const drawn = new Map<string, { of: string; canvas: Canvas }>()
  function draw(display: Display, withPointer: boolean): Canvas {
    const { pointer } = desktop
    const showsPointer = withPointer && pointer.displayId === display.id
    const of = [desktop.revision, display.width, display.height, showsPointer].join()
    const last = drawn.get(display.id)
    if (last?.of === of) return last.canvas
    const fits = last?.canvas.width === display.width && last.canvas.height === display.height
    const canvas = last && fits ? last.canvas : createCanvas(display.width, display.height)
    const context = canvas.getContext('2d')
    desktop.draw(context, display)
    if (showsPointer) drawPointer(context, pointer.x * display.width, pointer.y * display.height)
    drawn.set(display.id, { of, canvas })
    return canvas
  }

  const pictures = new Map<string, { of: string; jpeg: string }>()
  async function jpegOf(display: Display, withPointer: boolean): Promise<string> {
    const canvas = draw(display, withPointer)
    const of = drawn.get(display.id)?.of ?? ''
    const last = pictures.get(display.id)
    if (last?.of === of) return last.jpeg
    let bytes = canvas.toBuffer('image/jpeg', 80)
    for (const quality of [60, 40, 20, 5])
      if (bytes.length > REMOTE_DESKTOP_MAX_FRAME_BYTES) bytes = canvas.toBuffer('image/jpeg', quality)
    const jpeg = bytes.toString('base64')
    pictures.set(display.id, { of, jpeg })
    return jpeg
  }

  const pointerLook = pointerPicture()
  const video = new VideoSender(
    (displayId) => draw(find(displayId), true),
    () => desktop.revision,
  )

  return {
    displays: async () => displays.map(describe),
    async picture(displayId, withPointer) {
      const { x, y } = desktop.pointer
      const visible = desktop.pointer.displayId === displayId
      const cursor = withPointer ? null : { visible, x, y, ...pointerLook }
      return { jpeg: await jpegOf(find(displayId), withPointer), cursor }
    },
    async input(displayId: string, events: DesktopInput[]) {
      for (const event of events) desktop.input(find(displayId), event)
    },
    held: async () => desktop.held(),
    async modes(displayId) {
      const { width, height } = find(displayId)
      return (SIZES[displayId] ?? []).map((size) => ({
        id: `${size.width}x${size.height}`,
        ...size,
        current: size.width === width && size.height === height,
      }))
    },
    async resize(displayId, size) {
      const display = find(displayId)
      const { width, height } = size ?? ownSize(display.id)
      Object.assign(display, { width, height })
      desktop.gather(display)
      return describe(display)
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
    async readClipboard() {
      const { content, version } = desktop.clipboard
      return { content, version }
    },
    async writeClipboard(content, basedOn) {
      const { clipboard } = desktop
      if (basedOn !== undefined && basedOn !== clipboard.version) return null
      clipboard.write(content)
      return clipboard.version
    },
    lock: async () => desktop.lock(),
    isLocked: async () => desktop.lockScreen.isLocked,
    sendVideo: (offer: VideoOffer) => video.answer(offer),
    exchangeIce: async (attemptId, after, candidates) => video.exchange(attemptId, after, candidates),
    stopVideo: async () => video.stop(),
    close: () => video.stop(),
  }
}
