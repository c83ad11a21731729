/*
 * Makes a random code for a purpose and a contact, holds it in memory, sends it through the outbox
 * and lets check spend it once.
 */
import { randomInt } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { Refusal } from '../../server/reply.ts'
import type { Outbox } from '../outbox.ts'

const CODE_LIFETIME_MS = 600_000
const CODE_ATTEMPTS = 5

/** Six-digit codes, each good for one purpose and one contact. They don't outlive the process: ask for another. */
export interface Codes {
  send(purpose: string, contact: string): void
  /** Spends the code, or throws why it does not hold. */
  check(purpose: string, contact: string, code: unknown, refusal?: { status: number; code: string }): void
}

export function createCodes(clock: Clock, outbox: Outbox): Codes {
  const open = new Map<string, { code: string; expiresAt: number; attempts: number }>()
  return {
    send(purpose, contact) {
      // Padded as text, so 42 becomes 000042.
      const code = String(randomInt(1_000_000)).padStart(6, '0')
      // Replaces an earlier code for the same purpose and contact and starts the count of attempts
      // afresh.
      open.set(`${purpose} ${contact}`, { code, expiresAt: clock.now() + CODE_LIFETIME_MS, attempts: 0 })
      outbox.send(contact, 'code', code)
    },
    check(purpose, contact, code, refusal = { status: 400, code: 'INVALID_CODE' }) {
      const key = `${purpose} ${contact}`
      const entry = open.get(key)
      if (!entry) throw new Refusal(refusal.status, refusal.code, 'Ask for a new code')
      if (entry.expiresAt <= clock.now()) throw new Refusal(400, 'CODE_EXPIRED', 'Ask for a new code')
      // Five wrong codes use the entry up: the sixth try is refused even with the right one.
      if (entry.attempts >= CODE_ATTEMPTS) throw new Refusal(403, 'CODE_ATTEMPTS_EXCEEDED', 'Ask for a new code')
      // The type counts too: a number never equals the stored text.
      if (code !== entry.code) {
        entry.attempts += 1
        throw new Refusal(refusal.status, refusal.code, 'The code is not right')
      }
      open.delete(key)
    },
  }
}
