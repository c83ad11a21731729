/*
 * Joins the parts of the viewer page. Commands arrive as JSON text at hostPage.onmessage and go
 * through receive, which steers the picture, the live video and the pointer; input from fingers,
 * mouse and typing goes back through send as news. The handlers share epoch, mode, mayControl,
 * isVideo and look, so the order in which a command changes them matters. Still frames show until
 * live video plays, and return when it stops.
 */
import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import type { RemoteDesktopCursor } from 'tamber-shared/remote-desktop/protocol'
import type { HostPage } from '@/platform/views/embedded-page-types'
import type { DesktopNetwork } from '../../viewing/network-limits'
import type { InputMode, ViewerCommand, ViewerNews } from '../viewer-messages'
import { Backdrop } from './backdrop'
import { listenToDeviceTouches } from './device-touches'
import { listenToFingers, listenToMouse } from './fingers'
import { createFloatingPicture } from './floating-picture'
import { LiveVideo } from './live-video'
import { createMouseButtons } from './mouse-buttons'
import { PictureView } from './picture-view'
import { ScreenPointer } from './screen-pointer'
import { listenToTyping } from './typing'

declare const hostPage: HostPage
declare const viewerOptions: { net: DesktopNetwork; iceServers: RTCIceServer[] }

const element = <Element extends HTMLElement>(id: string) => document.getElementById(id) as Element
const tell = (news: ViewerNews) => hostPage.post(JSON.stringify(news))

const stage = element('stage')
const image = element<HTMLImageElement>('image')
const video = element<HTMLVideoElement>('video')
const cursor = element('cursor')
const cursorImage = element<HTMLImageElement>('cursor-image')
const status = element('network-status')
const field = element<HTMLTextAreaElement>('keyboard-input')

/**
 * Empty until 'init' and again after 'stop'. While it is empty, frames are ignored and no input
 * leaves the page.
 */
let epoch = ''
let mode: InputMode | 'pan' | 'device' = 'pan'
let mayControl = false
let isVideo = false
let reshapes = false
let look: RemoteDesktopCursor | null = null

const view = new PictureView(stage, [image, video], placeCursor)
const pointer = new ScreenPointer(view, send)
new ResizeObserver(() => tell({ type: 'viewport', width: stage.clientWidth, height: stage.clientHeight })).observe(
  stage,
)

/** The pointer as the finger leaves it, ahead of the computer's next word. */
function placeCursor(): void {
  // Drawn over still pictures only. A reported cursor decides by its own visible flag; without
  // one, a plain mark shows in "pointer" mode alone.
  const shows = !isVideo && epoch !== '' && mode !== 'device' && (look ? look.visible : mode === 'pointer')
  cursor.hidden = !shows
  if (!shows) return
  const at = view.placeOf(pointer)
  const scale = look ? view.scale : 1
  // The hot spot, not the corner, has to lie on the pointer's place. A reported hotX of 4 at scale
  // 0.5 shifts the image 2 px left; the plain mark stays 18 px at any zoom and is centred by 9.
  const [hotX, hotY] = look ? [look.hotX * scale, look.hotY * scale] : [9, 9]
  cursor.style.width = `${(look?.width ?? 18) * scale}px`
  cursor.style.height = `${(look?.height ?? 18) * scale}px`
  cursor.style.transform = `translate(${at.x - hotX}px, ${at.y - hotY}px)`
}

let touchedAt = 0
function send(events: DesktopInput[]): void {
  // The one gate for input: without control or an epoch the events are dropped, not kept for
  // later.
  if (!mayControl || epoch === '') return
  // showFrame reads this time to decide whether a reported position may move the pointer.
  touchedAt = performance.now()
  placeCursor()
  tell({ type: 'input', epoch, events })
}

/**
 * Without control the fingers only move the view, whatever mode was last set.
 */
const fingerOptions = { view, mode: () => (mayControl ? mode : 'pan'), pointer }
const forgetTouches = listenToDeviceTouches(stage, { view, isOn: () => mayControl && mode === 'device', send })
const forgetGesture = listenToFingers(stage, fingerOptions)
const forgetFingers = () => {
  forgetTouches()
  forgetGesture()
  pointer.forget()
}
listenToMouse(stage, fingerOptions)
listenToTyping(field, send)
const showMouseButtons = createMouseButtons(element('mouse-buttons'), pointer)
// In a browser the real keyboard types as soon as somebody works on the picture.
stage.addEventListener('pointerdown', (event) => {
  if (event.pointerType !== 'mouse') return
  // Otherwise the mousedown that follows would take the focus away from the field again.
  event.preventDefault()
  field.focus({ preventScroll: true })
})

