import type { Clock, Timer } from 'tamber-shared/clock'
import { TAMBER_EVENT_BATCH_CHANNEL } from 'tamber-shared/envelope'

export interface Push {
  channel: string
  payload: unknown
  ownerStamp?: unknown
}

const HOLD_MS = 60

/** Gathers the text deltas of a short while into one push. Whatever else is sent lets the held ones go first. */
export class EventBatches {
  private readonly clock: Clock
  private readonly send: (push: Push) => void
  private held: { sessionId: string; events: object[] } | null = null
  private timer: Timer | null = null

  constructor(clock: Clock, send: (push: Push) => void) {
    this.clock = clock
    this.send = send
  }

  /** False when the push is none that can wait. */
  hold({ channel, payload }: Push): boolean {
    const { sessionId, event } = payload as { sessionId?: string; event?: { type?: string } }
    if (channel !== 'tamber:event' || event?.type !== 'text' || !sessionId) return false
    if (this.held && this.held.sessionId !== sessionId) this.flush()
    if (this.held) this.held.events.push(payload as object)
    else {
      this.held = { sessionId, events: [payload as object] }
      this.timer = this.clock.setTimeout(() => this.flush(), HOLD_MS)
    }
    return true
  }

  clear(): void {
    this.held = null
    this.clock.clearTimeout(this.timer)
  }

  flush(): void {
    const { held } = this
    if (!held) return
    this.clear()
    if (held.events.length === 1) this.send({ channel: 'tamber:event', payload: held.events[0] })
    else this.send({ channel: TAMBER_EVENT_BATCH_CHANNEL, payload: held })
  }
}
