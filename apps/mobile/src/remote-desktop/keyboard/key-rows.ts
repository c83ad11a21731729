/*
 * Describes keyboards as rows of cells with relative widths, turns them into rectangles and finds
 * the rectangle for a touch. The row builders decide which keys exist and what they are called;
 * keyRects shares out the height among the rows, and rowRects the width within each. Rectangles
 * keep all fields of their cell, so what keyAt returns still carries the code to press. Everything
 * is computed from the arguments, without shared state.
 */
import { KEY_CAPS, KEY_FN } from './key-input'

export interface KeyCell {
  /**
   * Tells cells apart where two press the same key: the right Shift has the id ShiftRight but the
   * code ShiftLeft.
   */
  id: string
  /** Absent for cells that do something else than press a key. */
  code?: string
  /** Width, in keys. */
  weight: number
  legend?: string
  shifted?: string
  /** Two keys share one place, one above the other. */
  half?: 'top' | 'bottom'
  /**
   * Empty room before the cell, and below it the room after the cell, both measured in keys and
   * counted in the width of the row.
   */
  groupGap?: number
  trailingGap?: number
  control?: boolean
  /** Of the strip above the keyboard: no face of its own. */
  bare?: boolean
}
export interface KeyRect extends KeyCell {
  x: number
  y: number
  width: number
  height: number
}
/**
 * Measures of the first row. Without a height it takes a fixed share of a regular row; left and
 * right are kept free beside it.
 */
export interface KeyStrip {
  height?: number
  left?: number
  right?: number
}

export const KEY_PAGE = 'page'
export const ESCAPE_CELL: KeyCell = { id: 'Escape', code: 'Escape', weight: 1, bare: true }
export const FN_CELL: KeyCell = { id: KEY_FN, code: KEY_FN, weight: 1, bare: true, groupGap: 0.6 }

const GAP = 5
const HALF_GAP = 2.5
const STRIP_HEIGHT = 0.74

/**
 * `more` is spread last and may override the other fields.
 */
const key = (code: string, weight = 1, more: Partial<KeyCell> = {}): KeyCell => ({ id: code, code, weight, ...more })
const letters = (row: string) => [...row].map((letter) => key(`Key${letter}`, 1, { legend: letter }))
const [TOP, HOME, BOTTOM] = ['QWERTYUIOP', 'ASDFGHJKL', 'ZXCVBNM'] as const
/**
 * The shifted signs are matched by position, so they must follow the order 1 to 9, then 0. Without
 * them the field is left out altogether.
 */
const digits = (shifted = '') =>
  [...'1234567890'].map((digit, at) =>
    key(`Digit${digit}`, 1, { legend: digit, ...(shifted && { shifted: shifted[at] }) }),
  )
const SHIFTED_DIGITS = '!@#$%^&*()'
const signs = (...names: [code: string, legend: string, shifted: string, weight?: number][]) =>
  names.map(([code, legend, shifted, weight = 1]) => key(code, weight, { legend, shifted }))
const control = (code: string, weight: number) => key(code, weight, { control: true })

/** The keyboard of an older computer, without a strip. */
export function classicKeyboardRows(platform: string): KeyCell[][] {
  const isMac = platform === 'darwin'
  const named = (code: string, weight: number, legend: string) => key(code, weight, { legend })
  const meta = isMac ? '⌘' : platform === 'win32' ? 'Win' : 'Super'
  // The weights of each row add up to 13, for instance 1.25 + 10 + 1.75 in the first, which keeps
  // the keys equally wide from row to row.
  return [
    [named('Escape', 1.25, 'Esc'), ...digits(), named('Backspace', 1.75, '⌫')],
    [named('Tab', 1.5, 'Tab'), ...letters(TOP), named('Backslash', 1.5, '\\')],
    [named(KEY_CAPS, 1.75, 'Caps'), ...letters(HOME), named('Enter', 2.25, isMac ? 'Return' : 'Enter')],
    [
      ...[named('ShiftLeft', 2, 'Shift'), ...letters(BOTTOM), named('Comma', 1, ','), named('Period', 1, '.')],
      ...[named('ArrowUp', 1, '↑'), named('Slash', 1, '/')],
    ],
    [
      ...[named('ControlLeft', 1.25, 'Ctrl'), named('AltLeft', 1.25, isMac ? 'Option' : 'Alt')],
      ...[named('MetaLeft', 1.5, meta), named('Space', 6, '')],
      ...[named('ArrowLeft', 1, '←'), named('ArrowDown', 1, '↓'), named('ArrowRight', 1, '→')],
    ],
  ]
}

