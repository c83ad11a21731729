import type { DesktopInput } from 'tamber-shared/remote-desktop/input'

/** These two never reach the computer. */
export const KEY_FN = 'Fn'
export const KEY_CAPS = 'CapsLock'

export type KeyEvent = Extract<DesktopInput, { kind: 'key' }>
export type Latch = 'once' | 'locked' | 'held' | null

const MODIFIERS = ['ControlLeft', 'AltLeft', 'ShiftLeft', 'MetaLeft']
const LATCHABLE = new Set([...MODIFIERS, KEY_FN])
const FN_LAYER: Record<string, string> = {
  ...Object.fromEntries(Array.from({ length: 9 }, (_, at) => [`Digit${at + 1}`, `F${at + 1}`])),
  ...{ Digit0: 'F10', Minus: 'F11', Equal: 'F12', Backspace: 'Delete' },
  ...{ ArrowLeft: 'Home', ArrowRight: 'End', ArrowUp: 'PageUp', ArrowDown: 'PageDown' },
}

/** What a key stands for while Fn is on. */
export const fnLayerCode = (code: string): string => FN_LAYER[code] ?? code

const key = (code: string, down: boolean): KeyEvent => ({ kind: 'key', code, down })

/**
 * Turns touches on an on-screen keyboard into presses of real keys. A tapped modifier waits for the next key, a second
 * tap keeps it, a third lets it go; the computer hears of it only together with a key that uses it.
 */
export class RemoteKeyInput {
  caps = false
  private readonly held = new Map<number, { code: string; used: boolean }>()
  private readonly presses = new Map<number, string[]>()
  private readonly latches = new Map<string, 'once' | 'locked'>()
  /** Down on the computer, in the order in which they went down. */
  private remote: string[] = []

  latch(code: string): Latch {
    if (code === KEY_CAPS) return this.caps ? 'locked' : null
    if (this.heldCodes().includes(code)) return 'held'
    return this.latches.get(code) ?? null
  }
  uppercase(): boolean {
    return (this.latch('ShiftLeft') !== null) !== this.caps
  }

  press(pointer: number, pressed: string): KeyEvent[] {
    if (this.held.has(pointer) || this.presses.has(pointer)) return []
    if (pressed === KEY_CAPS) this.caps = !this.caps
    else if (LATCHABLE.has(pressed)) this.held.set(pointer, { code: pressed, used: false })
    else return this.pressChord(pointer, pressed)
    return []
  }

  release(pointer: number, cancelled = false): KeyEvent[] {
    const held = this.held.get(pointer)
    this.held.delete(pointer)
    if (held && !held.used && !cancelled) this.advanceLatch(held.code)
    this.presses.delete(pointer)
    const used = [...this.held.values()].filter((entry) => entry.used).map(({ code }) => code)
    return this.lift(new Set([...[...this.presses.values()].flat(), ...used]))
  }

  /** All up, for something else that types; `resync` puts held modifiers down again. */
  suspend(): KeyEvent[] {
    return this.remote.toReversed().map((code) => key(code, false))
  }
  resync(): KeyEvent[] {
    this.remote = this.remote.filter((code) => MODIFIERS.includes(code))
    return this.remote.map((code) => key(code, true))
  }

  reset(): void {
    this.held.clear()
    this.presses.clear()
    this.latches.clear()
    this.remote = []
    this.caps = false
  }

  advanceLatch(code: string): void {
    const latch = this.latches.get(code)
    if (latch === 'locked') this.latches.delete(code)
    else this.latches.set(code, latch === 'once' ? 'locked' : 'once')
  }

  private pressChord(pointer: number, pressed: string): KeyEvent[] {
    const active = new Set([...this.latches.keys(), ...this.heldCodes()])
    for (const entry of this.held.values()) entry.used = true
    const code = active.has(KEY_FN) ? fnLayerCode(pressed) : pressed
    if (this.caps && /^Key[A-Z]$/.test(code) && !active.delete('ShiftLeft')) active.add('ShiftLeft')
    const chord = [...MODIFIERS.filter((modifier) => active.has(modifier)), code]
    this.presses.set(pointer, chord)
    for (const [latched, latch] of this.latches) if (latch === 'once') this.latches.delete(latched)
    const strange = new Set(this.remote.filter((down) => !MODIFIERS.includes(down) || chord.includes(down)))
    const ups = this.lift(strange)
    const downs = chord.filter((part) => !this.remote.includes(part))
    this.remote.push(...downs)
    return [...ups, ...downs.map((part) => key(part, true))]
  }

  private lift(kept: ReadonlySet<string>): KeyEvent[] {
    const lifted = this.remote.filter((code) => !kept.has(code))
    this.remote = this.remote.filter((code) => kept.has(code))
    return lifted.toReversed().map((code) => key(code, false))
  }
  private heldCodes(): string[] {
    return [...this.held.values()].map(({ code }) => code)
  }
}
