import type { DesktopInput } from 'tamber-shared/remote-desktop/input'
import { DESKTOP_INPUT_MAX_EVENTS } from 'tamber-shared/remote-desktop/protocol'

/**
 * What the user does, on its way to the computer: one request at a time, so that all of it arrives once and in order
 * however long the way is. Only moves of the pointer melt together.
 */
export class InputQueue {
  private readonly send: (events: DesktopInput[]) => Promise<unknown>
  private readonly onFailure: (error: unknown) => void
  private waiting: DesktopInput[] = []
  private isSending = false
  private generation = 0

  constructor(send: (events: DesktopInput[]) => Promise<unknown>, onFailure: (error: unknown) => void) {
    this.send = send
    this.onFailure = onFailure
  }

  add(events: readonly DesktopInput[]): void {
    for (const event of events) {
      if (event.kind === 'move' && this.waiting.at(-1)?.kind === 'move') this.waiting.pop()
      this.waiting.push(event)
    }
    void this.flush()
  }

  /** The viewing has ended: nothing of it may reach the next one. */
  clear(): void {
    this.waiting = []
    this.isSending = false
    this.generation += 1
  }

  private async flush(): Promise<void> {
    if (this.isSending || this.waiting.length === 0) return
    const { generation } = this
    const events = this.waiting.splice(0, DESKTOP_INPUT_MAX_EVENTS)
    this.isSending = true
    try {
      await this.send(events)
    } catch (error) {
      if (generation !== this.generation) return
      // What follows was meant for what is now missing. Whatever is down goes up.
      this.waiting = [{ kind: 'release' }]
      this.onFailure(error)
    }
    if (generation !== this.generation) return
    this.isSending = false
    void this.flush()
  }
}
