import type { SessionRecord } from 'tamber-shared/records'
import { Listeners } from '@/lib/listeners'

/** What a caller captures before it reads, and shows again when it wants to write what it read. */
export interface MessageAuthority {
  readonly sessionId: string
  readonly generation: number
}
/** The same for a read on behalf of a session that nobody has opened yet. */
export interface UnenteredAuthority extends MessageAuthority {
  readonly resetEpoch: number
}
/** Somebody needs the session's messages although they are not on screen. */
export interface MessageWork {
  update(active: boolean): void
  release(): void
}
/** Gives back what a left session holds; false while something still needs it. */
export type Reclaimer = (sessionId: string, request: unknown) => boolean

interface Entry {
  generation: number
  visible: boolean
  pendingReclaim: unknown
  work: Map<symbol, boolean>
  workEpoch: number
  reclaimScheduled: boolean
}
const fresh = (): Entry => ({
  generation: 0,
  visible: false,
  pendingReclaim: null,
  work: new Map(),
  workEpoch: 0,
  reclaimScheduled: false,
})
const hasActiveWork = ({ work }: Entry) => [...work.values()].includes(true)

export type SessionMessageLifecycle = ReturnType<typeof createSessionMessageLifecycleController>

/**
 * Who may still write a session's messages. Reads outlive the screen that began them: each `enter`, `leave` and
 * `forget` is a new generation, and what was captured under an older one commits nothing.
 */
export function createSessionMessageLifecycleController() {
  const entries = new Map<string, Entry>()
  const listeners = new Listeners()
  let generations = 0
  let resetEpoch = 0
  let reclaimer: Reclaimer | null = null

  const peek = (sessionId: string): Entry => entries.get(sessionId) ?? fresh()
  const open = (sessionId: string): Entry => {
    const entry = peek(sessionId)
    entries.set(sessionId, entry)
    return entry
  }
  const isReclaimable = (entry: Entry) => !entry.visible && entry.pendingReclaim !== null && !hasActiveWork(entry)

  /** On a microtask, so that leaving in the middle of a change never takes away what that change still reads. */
  function scheduleReclaim(sessionId: string, entry: Entry): void {
    if (entry.reclaimScheduled || !isReclaimable(entry)) return
    entry.reclaimScheduled = true
    const { generation } = entry
    queueMicrotask(() => {
      if (entries.get(sessionId) !== entry) return
      entry.reclaimScheduled = false
      if (entry.generation !== generation) return scheduleReclaim(sessionId, entry)
      if (isReclaimable(entry) && reclaimer?.(sessionId, entry.pendingReclaim) === true) entry.pendingReclaim = null
    })
  }

  function enter(sessionId: string): MessageAuthority {
    const entry = open(sessionId)
    entry.generation = ++generations
    entry.visible = true
    entry.pendingReclaim = null
    listeners.emit()
    return { sessionId, generation: entry.generation }
  }

  /** False when the authority is of an earlier visit: somebody else shows the session now. */
  function leave(sessionId: string, request: unknown, authority?: MessageAuthority): boolean {
    const entry = open(sessionId)
    if (authority) {
      const isCurrent = authority.sessionId === sessionId && authority.generation === entry.generation && entry.visible
      if (!isCurrent) return false
    }
    entry.generation = ++generations
    entry.visible = false
    entry.pendingReclaim = request
    listeners.emit()
    scheduleReclaim(sessionId, entry)
    return true
  }

  function acquireWork(sessionId: string, active = false): MessageWork {
    const entry = open(sessionId)
    const token = Symbol(sessionId)
    const { workEpoch } = entry
    const isHeld = () => entries.get(sessionId) === entry && entry.workEpoch === workEpoch && entry.work.has(token)
    entry.work.set(token, active)
    return {
      update(next) {
        if (!isHeld()) return
        entry.work.set(token, next)
        if (!next) scheduleReclaim(sessionId, entry)
      },
      release() {
        if (!isHeld()) return
        entry.work.delete(token)
        scheduleReclaim(sessionId, entry)
      },
    }
  }

  function forget(sessionId: string): void {
    const entry = open(sessionId)
    Object.assign(entry, { ...fresh(), generation: ++generations, workEpoch: entry.workEpoch + 1 })
    listeners.emit()
  }

  return {
    enter,
    leave,
    acquireWork,
    forget,
    setReclaimer(next: Reclaimer): void {
      reclaimer = next
    },
    capture: (sessionId: string): MessageAuthority => ({ sessionId, generation: peek(sessionId).generation }),
    captureUnentered: (sessionId: string): UnenteredAuthority => ({
      sessionId,
      generation: peek(sessionId).generation,
      resetEpoch,
    }),
    canCommit(authority: MessageAuthority | null | undefined): boolean {
      if (!authority) return false
      const { visible, generation } = peek(authority.sessionId)
      return visible && generation === authority.generation
    },
    canCommitUnentered(authority: UnenteredAuthority | null | undefined): boolean {
      if (authority?.resetEpoch !== resetEpoch) return false
      const { visible, generation } = peek(authority.sessionId)
      return !visible && generation === 0 && authority.generation === 0
    },
    isVisible: (sessionId: string): boolean => peek(sessionId).visible,
    hasEntered: (sessionId: string): boolean => peek(sessionId).generation > 0,
    hasLocalWork: (sessionId: string): boolean => hasActiveWork(peek(sessionId)),
    /** Changes with every entry, departure and reset: what hooks compare. */
    getSnapshot(sessionId: string): string {
      const { generation, visible } = peek(sessionId)
      return `${generation}:${visible ? 1 : 0}`
    },
    subscribe: (listener: () => void): (() => void) => listeners.add(listener),
    /** What kept the session's state has ended: the only second chance of a refused reclaim. */
    retryPendingReclaim(sessionId: string): void {
      const entry = entries.get(sessionId)
      if (entry) scheduleReclaim(sessionId, entry)
    },
    reset(): void {
      resetEpoch++
      entries.clear()
      listeners.emit()
    },
    inspect(sessionId: string) {
      const { generation, visible, pendingReclaim, work } = peek(sessionId)
      return { generation, visible, pendingReclaim, workCount: [...work.values()].filter(Boolean).length }
    },
  }
}

export const sessionMessageLifecycle = createSessionMessageLifecycleController()

/** What a schedule started by itself is not kept beyond the screen, until somebody opens it. */
export type SessionRetention = 'regular' | 'schedule'

export function classifySessionRetention(session: SessionRecord | null | undefined, held = false): SessionRetention {
  return session?.source === 'scheduler' && !held ? 'schedule' : 'regular'
}
