/*
 * Checks the pure input rules with fixed numbers: the keyboard shift, phone numbers, legal links
 * and codes.
 */
import { expect, test } from 'vitest'
import { parseLegalSegments } from './legal-links'
import {
  computeLoginKeyboardShift,
  controlsFullyVisibleAfterShift,
  digitsOfCode,
  isCompleteCnPhone,
  type LoginKeyboardShiftInput,
  sanitizeCnPhoneInput,
} from './login-input-rules'

/**
 * The controls may rise by at most 300 - 50 = 250; each case below changes only what it needs.
 */
const window: LoginKeyboardShiftInput = {
  keyboard: { x: 0, y: 500, width: 400, height: 300 },
  visible: true,
  controlsUnion: { x: 20, y: 300, width: 360, height: 300 },
  safeTop: 50,
  viewportWidth: 400,
  viewportHeight: 800,
  fullViewportHeight: 800,
  systemBarBottom: 0,
  panelBottomY: 600,
  platform: 'android',
}

// Docked: the keyboard's top is 800 - 300 = 500, so 600 + 10 - 500 = 110. In the shrunk window the
// top is 480, which gives 130. A panel bottom at 790 would need 300 and is cut to 250. A width of
// 300 is below 95% of 400 and counts as floating.
test.each([
  ['docked', {}, { shift: 110, mode: 'docked' }],
  ['docked, the window already shrunk', { viewportHeight: 480 }, { shift: 130, mode: 'docked' }],
  ['too high for the controls', { panelBottomY: 790 }, { shift: 250, mode: 'clamped-fallback' }],
  [
    'floating',
    { keyboard: { x: 0, y: 500, width: 300, height: 300 } },
    { shift: 0, mode: 'android-floating-exception' },
  ],
  ['hidden', { visible: false }, { shift: 0, mode: 'hidden' }],
])('a keyboard that is %s', (_name, change, expected) => {
  const input = { ...window, ...change }
  const result = computeLoginKeyboardShift(input)
  expect(result).toEqual(expected)
  if (result.mode === 'docked') expect(controlsFullyVisibleAfterShift(input, result.shift)).toBe(true)
})

test('a pasted number loses its country code, a short one keeps what was typed', () => {
  // The prefix goes only when more than 11 digits begin with 86, so '8613' survives; the last
  // sample has 14 digits and is cut to 11.
  expect(['+86 138-0013-8000', '8613800138000', '8613', '13800138000999'].map(sanitizeCnPhoneInput)).toEqual([
    '13800138000',
    '13800138000',
    '8613',
    '13800138000',
  ])
  expect(['13800138000', '12800138000', '1380013800'].map(isCompleteCnPhone)).toEqual([true, false, false])
})

test('a statement is split at its links, and a link that is not closed stays text', () => {
  expect(parseLegalSegments('I accept <terms>Terms</terms> and <privacy>Policy</privacy>')).toEqual([
    { kind: 'text', text: 'I accept ' },
    { kind: 'terms', text: 'Terms' },
    { kind: 'text', text: ' and ' },
    { kind: 'privacy', text: 'Policy' },
  ])
  // The closing tag must match the opening one.
  expect(parseLegalSegments('<terms>Terms</privacy>')).toEqual([{ kind: 'text', text: '<terms>Terms</privacy>' }])
})

test('a code that is pasted as a message writes it keeps all its digits', () => {
  // Blanks go before the cut to six, so '399 780' keeps its last digit.
  expect(['399 780', ' 399-780\n', '3997801'].map(digitsOfCode)).toEqual(['399780', '399780', '399780'])
})
