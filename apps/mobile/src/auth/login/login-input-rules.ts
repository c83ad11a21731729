/** What the login screen does with typed numbers, the keyboard and a deferred consent. Pure rules, all lengths in pixels. */

export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

export const DOCKED_KEYBOARD_WIDTH_RATIO = 0.95
export const LOGIN_KEYBOARD_PANEL_GAP = 10
export const LOGIN_KEYBOARD_RESIZE_THRESHOLD = 10
export const CN_PHONE_LENGTH = 11
export const CN_PHONE_PREFIX = '+86'

export interface LoginKeyboardShiftInput {
  keyboard: Rect | null
  visible: boolean
  /** Encloses all login controls. */
  controlsUnion: Rect
  /** The highest line that controls may reach. */
  safeTop: number
  viewportWidth: number
  viewportHeight: number
  /** Without the keyboard. */
  fullViewportHeight: number
  systemBarBottom: number
  panelBottomY: number
  platform: 'android' | 'ios' | 'web'
}

export interface LoginKeyboardShift {
  shift: number
  mode: 'hidden' | 'android-floating-exception' | 'floating-clear' | 'floating-overlap' | 'docked' | 'clamped-fallback'
}

/** Touching edges do not count. */
export function rectsIntersect(a: Rect, b: Rect): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height
}

export function isDockedKeyboard(keyboard: Pick<Rect, 'width'>, viewportWidth: number): boolean {
  return keyboard.width >= viewportWidth * DOCKED_KEYBOARD_WIDTH_RATIO
}

function shownKeyboard({ visible, keyboard }: LoginKeyboardShiftInput): Rect | null {
  return visible && keyboard && keyboard.height > 0 ? keyboard : null
}

/** Android reports where the keyboard is before or after it shrinks the window, so only one of the two can be trusted. */
function dockedTop(keyboard: Rect, input: LoginKeyboardShiftInput): number {
  const { viewportHeight, fullViewportHeight, systemBarBottom, platform } = input
  const isShrunk = fullViewportHeight - viewportHeight > LOGIN_KEYBOARD_RESIZE_THRESHOLD
  if (platform === 'android' && !isShrunk) return Math.max(0, fullViewportHeight - keyboard.height - systemBarBottom)
  return Math.min(keyboard.y, viewportHeight)
}

/** How far the controls rise so that the keyboard leaves them free; never above the safe top. */
export function computeLoginKeyboardShift(input: LoginKeyboardShiftInput): LoginKeyboardShift {
  const keyboard = shownKeyboard(input)
  if (!keyboard) return { shift: 0, mode: 'hidden' }
  const { controlsUnion: controls, safeTop, panelBottomY, platform } = input
  const largest = Math.max(0, controls.y - safeTop)
  const upTo = (need: number, mode: LoginKeyboardShift['mode']): LoginKeyboardShift =>
    need > largest ? { shift: largest, mode: 'clamped-fallback' } : { shift: need, mode }

  if (isDockedKeyboard(keyboard, input.viewportWidth))
    return upTo(Math.max(0, panelBottomY + LOGIN_KEYBOARD_PANEL_GAP - dockedTop(keyboard, input)), 'docked')
  if (platform === 'android') return { shift: 0, mode: 'android-floating-exception' }
  if (!rectsIntersect(keyboard, controls)) return { shift: 0, mode: 'floating-clear' }
  return upTo(Math.max(0, controls.y + controls.height - keyboard.y), 'floating-overlap')
}

export function controlsFullyVisibleAfterShift(input: LoginKeyboardShiftInput, shift: number): boolean {
  const moved = { ...input.controlsUnion, y: input.controlsUnion.y - shift }
  if (moved.y < input.safeTop) return false
  const keyboard = shownKeyboard(input)
  if (!keyboard) return true
  if (!isDockedKeyboard(keyboard, input.viewportWidth)) return !rectsIntersect(moved, keyboard)
  return moved.y + moved.height <= dockedTop(keyboard, input)
}

/** The digits of a mainland number as typed or pasted, without the country code. */
export function sanitizeCnPhoneInput(text: string): string {
  const digits = text.replace(/\D/g, '')
  const national = digits.length > CN_PHONE_LENGTH && digits.startsWith('86') ? digits.slice(2) : digits
  return national.slice(0, CN_PHONE_LENGTH)
}

export function isCompleteCnPhone(text: string): boolean {
  return /^1[3-9]\d{9}$/.test(text)
}

export function toCnE164(digits: string): string {
  return CN_PHONE_PREFIX + digits
}

/** The moment at which a sign-in was asked for that waits for the user's consent. */
export interface ConsentStamp {
  step: string
  busy: boolean
  authenticated: boolean
}

export function makeConsentStamp(step: string | null | undefined, busy: boolean, authenticated: boolean): ConsentStamp {
  return { step: step ?? 'unknown', busy, authenticated }
}

/** Whether what was asked for still makes sense now. */
export function canResumePendingConsent(requested: ConsentStamp, now: ConsentStamp): boolean {
  return !now.authenticated && !now.busy && now.step === requested.step
}

export const CODE_LENGTH = 6

/** Messages write codes in groups: the field itself must not cut what is pasted before the blanks are out. */
export const digitsOfCode = (text: string): string => text.replace(/\D/g, '').slice(0, CODE_LENGTH)
