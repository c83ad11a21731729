import type { PointerEvent } from 'react'
import { cancelAnimation, makeMutable, type SharedValue, withSpring } from 'react-native-reanimated'
import { isScrollHeld } from './hold-scroll.web'
import type { SwipeableProps, SwipeDirection } from './swipeable'
import { isDragStart, takeTouch } from './take-touch'

const [LEFT, RIGHT] = ['left', 'right'] as [SwipeDirection, SwipeDirection]
const SLOP = 10
/** How far ahead of the finger the row is when it is let go. */
const TOSS_MS = 50
const SPRING = { mass: 2, damping: 1_000, stiffness: 700, overshootClamping: true }

/** A finger on the row. */
interface Touch {
  pointerId: number
  /** Where it began, and where the row stood then. */
  x: number
  from: number
  time: number
  /** In points per millisecond. */
  speed: number
  drags: boolean
}

/** What moves a row aside. Its element holds what lies behind the left end, behind the right end, and the row itself. */
export class SideDrag {
  props: SwipeableProps = {}
  /** Called once, when the row is dragged for the first time. */
  onFirst: (offset: SharedValue<number>) => void = () => undefined

  private element: HTMLElement | null = null
  private offset: SharedValue<number> | null = null
  private touch: Touch | null = null
  /** 1 while what lies behind the left end is uncovered, -1 for the right one. */
  private side = 0
  /** The next click only comes from letting go. */
  private dragged = false

  readonly hold = (view: unknown): void => {
    this.element = view as HTMLElement | null
  }

  readonly close = (): void => this.settle(0)

  readonly reset = (): void => {
    this.touch = null
    this.side = 0
    if (this.offset) this.offset.value = 0
  }

  readonly onPointerDown = (event: PointerEvent): void => {
    this.dragged = false
    const { left = 0, right = 0 } = (this.props.hitSlop ?? {}) as { left?: number; right?: number }
    const { pointerId, clientX: x, timeStamp: time } = event
    if (!this.element || !isDragStart(this.element, event)) return
    const box = this.element.getBoundingClientRect()
    if (x < box.left - left || x > box.right + right) return
    this.touch = { pointerId, x, from: 0, time, speed: 0, drags: false }
  }

  readonly onPointerMove = (event: PointerEvent): void => {
    const { touch, props } = this
    if (touch?.pointerId !== event.pointerId) return
    // A mouse that was let go where nobody was told.
    if (event.buttons === 0) {
      this.onPointerUp(event)
      return
    }
    if (!touch.drags) {
      const way = event.clientX - touch.x
      const leftwards = this.side === 0 ? Number(props.dragOffsetFromRight ?? -SLOP) : -SLOP
      if (isScrollHeld()) this.touch = null
      else if (way >= SLOP || way <= leftwards) this.begin(touch, event, way > 0 ? RIGHT : LEFT)
      // On a busy phone this may be the only word of the whole drag.
      if (!touch.drags) return
    }
    const offset = this.offset as SharedValue<number>
    const { left, right } = this.widths()
    const place = touch.from + event.clientX - touch.x
    const next = Math.max(props.overshootRight ? place : -right, Math.min(props.overshootLeft ? place : left, place))
    touch.speed = (next - offset.value) / Math.max(1, event.timeStamp - touch.time)
    touch.time = event.timeStamp
    offset.value = next
  }

  readonly onPointerUp = (event: PointerEvent): void => {
    const { touch, offset, side } = this
    if (touch?.pointerId !== event.pointerId) return
    this.touch = null
    if (!touch.drags || !offset) return
    const { left, right } = this.widths()
    const speed = event.timeStamp - touch.time > TOSS_MS ? 0 : touch.speed
    const aim = offset.value + speed * TOSS_MS
    const uncovers = aim > left / 2 && side >= 0 ? left : aim < -right / 2 && side <= 0 ? -right : 0
    this.settle(uncovers, speed * 1_000)
  }

  readonly onPointerCancel = (event: PointerEvent): void => {
    const { touch } = this
    if (touch?.pointerId !== event.pointerId) return
    this.touch = null
    if (touch.drags) this.settle(0)
  }

  private begin(touch: Touch, event: PointerEvent, direction: SwipeDirection): void {
    const { element, side } = this
    if (!element) return
    const offset = this.offset ?? this.start(element)
    cancelAnimation(offset)
    takeTouch(element, event)
    const x = touch.x + (direction === RIGHT ? SLOP : -SLOP)
    this.touch = Object.assign(touch, { x, from: offset.value, drags: true })
    this.dragged = true
    if (side === 0) this.props.onSwipeableOpenStartDrag?.(direction)
  }

  private start(element: HTMLElement): SharedValue<number> {
    const offset = makeMutable(0)
    offset.addListener(0, (x) => {
      const row = element.lastElementChild as HTMLElement
      row.style.transform = x === 0 ? '' : `translateX(${x}px)`
    })
    element.addEventListener('click', this.withhold, true)
    this.offset = offset
    this.onFirst(offset)
    return offset
  }

  /** A click on a row that stands aside brings it back. */
  private readonly withhold = (event: Event): void => {
    const isOnRow = event.target === this.element || this.element?.lastElementChild?.contains(event.target as Node)
    if (!isOnRow || (this.side === 0 && !this.dragged)) return
    event.stopPropagation()
    if (!this.dragged) this.close()
    this.dragged = false
  }

  private widths(): { left: number; right: number } {
    const ends = [...(this.element?.children ?? [])].slice(0, -1)
    const [left = 0, right = 0] = ends.map((end) => end.firstElementChild?.clientWidth)
    return { left, right }
  }

  private settle(place: number, velocity = 0): void {
    if (!this.offset) return
    this.side = Math.sign(place)
    const noteClosed = () => this.props.onSwipeableClose?.(LEFT)
    this.offset.value = withSpring(place, { ...SPRING, velocity }, (isFinished) => {
      'worklet'
      if (isFinished && place === 0) noteClosed()
    })
    if (place !== 0) this.props.onSwipeableWillOpen?.(place > 0 ? RIGHT : LEFT)
  }
}