const MAC_MODIFIERS = ['ControlLeft', 'AltLeft', 'MetaLeft']
const OTHER_MODIFIERS = ['ControlLeft', 'MetaLeft', 'AltLeft']

export function keyboardRows(platform: string, topRow: KeyCell[], compact = false, symbols = false): KeyCell[][] {
  const modifiers = platform === 'darwin' ? MAC_MODIFIERS : OTHER_MODIFIERS
  // Both pages have four rows between the top and bottom ones, so changing the page leaves the row
  // heights as they are.
  if (compact) return [topRow, ...(symbols ? symbolRows() : letterRows()), compactBottom(modifiers, symbols)]
  // The same modifier codes stand on both sides of the space bar, so the side goes into the id to
  // keep it unique.
  const side = (codes: string[], name: string, weights: number[]) =>
    codes.map((code, at) => ({ ...key(code, weights[at]), id: `${code}.${name}` }))
  // Below the top row each row adds up to 15 keys. In the last one the up and down arrows count
  // once, as they share a place.
  return [
    topRow,
    [
      ...signs(['Backquote', '`', '~']),
      ...digits(SHIFTED_DIGITS),
      ...signs(['Minus', '-', '_'], ['Equal', '=', '+']),
      key('Backspace', 2),
    ],
    [
      key('Tab', 1.5),
      ...letters(TOP),
      ...signs(['BracketLeft', '[', '{'], ['BracketRight', ']', '}'], ['Backslash', '\\', '|', 1.5]),
    ],
    [key(KEY_CAPS, 1.75), ...letters(HOME), ...signs(['Semicolon', ';', ':'], ['Quote', "'", '"']), key('Enter', 2.25)],
    [
      key('ShiftLeft', 2.25),
      ...letters(BOTTOM),
      ...signs(['Comma', ',', '<'], ['Period', '.', '>'], ['Slash', '/', '?']),
      { ...key('ShiftLeft', 2.75), id: 'ShiftRight' },
    ],
    [
      ...side(modifiers, 'left', [1.25, 1.25, 1.5]),
      key('Space', 5.75),
      ...side(modifiers === MAC_MODIFIERS ? ['MetaLeft', 'AltLeft'] : ['AltLeft', 'ControlLeft'], 'right', [1.25, 1]),
      key('ArrowLeft'),
      key('ArrowUp', 1, { half: 'top' }),
      key('ArrowDown', 1, { half: 'bottom' }),
      key('ArrowRight'),
    ],
  ]
}

const letterRows = (): KeyCell[][] => {
  const home = letters(HOME)
  // Nine letters and two gaps of 0.5 make 10, so these keys are as wide as those of the ten-letter
  // row above, shifted by half a key. The cells are made anew on each call, so changing them here
  // affects no other layout.
  Object.assign(home[0] as KeyCell, { groupGap: 0.5 })
  Object.assign(home.at(-1) as KeyCell, { trailingGap: 0.5 })
  return [
    digits(SHIFTED_DIGITS),
    letters(TOP),
    home,
    [control('ShiftLeft', 1.5), ...letters(BOTTOM), control('Backspace', 1.5)],
  ]
}
const symbolRows = (): KeyCell[][] => [
  digits(SHIFTED_DIGITS),
  [
    ...signs(['Backquote', '`', '~'], ['Minus', '-', '_'], ['Equal', '=', '+'], ['BracketLeft', '[', '{']),
    ...signs(['BracketRight', ']', '}'], ['Backslash', '\\', '|']),
  ],
  [
    ...signs(['Semicolon', ';', ':'], ['Quote', "'", '"'], ['Comma', ',', '<'], ['Period', '.', '>']),
    ...signs(['Slash', '/', '?']),
    key('Insert', 1, { legend: 'Ins' }),
  ],
  [
    control('ShiftLeft', 1.5),
    ...['ArrowLeft', 'ArrowUp', 'ArrowDown', 'ArrowRight'].map((code) => control(code, 1)),
    control('Backspace', 1.5),
  ],
]
/**
 * The page key has no code, since it presses nothing on the computer, and its legend names the
 * page it leads to.
 */
