/*
 * Turns fingers and mouse on the stage into calls on the pointer and the view. Fingers pass
 * through one shared gesture state: the first to land makes it 'undecided', then movement, the
 * hold timer or a lift settles it. After one finger lifts, the state stays 'done' until a finger
 * lands on an empty glass. The mouse skips all this and moves or presses directly.
 */
import type { InputMode } from '../viewer-messages'
import type { PictureView, Point } from './picture-view'
import type { ScreenPointer } from './screen-pointer'

const SLACK = 8
/**
 * Wider than SLACK, so that fingers drifting apart a little while scrolling do not zoom. Two that
 * landed 100 px apart must come to more than 124 or less than 76.
 */
const PINCH_SLACK = 24
const HOLD_MS = 500

type Gesture = 'undecided' | 'drag' | 'point' | 'pan' | 'scroll' | 'pinch' | 'done'

interface FingerOptions {
  view: PictureView
  /** "device": the fingers are the other device's own, and nobody's pointer. */
  mode: () => InputMode | 'pan' | 'device'
  pointer: ScreenPointer
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y)
const middleOf = (a: Point, b: Point): Point => ({ x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 })

/**
 * Makes pointer and wheel of fingers. In "touch" mode a finger is the pointer: it taps, holds for the other button, and
 * drags. In "pointer" mode it pushes the pointer about, and drags after holding still. Two fingers scroll or zoom.
 */
export function listenToFingers(stage: HTMLElement, { view, mode, pointer }: FingerOptions): () => void {
  const fingers = new Map<number, Point>()
  let gesture: Gesture = 'done'
  let start: Point = { x: 0, y: 0 }
  let spread = 0
  let holding: number | undefined

  function hold(): void {
    // The timer may fire when the question is already settled, when a second finger is down, or
    // while a button is held; then it does nothing.
    if (gesture !== 'undecided' || fingers.size !== 1 || pointer.isHeld) return
    if (mode() === 'touch') {
      pointer.put(start)
      pointer.click(2)
      // Keeps the coming lift from counting as a tap on top of this click.
      gesture = 'done'
    } else if (mode() === 'pointer') {
      pointer.press(0, true)
      gesture = 'drag'
    }
  }

  function begin(event: PointerEvent): void {
    const at = { x: event.clientX, y: event.clientY }
    fingers.set(event.pointerId, at)
    // A second finger also ends the first one's hold.
    clearTimeout(holding)
    if (fingers.size === 1) {
      gesture = 'undecided'
      start = at
      holding = window.setTimeout(hold, HOLD_MS)
    } else if (fingers.size === 2 && gesture === 'undecided') {
      // From here on, start is the middle between the two fingers, and moveTwo measures travel and
      // spread against it. A third finger leaves it unchanged, and moves with three down do
      // nothing.
      const [a, b] = [...fingers.values()] as [Point, Point]
      start = middleOf(a, b)
      spread = distance(a, b)
    }
  }

  function moveOne(at: Point, by: Point): void {
    if (gesture === 'undecided' && distance(start, at) > SLACK) {
      clearTimeout(holding)
      if (mode() === 'pan') gesture = 'pan'
      // Another finger holds a button for this one.
      else if (mode() === 'pointer' || pointer.isHeld) gesture = 'point'
      else {
        gesture = 'drag'
        // The drag grips where the finger landed, not where it was when it passed SLACK, some 8 px
        // further on.
        pointer.put(start)
        pointer.press(0, true)
      }
    }
    if (gesture === 'pan') view.pan(by.x, by.y)
    else if (gesture !== 'point' && gesture !== 'drag') return
    else if (mode() === 'touch') pointer.moveTo(at)
    else pointer.moveBy(by)
  }

  function moveTwo(before: Point, by: Point): void {
    const [a, b] = [...fingers.values()] as [Point, Point]
    const middle = middleOf(a, b)
    if (gesture === 'undecided') {
      // Spread is tested before travel, so a movement that does both becomes a pinch.
      if (Math.abs(distance(a, b) - spread) > PINCH_SLACK) gesture = 'pinch'
      else if (distance(middle, start) > SLACK) gesture = mode() === 'pan' ? 'pinch' : 'scroll'
      // In "touch" mode the pointer may be elsewhere; the wheel should turn under the fingers.
      if (gesture === 'scroll' && mode() === 'touch') pointer.moveTo(start)
    }
    // Each finger moves the middle by half of its own way.
    if (gesture === 'scroll') pointer.scroll(-by.x / 2 / view.scale, -by.y / 2 / view.scale)
    else if (gesture === 'pinch') {
      // The map already holds the moved finger's new place, so the one that matches before + by is
      // the mover and the other stood still.
      const other = a.x === before.x + by.x && a.y === before.y + by.y ? b : a
      const now = distance(a, b)
      const was = distance(before, other)
      // A spread growing from 100 to 110 zooms by 1.1 about the middle. Two fingers on one point
      // have no ratio, hence the check.
      if (was > 0) view.zoomBy(now / was, middle)
      view.pan(by.x / 2, by.y / 2)
    }
  }

  function move(event: PointerEvent): void {
    const before = fingers.get(event.pointerId)
    if (!before) return
    const at = { x: event.clientX, y: event.clientY }
    const by = { x: at.x - before.x, y: at.y - before.y }
    // Stored before the gesture is worked out, because moveTwo reads both fingers from the map.
    fingers.set(event.pointerId, at)
    if (fingers.size === 1) moveOne(at, by)
    else if (fingers.size === 2) moveTwo(before, by)
  }

  function end(event: PointerEvent): void {
    // Fingers dropped by the returned reset are unknown here, and their lift does nothing.
    if (!fingers.delete(event.pointerId)) return
    clearTimeout(holding)
    const isTap = gesture === 'undecided' && event.type === 'pointerup' && mode() !== 'pan'
    // Also on pointercancel, or the button would stay down on the computer.
    if (gesture === 'drag') pointer.press(0, false)
    else if (isTap) {
      if (mode() === 'touch') pointer.put(start)
      // The lifted finger is already out of the map: one left means a tap with two fingers, which
      // clicks button 2; none left means a plain tap.
      pointer.click(fingers.size === 1 ? 2 : 0)
    }
    // What the other fingers still do belongs to the gesture that has just ended.
    gesture = 'done'
  }

  const ifFinger = (listener: (event: PointerEvent) => void) => (event: PointerEvent) => {
    if (event.pointerType !== 'mouse' && mode() !== 'device') listener(event)
  }
  stage.addEventListener(
    'pointerdown',
    ifFinger((event) => {
      // Moves and the lift keep coming here even if the finger slides off the stage.
      stage.setPointerCapture(event.pointerId)
      begin(event)
    }),
  )
  stage.addEventListener('pointermove', ifFinger(move))
  stage.addEventListener('pointerup', ifFinger(end))
  stage.addEventListener('pointercancel', ifFinger(end))
  return () => {
    clearTimeout(holding)
    fingers.clear()
    gesture = 'done'
  }
}

