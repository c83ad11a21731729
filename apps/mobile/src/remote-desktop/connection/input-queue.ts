import { type DesktopInput, isDesktopInput } from 'tamber-shared/remote-desktop/input'
import { DESKTOP_INPUT_MAX_EVENTS } from 'tamber-shared/remote-desktop/protocol'

const isGliding = (event: DesktopInput) =>
  event.kind === 'touch' && event.touches.every(({ phase }) => phase === 'moved' || phase === 'stationary')
const fingersOf = (event: DesktopInput) =>
  event.kind === 'touch'
    ? event.touches
        .map(({ id }) => id)
        .sort()
        .join()
    : ''

/** Both in one, where what lies between them says nothing; else null. */
function meltTogether(before: DesktopInput | undefined, event: DesktopInput): DesktopInput | null {
  if (before?.kind === 'move' && event.kind === 'move') return event
  if (before?.kind === 'scroll' && event.kind === 'scroll') {
    const sum = { kind: 'scroll' as const, dx: before.dx + event.dx, dy: before.dy + event.dy }
    return isDesktopInput(sum) ? sum : null
  }
  const isSameStroke = before && isGliding(before) && isGliding(event) && fingersOf(before) === fingersOf(event)
  if (!isSameStroke || before.kind !== 'touch' || event.kind !== 'touch') return null
  // A finger that rests now may have moved just before.
  const hasMoved = new Set(before.touches.filter(({ phase }) => phase === 'moved').map(({ id }) => id))
  const touches = event.touches.map((touch) => (hasMoved.has(touch.id) ? { ...touch, phase: 'moved' as const } : touch))
  return { ...event, touches }
}

/**
 * What the user does, on its way to the computer: one request at a time, so that all of it arrives once and in order
 * however long the way is. Only what glides melts together.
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
      const melted = meltTogether(this.waiting.at(-1), event)
      if (melted) this.waiting.pop()
      this.waiting.push(melted ?? event)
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