const backdrop = new Backdrop(element('bg'), () => (isVideo ? video : image.src ? image : null))
const floating = createFloatingPicture({
  video,
  button: element('float'),
  tell: (state) => epoch && tell({ type: 'pip', epoch, ...state }),
})
const live = new LiveVideo({
  video,
  sound: element<HTMLAudioElement>('sound'),
  network: viewerOptions.net,
  iceServers: viewerOptions.iceServers,
  tell,
  onPlaying(isPlaying) {
    // Set before placeCursor and the backdrop's next paint, since both read it.
    isVideo = isPlaying
    video.hidden = !isPlaying
    image.style.visibility = isPlaying || !image.src ? 'hidden' : 'visible'
    placeCursor()
    floating.setPlaying(isPlaying)
    if (epoch) tell({ type: 'liveVideo', epoch, playing: isPlaying })
    if (isPlaying) tell({ type: 'picture', epoch })
  },
})

/** As the picture itself is now. */
function reshape(width: number, height: number): void {
  // Acts only if 'init' allowed it. Sizes of 0, as before anything is decoded, are ignored, and an
  // unchanged shape leaves the view alone.
  if (reshapes && width > 0 && height > 0 && !view.hasShape(width, height)) view.resize(width, height)
}
video.addEventListener('resize', () => reshape(video.videoWidth, video.videoHeight))
image.addEventListener('load', () => {
  // A still that finishes loading after the video has started must not reshape the view.
  if (!isVideo) reshape(image.naturalWidth, image.naturalHeight)
  backdrop.paint()
})

const OWN_POINTER_MS = 600

function showFrame({ jpeg, cursor: reported }: Extract<ViewerCommand, { type: 'frame' }>): void {
  image.src = `data:image/jpeg;base64,${jpeg}`
  image.style.visibility = isVideo ? 'hidden' : 'visible'
  // Undefined means that the frame says nothing of the cursor, so the last one stays; null takes
  // it away.
  if (reported !== undefined) {
    // Compared with the old look, so this has to run before look is replaced. The same PNG is not
    // loaded again.
    if (reported && reported.png !== look?.png) cursorImage.src = `data:image/png;base64,${reported.png}`
    look = reported
    cursor.className = reported ? 'drawn' : ''
    // Soon after own input the report may be older than the finger. One that comes 200 ms after
    // the last input leaves the pointer alone; one after 700 ms moves it.
    if (reported && performance.now() - touchedAt > OWN_POINTER_MS)
      Object.assign(pointer, { x: reported.x, y: reported.y })
    placeCursor()
  }
  tell({ type: 'picture', epoch })
}

function receive(command: ViewerCommand): void {
  switch (command.type) {
    case 'init':
      epoch = command.epoch
      reshapes = command.reshapes
      view.resize(command.width, command.height)
      live.start({ epoch, trickleIce: command.trickleIce, audio: command.audio })
      break
    case 'stop':
      forgetFingers()
      // Comes before epoch is emptied: if video was playing, stopping it calls onPlaying, whose
      // 'liveVideo' news needs the epoch.
      live.stop()
      epoch = ''
      mayControl = false
      // With preserveFrame the last still and the backdrop stay to be looked at, though control
      // and epoch are gone.
      if (!command.preserveFrame) {
        image.removeAttribute('src')
        image.style.visibility = 'hidden'
        backdrop.show(false)
      }
      floating.end()
      placeCursor()
      break
    case 'frame':
      if (epoch) showFrame(command)
      break
    case 'control':
      // Sent before mayControl changes: when control is being taken away, send would drop the
      // release afterwards.
      if (command.release) send([{ kind: 'release' }])
      mayControl = command.enabled
      break
    case 'mode':
      mode = command.mode
      // A device is rarely as wide as this one; around a desktop, plain ground disturbs least.
      if (mode === 'device') backdrop.show(true)
      placeCursor()
      break
    case 'events':
      send(command.events)
      break
    case 'releaseInput':
      // Forgetting first means that fingers still on the glass add nothing after the release.
      forgetFingers()
      send([{ kind: 'release' }])
      break
    case 'focusText':
      if (command.focused) field.focus({ preventScroll: true })
      else field.blur()
      break
    case 'displayGeometry':
      view.resize(command.width, command.height)
      break
    case 'videoSettings':
      // The size is optional here, but the video starts anew in either case, with the audio wish
      // given.
      if (command.width && command.height) view.resize(command.width, command.height)
      live.restart(command.audio)
      break
    case 'resume':
      live.wake()
      break
    case 'fit':
    case 'fill':
      view.fill(command.type === 'fill')
      break
    case 'mouseButtons':
      showMouseButtons(command)
      break
    case 'nativeTouchpad':
      if ('dx' in command) pointer.push(command.dx, command.dy)
      else if ('tap' in command) pointer.click(0)
      break
    case 'pipPolicy':
      floating.allow(command)
      break
    case 'presentation':
      floating.end()
      break
    case 'networkStatus':
      status.hidden = !command.text
      status.textContent = command.text
      break
    case 'iceConfig':
    case 'answer':
    case 'fallback':
    case 'ice':
      live.receive(command)
      break
  }
}

hostPage.onmessage = (text) => {
  try {
    receive(JSON.parse(text))
  } catch {
    // A message that nobody understands changes nothing.
  }
}
// Told last, when onmessage is set and all the parts exist, so that commands sent in reply find
// their listener.
tell({ type: 'ready' })
