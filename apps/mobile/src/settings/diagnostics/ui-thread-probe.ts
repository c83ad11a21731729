import { scheduleOnRN, scheduleOnUI } from 'react-native-worklets'

export const UI_THREAD_STALL_MS = 1_000

type Ping = (answer: () => void) => void

/** A round trip through the thread that draws. */
export const createWorkletUiPing = (): Ping => (answer) =>
  scheduleOnUI(() => {
    'worklet'
    scheduleOnRN(answer)
  })

interface ProbeOptions {
  ping: Ping
  now: () => number
  onLag(lagMs: number): void
  onUnanswered(pendingMs: number): void
}

/** Sends one ping at a time; the next sample tells how long an unanswered one has waited. */
export function createUiThreadProbe({ ping, now, onLag, onUnanswered }: ProbeOptions) {
  let sentAt: number | null = null
  let round = 0
  return {
    sample(): void {
      if (sentAt !== null) {
        onUnanswered(now() - sentAt)
        return
      }
      const started = now()
      round += 1
      const own = round
      sentAt = started
      ping(() => {
        if (own !== round || sentAt === null) return
        sentAt = null
        onLag(now() - started)
      })
    },
    reset(): void {
      round += 1
      sentAt = null
    },
  }
}