const compactBottom = (modifiers: string[], symbols: boolean): KeyCell[] => [
  ...modifiers.map((code) => ({ ...control(code, 1.2), id: `${code}.left` })),
  { id: KEY_PAGE, weight: 1.2, control: true, legend: symbols ? 'abc' : '#+=' },
  key('Space', 3),
  control('Enter', 2),
]

/** Every row fills the width by itself; the first one may be a lower strip. */
export function keyRects(rows: KeyCell[][], width: number, height: number, strip: KeyStrip | false = {}): KeyRect[] {
  // Six rows in a height of 312 with a default strip: 25 goes to gaps, and 287 / 5.74 makes
  // regular rows 50 and the strip 37 high. A strip with its own height is subtracted first
  // instead, and with `false` all rows are equal.
  const gaps = GAP * (rows.length - 1)
  const fixed = strip ? (strip.height ?? 0) : 0
  const rowUnits = strip ? rows.length - 1 + (strip.height === undefined ? STRIP_HEIGHT : 0) : rows.length
  const regular = Math.max(0, height - gaps - fixed) / Math.max(1, rowUnits)
  const rects: KeyRect[] = []
  let y = 0
  for (const [at, row] of rows.entries()) {
    const isStrip = strip !== false && at === 0
    const rowHeight = isStrip ? (strip.height ?? STRIP_HEIGHT * regular) : regular
    const left = isStrip ? (strip.left ?? 0) : 0
    const right = isStrip ? (strip.right ?? 0) : 0
    rects.push(...rowRects(row, { x: left, y, width: width - left - right, height: rowHeight }))
    y += rowHeight + GAP
  }
  return rects
}

function rowRects(row: KeyCell[], area: { x: number; y: number; width: number; height: number }): KeyRect[] {
  // The lower half key is taken out of the flow, so it uses no width of its own. It is placed only
  // together with an upper one, and a row can hold one such pair.
  const lower = row.find(({ half }) => half === 'bottom')
  const cells = row.filter((cell) => cell !== lower)
  const units = cells.reduce(
    (sum, { weight, groupGap = 0, trailingGap = 0 }) => sum + weight + groupGap + trailingGap,
    0,
  )
  // At a width of 670 and 15 units, 14 gaps of 5 leave 600, so a unit is 40. A key of weight 2
  // then gets 85, just what two single keys and the gap between them take.
  const unit = Math.max(0, area.width - GAP * (units - 1)) / units
  const halfHeight = Math.max(0, area.height - HALF_GAP) / 2
  const rects: KeyRect[] = []
  let { x } = area
  for (const cell of cells) {
    x += (cell.groupGap ?? 0) * (unit + GAP)
    const rect = { ...cell, x, y: area.y, width: cell.weight * unit + (cell.weight - 1) * GAP, height: area.height }
    if (cell.half === 'top') {
      rect.height = halfHeight
      rects.push(rect)
      // Position and width come from the upper key; id, code and legend come from the lower one.
      // In a row 50 high both are 23.75 high, and the lower begins at 26.25.
      if (lower) rects.push({ ...rect, ...lower, y: area.y + halfHeight + HALF_GAP })
    } else rects.push(rect)
    x += rect.width + (cell.trailingGap ?? 0) * (unit + GAP) + GAP
  }
  return rects
}

/** The key nearest to a touch: between two keys it still hits one. */
export function keyAt(rects: readonly KeyRect[], x: number, y: number): KeyRect | null {
  let nearest: KeyRect | null = null
  let least = Number.POSITIVE_INFINITY
  for (const rect of rects) {
    // Zero while the touch is within the key's sides, otherwise the way to the nearer side.
    const dx = Math.max(rect.x - x, 0, x - rect.x - rect.width)
    const dy = Math.max(rect.y - y, 0, y - rect.y - rect.height)
    const distance = Math.hypot(dx, dy)
    // With keys at 0 to 40 and 45 to 85, a touch at 42 is 2 from the first and 3 from the second.
    // At 42.5 the earlier key wins, as only a smaller distance replaces it. However far off a
    // touch is, it gets a key; an empty list gives null.
    if (distance < least) [nearest, least] = [rect, distance]
  }
  return nearest
}
