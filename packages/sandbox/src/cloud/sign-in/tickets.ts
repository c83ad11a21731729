import { randomBytes } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'

/** Unguessable names for steps that are under way: a login, a captcha, an authorization. Each ends by itself. */
export interface Tickets<Value> {
  /** `name` when the ticket must have a form of its own; it must be unguessable too. */
  issue(value: Value, name?: string): string
  find(ticket: unknown): Value | null
  /** Finds it for the last time. */
  take(ticket: unknown): Value | null
}

export function createTickets<Value>(clock: Clock, lifetimeMs = 600_000): Tickets<Value> {
  const open = new Map<string, { value: Value; expiresAt: number }>()
  const find = (ticket: unknown) => {
    const entry = typeof ticket === 'string' ? open.get(ticket) : undefined
    return entry && entry.expiresAt > clock.now() ? entry.value : null
  }
  return {
    issue(value, ticket = randomBytes(32).toString('base64url')) {
      for (const [old, entry] of open) if (entry.expiresAt <= clock.now()) open.delete(old)
      open.set(ticket, { value, expiresAt: clock.now() + lifetimeMs })
      return ticket
    },
    find,
    take(ticket) {
      const value = find(ticket)
      open.delete(String(ticket))
      return value
    },
  }
}
