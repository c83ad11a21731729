/*
 * Defines the pointer, keyboard and touch events that a viewer may send, with the limits they must
 * keep. isDesktopInput picks the rule by kind and hands lists of touches to areTouches. It answers
 * yes or no and neither copies nor strips, so extra members stay on an accepted event.
 */
import { isRecord } from '../is-record.ts'

/**
 * Spreads the names into single characters: named('Key', 'AB') gives 'KeyA' and 'KeyB'.
 */
const named = (prefix: string, names: string) => [...names].map((name) => prefix + name)

/** The keys that a computer takes, named as in the UI Events standard. */
export const DESKTOP_KEY_CODES: readonly string[] = [
  ...named('Key', 'ABCDEFGHIJKLMNOPQRSTUVWXYZ'),
  ...named('Digit', '0123456789'),
  ...Array.from({ length: 12 }, (_, at) => `F${at + 1}`),
  ...['Enter', 'Escape', 'Tab', 'Space', 'Backspace', 'Delete', 'Insert', 'Home', 'End', 'PageUp', 'PageDown'],
  ...['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight'],
  ...['ShiftLeft', 'ControlLeft', 'AltLeft', 'MetaLeft'],
  ...['Minus', 'Equal', 'BracketLeft', 'BracketRight', 'Backslash', 'Semicolon', 'Quote', 'Backquote'],
  ...['Comma', 'Period', 'Slash'],
]

/**
 * This also bounds the ids of touches, which run from 0 to 9.
 */
export const LIVE_SCREEN_MAX_TOUCHES = 10
export const LIVE_SCREEN_BUTTON_ID = /^[a-z0-9-]{1,32}$/
export const MAX_INPUT_TEXT = 4096
const MAX_SCROLL = 2000
const EDGES = ['bottom', 'top', 'left', 'right'] as const
const PHASES = ['began', 'moved', 'stationary', 'ended', 'cancelled'] as const

export interface TouchPoint {
  id: number
  x: number
  y: number
  phase: (typeof PHASES)[number]
}

/** One event of pointer or keyboard. Places are parts of the shown picture, from its top left corner. */
export type DesktopInput =
  /** Lifts everything that is held. */
  | { kind: 'release' }
  | { kind: 'move'; x: number; y: number }
  | { kind: 'button'; x: number; y: number; button: 0 | 1 | 2; down: boolean }
  | { kind: 'scroll'; dx: number; dy: number }
  | { kind: 'key'; code: string; down: boolean }
  | { kind: 'text'; text: string }
  | { kind: 'press'; button: string }
  | { kind: 'touch'; touches: TouchPoint[]; edge?: (typeof EDGES)[number] }

/**
 * Both ends are allowed. NaN fails because each comparison with it is false, and infinite numbers
 * fall outside the finite limits.
 */
const isWithin = (value: unknown, min: number, max: number) => typeof value === 'number' && value >= min && value <= max
const isPlace = ({ x, y }: Record<string, unknown>) => isWithin(x, 0, 1) && isWithin(y, 0, 1)

/**
 * Accepts up to ten touches with different ids; an empty list passes too. One bad touch refuses
 * the whole list.
 */
function areTouches(touches: unknown): boolean {
  if (!Array.isArray(touches) || touches.length > LIVE_SCREEN_MAX_TOUCHES) return false
  // Entries are not checked yet at this point, so the ?. keeps a null entry from throwing; every()
  // refuses it afterwards.
  const ids = new Set(touches.map((touch) => touch?.id))
  return (
    ids.size === touches.length &&
    touches.every(
      (touch) =>
        isRecord(touch) &&
        Number.isInteger(touch.id) &&
        isWithin(touch.id, 0, LIVE_SCREEN_MAX_TOUCHES - 1) &&
        isPlace(touch) &&
        PHASES.includes(touch.phase as never),
    )
  )
}

/**
 * Members are checked by the rule of their kind alone, so a 'move' with a stray button still
 * passes.
 */
export function isDesktopInput(value: unknown): value is DesktopInput {
  if (!isRecord(value)) return false
  switch (value.kind) {
    case 'release':
      return true
    case 'move':
      return isPlace(value)
    case 'button':
      return isPlace(value) && [0, 1, 2].includes(value.button as number) && typeof value.down === 'boolean'
    case 'scroll':
      // Negative distances are allowed, down to -2000 on each axis.
      return isWithin(value.dx, -MAX_SCROLL, MAX_SCROLL) && isWithin(value.dy, -MAX_SCROLL, MAX_SCROLL)
    case 'key':
      return DESKTOP_KEY_CODES.includes(value.code as string) && typeof value.down === 'boolean'
    case 'text':
      // Empty text passes; only the upper length is limited.
      return typeof value.text === 'string' && value.text.length <= MAX_INPUT_TEXT
    case 'press':
      return typeof value.button === 'string' && LIVE_SCREEN_BUTTON_ID.test(value.button)
    case 'touch':
      // The edge may be missing, but null or an unknown name refuses the event.
      return areTouches(value.touches) && (value.edge === undefined || EDGES.includes(value.edge as never))
    default:
      return false
  }
}

/** What only the device screens of plugins take. */
export const isLiveScreenOnlyInput = ({ kind }: DesktopInput): boolean => kind === 'touch' || kind === 'press'
