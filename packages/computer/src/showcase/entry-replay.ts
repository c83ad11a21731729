import type { Desktop } from '../desktop.ts'

export const ENTRY_REPLAY = 'visual-entry-replay-'
const FIRST_DELAYS = [0, 16, 100, 299, 301, 1_200]
const LATE_MS = 10_000
const STEP_MS = 400
const STALL_AFTER_MS = 550

/** When the first row arrives, by the number at the end of the task's id, and whether the reader is held up. */
export function replayPlan(sessionId: string): { number: number; delayMs: number; stalls: boolean } {
  const number = Number(sessionId.slice(sessionId.lastIndexOf('-') + 1)) || 0
  return { number, delayMs: number >= 60 ? LATE_MS : (FIRST_DELAYS[number % 6] ?? 0), stalls: number >= 20 }
}

/**
 * Tasks that are empty when somebody opens them and fill in the moments after: whoever opens one must see the last row
 * without doing anything. `stall` keeps the reader's program busy meanwhile, where that is this one.
 */
export function replayEntries({ history, sessions, options }: Desktop, stall?: () => void): void {
  const begun = new Set<string>()
  history.onRead = (sessionId) => {
    if (!sessionId.startsWith(ENTRY_REPLAY) || begun.has(sessionId)) return
    begun.add(sessionId)
    const { number, delayMs, stalls } = replayPlan(sessionId)
    const rows = [
      { role: 'user', content: 'First message after an empty task' },
      { role: 'assistant', content: 'The task is running.' },
      { role: 'assistant', content: `Completed replay ${number}. This result must be visible.` },
    ]
    for (const [at, row] of rows.entries())
      options.clock.setTimeout(() => void sessions.writeAlone(sessionId, row), delayMs + at * STEP_MS)
    if (stalls && stall) options.clock.setTimeout(stall, delayMs + STALL_AFTER_MS)
  }
}
