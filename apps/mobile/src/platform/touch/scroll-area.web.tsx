import {
  Component,
  createElement,
  type ReactNode,
  type RefObject,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from 'react'
import { StyleSheet } from 'react-native'
import type { MeasuredRowProps, ScrollAreaProps, ScrollHand, ScrollMetrics } from './scroll-area-types'

const REST_AFTER_MS = 120
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** One observer for all: heights arrive after layout and before the frame is drawn, rows before what holds them. */
const watched = new Map<Element, { isRow: boolean; tell: () => void }>()
const sizes =
  typeof ResizeObserver === 'undefined'
    ? null
    : new ResizeObserver((entries) => {
        const changed = entries.flatMap(({ target }) => watched.get(target) ?? [])
        for (const { tell } of changed.filter((entry) => entry.isRow)) tell()
        for (const { tell } of changed.filter((entry) => !entry.isRow)) tell()
      })
function watchHeight(element: Element, isRow: boolean, tell: () => void): () => void {
  watched.set(element, { isRow, tell })
  sizes?.observe(element)
  return () => {
    watched.delete(element)
    sizes?.unobserve(element)
  }
}

const readMetrics = (element: HTMLElement): ScrollMetrics => ({
  contentHeight: element.scrollHeight,
  offsetY: element.scrollTop,
  viewportHeight: element.clientHeight,
})

/** Tells a person's scrolling from the app's own, which the browser's scroll events do not. */
function watchHand(element: HTMLElement, tell: (hand: ScrollHand) => void): () => void {
  let fingers = 0
  let hand: ScrollHand = 'rest'
  let resting: ReturnType<typeof setTimeout> | undefined
  const become = (next: ScrollHand) => {
    if (hand !== next) tell(next)
    hand = next
  }
  const restSoon = () => {
    clearTimeout(resting)
    if (fingers === 0) resting = setTimeout(() => become('rest'), REST_AFTER_MS)
  }
  const listeners: { [Name in keyof HTMLElementEventMap]?: (event: HTMLElementEventMap[Name]) => void } = {
    wheel: () => {
      become('drag')
      restSoon()
    },
    keydown: (event) => {
      if (!SCROLL_KEYS.has(event.key) || event.target !== element) return
      become('drag')
      restSoon()
    },
    // Beside the content lies only the scroll bar.
    pointerdown: (event) => {
      if (event.target === element && event.offsetX >= element.clientWidth) become('drag')
    },
    pointerup: restSoon,
    touchmove: (event) => {
      fingers = event.touches.length
      become('drag')
    },
    touchend: (event) => {
      fingers = event.touches.length
      if (fingers === 0 && hand === 'drag') become('coast')
      restSoon()
    },
    touchcancel: () => {
      fingers = 0
      restSoon()
    },
    scroll: () => {
      if (hand !== 'rest') restSoon()
    },
  }
  const entries = Object.entries(listeners) as [string, EventListener][]
  for (const [name, listener] of entries) element.addEventListener(name, listener, { passive: true })
  return () => {
    clearTimeout(resting)
    for (const [name, listener] of entries) element.removeEventListener(name, listener)
  }
}

interface PlaceKeeperProps {
  area: RefObject<HTMLElement | null>
  rowsKey: string
  children: ReactNode
}
interface Place {
  row: Element
  top: number
}

/**
 * Holds the first row on screen where it is while others are put in or taken out. Browsers do so too, but not at the
 * very top, and not always right after a scroll. A class, for the moment before the page changes.
 */
class PlaceKeeper extends Component<PlaceKeeperProps> {
  override getSnapshotBeforeUpdate(before: PlaceKeeperProps): Place | null {
    const area = this.props.area.current
    // To measure costs a layout of its own, which a growing answer must not pay for each of its pieces.
    if (!area || before.rowsKey === this.props.rowsKey) return null
    const edge = area.getBoundingClientRect().top
    // The first and the last stand for the rows that are not drawn.
    const rows = [...(area.firstElementChild?.children ?? [])].slice(1, -1)
    const row = rows.find((candidate) => candidate.getBoundingClientRect().bottom > edge)
    return row ? { row, top: row.getBoundingClientRect().top } : null
  }

  override componentDidUpdate(_props: PlaceKeeperProps, _state: unknown, before: Place | null): void {
    const area = this.props.area.current
    if (!area || !before?.row.isConnected) return
    const moved = before.row.getBoundingClientRect().top - before.top
    if (Math.abs(moved) >= 0.5) area.scrollTop += moved
  }

  override render() {
    return this.props.children
  }
}

export function ScrollArea(props: ScrollAreaProps) {
  const { children, rowsKey, accessibilityLabel, style, testID, ref } = props
  const scroller = useRef<HTMLElement>(null)
  const content = useRef<HTMLElement>(null)
  const handlers = useRef(props)
  useLayoutEffect(() => {
    handlers.current = props
  })
  useImperativeHandle(ref, () => ({
    metrics: () =>
      scroller.current ? readMetrics(scroller.current) : { contentHeight: 0, offsetY: 0, viewportHeight: 0 },
    scrollTo: (top, animated = false) => scroller.current?.scrollTo({ top, behavior: animated ? 'smooth' : 'instant' }),
    measure: async () => scroller.current?.getBoundingClientRect() ?? null,
  }))
  useEffect(() => {
    const area = scroller.current
    const inner = content.current
    if (!area || !inner) return
    const resized = () => handlers.current.onResize(readMetrics(area))
    const scrolled = () => handlers.current.onScroll(readMetrics(area))
    const leave = [
      watchHeight(area, false, resized),
      watchHeight(inner, false, resized),
      watchHand(area, (hand) => handlers.current.onHand(hand)),
    ]
    area.addEventListener('scroll', scrolled, { passive: true })
    return () => {
      area.removeEventListener('scroll', scrolled)
      for (const stop of leave) stop()
    }
  }, [])
  return createElement(
    'div',
    {
      ref: scroller,
      'aria-label': accessibilityLabel,
      'data-testid': testID,
      role: accessibilityLabel ? 'region' : undefined,
      style: { ...scrollerStyle, ...(StyleSheet.flatten(style) as object) },
      // Keys scroll what has the focus.
      tabIndex: 0,
    },
    <PlaceKeeper area={scroller} rowsKey={rowsKey}>
      {createElement('div', { ref: content, style: contentStyle }, children)}
    </PlaceKeeper>,
  )
}

const scrollerStyle = {
  flex: '1 1 0px',
  minHeight: 0,
  overflowX: 'hidden',
  overflowY: 'auto',
  overscrollBehavior: 'contain',
  // A drag to the side is for what lies around the list.
  touchAction: 'pan-y pinch-zoom',
  outlineOffset: -2,
} as const
const contentStyle = { display: 'flex', flexDirection: 'column' } as const

export function MeasuredRow({ children, onHeight }: MeasuredRowProps) {
  const row = useRef<HTMLElement>(null)
  const tell = useRef(onHeight)
  useLayoutEffect(() => {
    tell.current = onHeight
  })
  useLayoutEffect(() => {
    const element = row.current
    if (!element) return
    return watchHeight(element, true, () => tell.current(element.getBoundingClientRect().height))
  }, [])
  return createElement('div', { ref: row, style: rowStyle }, children)
}

const rowStyle = { display: 'flex', flexDirection: 'column', flexShrink: 0 } as const
