import type { SharedTaskDetail } from '@/invitations/shared-task-api'
import { isSharedTaskGone } from '@/invitations/shared-task-errors'
import { type Clock, systemClock, type Timer } from '@/lib/clock'

const PERIOD_MS = 5_000

interface WatchOptions {
  sharedTaskId: string
  sessionId: string
  read(): Promise<Pick<SharedTaskDetail, 'sharedTaskId' | 'sessionId' | 'status'>>
  isCurrent(): boolean
  /** Called once, when the user takes no part in the task any more. */
  onRevoked(): void
  clock?: Clock
}

/** Asks about the task until it has ended. A service that can't be reached ends nothing. Returns what stops it. */
export function watchSharedTaskAccess(options: WatchOptions): () => void {
  const { sharedTaskId, sessionId, read, isCurrent, onRevoked, clock = systemClock } = options
  let isEnded = false
  let timer: Timer | null = null
  const isLive = () => !isEnded && isCurrent()

  async function hasEnded(): Promise<boolean> {
    try {
      const task = await read()
      return task.sharedTaskId === sharedTaskId && task.sessionId === sessionId && task.status === 'closed'
    } catch (error) {
      return isSharedTaskGone(error)
    }
  }
  async function check(): Promise<void> {
    if (!isLive()) return
    const gone = await hasEnded()
    if (!isLive()) return
    if (gone) {
      isEnded = true
      onRevoked()
    } else timer = clock.setTimeout(() => void check(), PERIOD_MS)
  }
  void check()
  return () => {
    isEnded = true
    clock.clearTimeout(timer)
  }
}
