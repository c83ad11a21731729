import { sessionTopic } from 'tamber-shared/event-topics'
import type { PushToPhones } from '../desktop.ts'
import type { HostStore } from './store.ts'

export interface Activity {
  phase: 'running' | 'needs-interaction' | 'completed' | 'error'
  workingPhase?: string
  interactionKind?: string
}
export interface ActivityCounts {
  waiting: number
  running: number
  /** Ended, and nobody has looked. */
  unread: number
}
/** Called after each change; `news` is what the user should hear of. */
export type ActivityReport = (
  counts: ActivityCounts,
  news: { sessionId: string; phase: Activity['phase'] } | null,
) => void
type Unseen = Record<string, 'completed' | 'error'>

/** What each session is busy with, and which ends nobody has looked at yet. The list of tasks lives by this alone. */
export class Activities {
  private readonly store: HostStore
  private readonly push: PushToPhones
  private readonly isWatched: (topic: string) => boolean
  private readonly report: ActivityReport
  private readonly current = new Map<string, Activity>()

  constructor(
    store: HostStore,
    push: PushToPhones,
    isWatched: (topic: string) => boolean,
    report: ActivityReport = () => {},
  ) {
    this.store = store
    this.push = push
    this.isWatched = isWatched
    this.report = report
  }

  /** `isSeen`: the user knows already, having done it. */
  show(sessionId: string, activity: Activity, isSeen = false): void {
    const isOver = activity.phase === 'completed' || activity.phase === 'error'
    if (isOver) this.current.delete(sessionId)
    else this.current.set(sessionId, activity)
    const needsUser = isOver
      ? !isSeen && !this.isWatched(sessionTopic(sessionId))
      : activity.phase === 'needs-interaction'
    this.mark(sessionId, isOver && needsUser ? (activity.phase as 'completed' | 'error') : null)
    this.tell(sessionId, activity, needsUser)
    this.report(this.counts(), needsUser ? { sessionId, phase: activity.phase } : null)
  }

  /** Somebody has looked at the session. */
  see(sessionId: string): void {
    const phase = this.unseen()[sessionId]
    if (!phase) return
    this.mark(sessionId, null)
    this.tell(sessionId, { phase }, false)
    this.report(this.counts(), null)
  }

  /** Sessions that run or wait to be seen; any other is idle. */
  snapshot(isRunning: (sessionId: string) => boolean) {
    const unseen = this.unseen()
    return [...new Set([...this.current.keys(), ...Object.keys(unseen)])].map((sessionId) => {
      const activityPhase = this.current.get(sessionId)?.phase ?? unseen[sessionId] ?? 'idle'
      return {
        sessionId,
        isTurnRunning: isRunning(sessionId),
        activityPhase,
        activityAttention: activityPhase !== 'running',
      }
    })
  }

  mark(sessionId: string, phase: 'completed' | 'error' | null): void {
    const { [sessionId]: held, ...others } = this.unseen()
    if ((held ?? null) === phase) return
    this.store.setValue('unseen', phase ? { ...others, [sessionId]: phase } : others)
  }

  counts(): ActivityCounts {
    const phases = [...this.current.values()].map(({ phase }) => phase)
    return {
      waiting: phases.filter((phase) => phase === 'needs-interaction').length,
      running: phases.filter((phase) => phase === 'running').length,
      unread: Object.keys(this.unseen()).length,
    }
  }

  private unseen(): Unseen {
    return this.store.value<Unseen>('unseen', {})
  }
  private tell(sessionId: string, activity: Activity, attention: boolean): void {
    this.push('local-db:sessions:activity', { sessionId, ...activity, attention })
  }
}
