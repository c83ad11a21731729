/*
 * Draws a computer's keyboard on the phone and turns touches into key events for the remote side.
 * Rows of cells are laid out as rectangles for the measured size. One view takes the touches,
 * finds the rectangle under each finger and hands its code to a RemoteKeyInput, whose events go
 * out through send. Cells without a code are actions, which run when the finger leaves. The input
 * object and the map of fingers change outside React's state, so a change to them needs a redraw
 * before the caps can show it.
 */
import {
  ArrowBigUp,
  ArrowBigUpDash,
  ArrowRightToLine,
  ChevronDown,
  ChevronLeft,
  ChevronRight,
  ChevronUp,
  Command,
  CornerDownLeft,
  Delete,
  Keyboard,
  type LucideIcon,
  Option,
  Redo2,
  Undo2,
} from 'lucide-react-native'
import { type ReactNode, useMemo, useReducer, useRef, useState } from 'react'
import { type GestureResponderEvent, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { ViewRef } from '@/ui/view-ref'
import type { ViewerCommand } from '../viewer/viewer-messages'
import { fnLayerCode, KEY_CAPS, KEY_FN, type KeyEvent, RemoteKeyInput } from './key-input'
import {
  classicKeyboardRows,
  ESCAPE_CELL,
  FN_CELL,
  KEY_PAGE,
  type KeyCell,
  type KeyRect,
  type KeyStrip,
  keyAt,
  keyboardRows,
  keyRects,
} from './key-rows'
import { Keycap } from './keycap'

export interface SystemAction {
  id: string
  label: string
  Icon: LucideIcon
  press: () => void
}
/** What a keyboard needs to know of the computer, however it looks. */
export interface KeyWiring {
  platform: string
  systemActions?: SystemAction[]
  send: (command: ViewerCommand) => void
  /**
   * Reaches the caps as their accessibility state. Whether a press or an action goes to the
   * computer is decided by allowInput at that moment.
   */
  enabled: boolean
  allowInput: () => boolean
  onInputMethod?: () => void
}
interface KeySurfaceProps extends KeyWiring {
  /** "bar": only the strip; "classic": the keys of an older computer, without one. */
  mode: 'keyboard' | 'bar' | 'classic'
  compact?: boolean
  strip?: KeyStrip
  /** Controls of the owner's, at the end of the strip. */
  stripEnd?: ReactNode[]
  /** Drawn inside each key. */
  renderKeycap?: (rect: KeyRect) => ReactNode
  /** Drawn over the keys. */
  renderOverlay?: (rects: KeyRect[]) => ReactNode
  testID?: string
}

/**
 * Cells with this prefix only reserve room for the owner's controls: stripEnd[0] is drawn in the
 * cell "stripEnd.0". They are left out of the caps and of the search for the touched key.
 */
const STRIP_END = 'stripEnd.'

/**
 * Looked up by code, or by id for a cell without one. Lucide's Delete is the drawing for Backspace
 * here, not for the Delete key.
 */
const GLYPHS: Record<string, LucideIcon> = {
  ...{ inputMethod: Keyboard, undo: Undo2, redo: Redo2 },
  ...{ Backspace: Delete, Tab: ArrowRightToLine, [KEY_CAPS]: ArrowBigUpDash, Enter: CornerDownLeft },
  ...{ ShiftLeft: ArrowBigUp, ArrowUp: ChevronUp, ArrowDown: ChevronDown },
  ...{ ArrowLeft: ChevronLeft, ArrowRight: ChevronRight },
}
const MAC_GLYPHS: Record<string, LucideIcon> = { ControlLeft: ChevronUp, AltLeft: Option, MetaLeft: Command }
const SHORT_NAMES: Record<string, string> = { Delete: 'Del', PageUp: 'PgUp', PageDown: 'PgDn' }
const SPOKEN: Record<string, string> = {
  ...{ Fn: 'Fn', CapsLock: 'Caps Lock', ControlLeft: 'Control', AltLeft: 'Alt', ShiftLeft: 'Shift', MetaLeft: 'Meta' },
  ...{ Escape: 'Esc', ArrowLeft: '←', ArrowRight: '→', ArrowUp: '↑', ArrowDown: '↓' },
}

const barCells = (): KeyCell[] => [
  ESCAPE_CELL,
  { id: 'Tab', code: 'Tab', weight: 1, bare: true },
  ...['ArrowLeft', 'ArrowUp', 'ArrowDown', 'ArrowRight'].map((code, at) => ({
    ...{ id: code, code, weight: 1, bare: true },
    ...(at === 0 && { groupGap: 0.6 }),
  })),
]

/**
 * In the compact form Tab joins the strip, and the system actions give way if the owner passes a
 * strip layout. Ids must be unique, because rectangles, labels and actions are found by them.
 */
function stripCells({ compact, systemActions = [], onInputMethod, strip, stripEnd = [] }: KeySurfaceProps): KeyCell[] {
  const groupGap = compact ? 0.3 : 0.6
  const action = (id: string, gap = false): KeyCell => ({ id, weight: 1, bare: true, ...(gap && { groupGap }) })
  return [
    ESCAPE_CELL,
    ...(compact ? [{ id: 'Tab', code: 'Tab', weight: 1, bare: true }] : []),
    ...(compact && strip ? [] : systemActions.map(({ id }, at) => action(id, at === 0))),
    action('undo', true),
    action('redo'),
    { ...FN_CELL, groupGap },
    ...(onInputMethod ? [action('inputMethod')] : []),
    ...stripEnd.map((_, at) => action(STRIP_END + at, at === 0)),
  ]
}

/** The computer's keyboard on the phone's screen. Several fingers may type, or hold a key for another. */
export function RemoteKeySurface(props: KeySurfaceProps) {
  const { platform, mode, compact = false, strip, systemActions = [], stripEnd = [] } = props
  const { send, enabled, allowInput, onInputMethod } = props
  const { t } = useTranslation()
  const [size, setSize] = useState({ width: 0, height: 0 })
  const [isSymbols, setSymbols] = useState(false)
  const [input] = useState(() => new RemoteKeyInput())
  const [, redraw] = useReducer((count: number) => count + 1, 0)
  const fingers = useRef(new Map<number, KeyRect>()).current
  // Joined into one string so that a new array with the same ids does not cause a new layout.
  // Rectangles that keep their identity let the memoized caps skip drawing.
  const actionIds = systemActions.map(({ id }) => id).join()
  // biome-ignore lint/correctness/useExhaustiveDependencies: the cells depend on these alone
  const rects = useMemo(() => {
    if (mode === 'classic') return keyRects(classicKeyboardRows(platform), size.width, size.height, false)
    const rows = mode === 'bar' ? [barCells()] : keyboardRows(platform, stripCells(props), compact, isSymbols)
    return keyRects(rows, size.width, size.height, strip ?? {})
  }, [size, mode, platform, compact, strip, actionIds, onInputMethod === undefined, stripEnd.length, isSymbols])

  const keys = rects.filter(({ id }) => !id.startsWith(STRIP_END))
  // An empty list sends no message. A tapped modifier, for instance, yields no events until
  // another key follows.
  const sendKeys = (events: KeyEvent[]) => events.length > 0 && send({ type: 'events', events })
  // Codes go down in order and come up in reverse: ControlLeft and KeyZ give ControlLeft down,
  // KeyZ down, KeyZ up, ControlLeft up.
  const chord = (codes: string[]) =>
    sendKeys([
      ...codes.map((code) => ({ kind: 'key' as const, code, down: true })),
      ...codes.toReversed().map((code) => ({ kind: 'key' as const, code, down: false })),
    ])

  // A finger keeps the key it first touched until it leaves, even if it slides away. It is
  // recorded also when input is not allowed, so the cap still shows the touch.
  function begin(pointer: number, rect: KeyRect): void {
    if (fingers.has(pointer)) return
    fingers.set(pointer, rect)
    if (rect.code && allowInput()) sendKeys(input.press(pointer, rect.code))
    redraw()
  }
  function finish(pointer: number, cancelled: boolean): void {
    const rect = fingers.get(pointer)
    // The delete tells whether the finger was known, so an end without a beginning, or a second
    // end, does nothing.
    if (!fingers.delete(pointer) || !rect) return
    // Releasing does not ask allowInput: a key that went down before input was barred must still
    // come up.
    sendKeys(input.release(pointer, cancelled))
    if (!rect.code && !cancelled) act(rect.id)
    redraw()
  }
  function act(id: string): void {
    // Turning the page concerns the phone alone, so it comes before the question whether input is
    // allowed.
    if (id === KEY_PAGE) {
      setSymbols((shown) => !shown)
      return
    }
    if (!allowInput()) return
    const command = platform === 'darwin' ? 'MetaLeft' : 'ControlLeft'
    // What the fingers hold is lifted first, or a held Shift would change the shortcut sent below.
    // The resync at the end puts held modifiers down again, so the action has to stay between the
    // two calls.
    sendKeys(input.suspend())
    if (id === 'undo') chord([command, 'KeyZ'])
    else if (id === 'redo') chord(platform === 'darwin' ? [command, 'ShiftLeft', 'KeyZ'] : [command, 'KeyY'])
    else if (id === 'inputMethod') onInputMethod?.()
    else systemActions.find((action) => action.id === id)?.press()
    sendKeys(input.resync())
  }

  const place = useRef<ViewRef>(null)
  const origin = useRef({ x: 0, y: 0 })
  // Bound to the responder's start and end, which come for each finger; grant and release would
  // tell only of the first finger down and the last one up.
  const touch = (event: GestureResponderEvent, isEnd: boolean, cancelled = false) => {
    for (const { identifier, pageX, pageY } of event.nativeEvent.changedTouches) {
      const pointer = Number(identifier)
      if (isEnd) finish(pointer, cancelled)
      else {
        // Touches come in page coordinates, but rectangles count from this view's corner. With the
        // origin at 20, 500 a touch at 50, 510 is looked up at 30, 10.
        const rect = keyAt(keys, pageX - origin.current.x, pageY - origin.current.y)
        if (rect) begin(pointer, rect)
      }
    }
  }
  const measure = () =>
    place.current?.measureInWindow((x, y) => {
      origin.current = { x, y }
    })

  const isFn = input.latch(KEY_FN) !== null
  // Chooses the face of a cap, the first match winning: the code's Fn variant, the cell's own
  // legend, an icon, then a short name. With Fn latched, Backspace becomes Delete and reads "Del".
  const look = (rect: KeyRect): { legend?: string; shifted?: string; Icon?: LucideIcon } => {
    const { id, code, legend, shifted } = rect
    const mapped = code && isFn ? fnLayerCode(code) : code
    if (mapped && mapped !== code) return { legend: SHORT_NAMES[mapped] ?? mapped }
    if (legend) {
      const isSmall = id.startsWith('Key') && mode !== 'classic' && !input.uppercase()
      return { legend: isSmall ? legend.toLowerCase() : legend, ...(shifted && { shifted }) }
    }
    // On darwin MetaLeft finds its icon here, so the names "Win" and "Super" below serve the other
    // platforms.
    const Icon =
      systemActions.find((action) => action.id === id)?.Icon ??
      (platform === 'darwin' ? MAC_GLYPHS[code ?? ''] : undefined) ??
      GLYPHS[code ?? id]
    if (Icon) return { Icon }
    const names: Record<string, string> = {
      ...{ Escape: 'esc', [KEY_FN]: 'fn', MetaLeft: platform === 'win32' ? 'Win' : 'Super' },
      ...{ ControlLeft: 'Ctrl', AltLeft: 'Alt' },
    }
    return { legend: names[code ?? id] ?? '' }
  }
  // The name a screen reader speaks. What has no entry of its own loses its prefix: KeyA is read
  // as "A", Digit1 as "1". While the symbols are shown, the page key is called "ABC" after where
  // it leads.
  const label = ({ id, code }: KeyRect): string => {
    if (id === 'inputMethod') return t('remoteDesktop.inputMethod')
    if (id === 'undo') return t('remoteDesktop.keyUndo')
    if (id === 'redo') return t('remoteDesktop.keyRedo')
    if (id === KEY_PAGE) return isSymbols ? 'ABC' : t('remoteDesktop.functionKeys')
    if (code === 'Space') return t('remoteDesktop.keySpace')
    const action = systemActions.find((one) => one.id === id)
    return action?.label ?? SPOKEN[code ?? id] ?? (code ?? id).replace(/^(Key|Digit)/, '')
  }
  // Compared by id, so a held key still looks pressed after a new layout has replaced its
  // rectangle.
  const pressed = new Set([...fingers.values()].map(({ id }) => id))
  const keycaps: ReactNode = keys.map((rect) => (
    <Keycap
      key={rect.id}
      rect={rect}
      {...look(rect)}
      label={label(rect)}
      pressed={pressed.has(rect.id)}
      latch={rect.code ? input.latch(rect.code) : null}
      disabled={!enabled}
      artwork={rect.bare ? undefined : props.renderKeycap?.(rect)}
      onActivate={() => {
        // Activation by a screen reader is a whole tap by a finger numbered -1, so it takes the
        // same path as a touch, latching included.
        begin(-1, rect)
        finish(-1, false)
      }}
    />
  ))
  return (
    <View
      ref={place}
      onLayout={({ nativeEvent: { layout } }) => {
        setSize({ width: layout.width, height: layout.height })
        measure()
      }}
      onStartShouldSetResponder={() => true}
      onResponderTerminationRequest={() => false}
      onResponderStart={(event) => touch(event, false)}
      onResponderEnd={(event) => touch(event, true)}
      onResponderTerminate={(event) => touch(event, true, true)}
      style={{ flex: 1 }}
      testID={props.testID}
    >
      {keycaps}
      {stripEnd.map((control, at) => {
        const rect = rects.find(({ id }) => id === STRIP_END + at)
        // The bar has no cells for these controls, so they are not drawn there.
        if (!rect) return null
        const { id, x: left, y: top, width, height } = rect
        return (
          <View key={id} style={{ position: 'absolute', left, top, width, height, alignItems: 'center' }}>
            {control}
          </View>
        )
      })}
      {props.renderOverlay?.(rects)}
    </View>
  )
}
