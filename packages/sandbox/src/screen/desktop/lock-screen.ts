/*
 * Collects a typed attempt, compares it with the password on a newline and paints the lock picture
 * over the whole area. `type` feeds the attempt, `key` shortens it and the private `enter`
 * decides; `draw` only reads what they left.
 */
import type { SKRSContext2D } from '@napi-rs/canvas'
import { SANS } from './app.ts'

/** Stands before everything until the password is typed. */
export class LockScreen {
  isLocked = false
  private readonly password: string
  private typed = ''
  private wasWrong = false

  constructor(password: string) {
    this.password = password
  }
  lock(): void {
    this.isLocked = true
    this.typed = ''
    this.wasWrong = false
  }
  type(text: string): void {
    // A newline inside the text submits at once and the rest starts the next attempt: 'ab\ncd'
    // checks 'ab' and leaves 'cd' typed.
    for (const letter of text) {
      if (letter !== '\n') this.typed += letter
      else this.enter()
    }
  }
  key(code: string): void {
    if (code === 'Backspace') this.typed = [...this.typed].slice(0, -1).join('')
  }
  draw(context: SKRSContext2D, width: number, height: number): void {
    context.fillStyle = '#1d2b24'
    context.fillRect(0, 0, width, height)
    context.textAlign = 'center'
    context.textBaseline = 'middle'
    context.fillStyle = '#ffffff'
    context.font = `28px ${SANS}`
    context.fillText('Locked', width / 2, height / 2 - 70)
    context.font = `16px ${SANS}`
    const hint = this.wasWrong ? 'That was another word.' : 'Type the password of the sandbox, then Enter.'
    context.fillText(hint, width / 2, height / 2 + 50)
    context.strokeStyle = '#ffffff'
    context.strokeRect(width / 2 - 140, height / 2 - 22, 280, 44)
    context.fillText('•'.repeat([...this.typed].length), width / 2, height / 2)
    // The alignment outlives this call on the context, and text drawn later from its left edge
    // would shift.
    context.textAlign = 'left'
  }
  private enter(): void {
    this.isLocked = this.typed !== this.password
    this.wasWrong = this.isLocked
    this.typed = ''
  }
}