/** A mouse at the phone or in the browser is the computer's own. */
export function listenToMouse(stage: HTMLElement, { view, mode, pointer }: FingerOptions): void {
  const isMouse = (event: PointerEvent) => event.pointerType === 'mouse' && mode() !== 'pan' && mode() !== 'device'
  const press = (event: PointerEvent, down: boolean) => {
    if (!isMouse(event) || event.button > 2) return
    if (down) stage.setPointerCapture(event.pointerId)
    // The place goes first, so that the button acts where the mouse is.
    pointer.put({ x: event.clientX, y: event.clientY })
    pointer.press(event.button as 0 | 1 | 2, down)
  }
  stage.addEventListener('pointerdown', (event) => press(event, true))
  stage.addEventListener('pointerup', (event) => press(event, false))
  stage.addEventListener('pointermove', (event) => {
    if (isMouse(event)) pointer.moveTo({ x: event.clientX, y: event.clientY })
  })
  stage.addEventListener('pointercancel', (event) => {
    // A cancel does not say which button was down, so all three are released.
    if (isMouse(event)) for (const button of [0, 1, 2] as const) pointer.press(button, false)
  })
  stage.addEventListener('contextmenu', (event) => event.preventDefault())
  stage.addEventListener(
    'wheel',
    (event) => {
      // Has an effect only because the listener is registered as not passive; otherwise the page
      // itself could scroll or zoom.
      event.preventDefault()
      // Browsers report a trackpad pinch as a wheel with ctrlKey. The exponent makes equal turns
      // cancel out: -100 zooms by about 1.65, +100 by about 0.61.
      if (event.ctrlKey) view.zoomBy(Math.exp(-event.deltaY / 200), { x: event.clientX, y: event.clientY })
      else pointer.scroll(event.deltaX, event.deltaY)
    },
    { passive: false },
  )
}
