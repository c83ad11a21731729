/*
 * Holds the agent tasks of each session in two maps: those shown now, and codex workers set aside
 * when a new turn sweeps the first map. An event first brings back the parked entries that it
 * refers to, then is merged into the result, so a worker keeps its earlier details. Parked entries
 * are not part of what `getAgentTaskUpdates` returns.
 */
import {
  type AgentTaskUpdate,
  type AgentTaskUpdates,
  applyAgentTaskUpdateEvent,
  isSameAgentTaskAlias,
  normalizeAgentTaskUpdate,
} from '@/sessions/conversation/agents/agent-task-updates'
import type { SessionParts } from '../session-parts'

/**
 * One shared map, so that repeated reads of a session without tasks give the same reference.
 */
const NONE: AgentTaskUpdates = new Map()

type Needs = Pick<SessionParts, 'clock' | 'core' | 'lists'>

/** What the agents that a session's agent started tell of themselves, by every id that each is known under. */
export class SessionTaskUpdates {
  private readonly parts: Needs
  private readonly updates = new Map<string, AgentTaskUpdates>()
  /** Workers that outlive the turn which started them, until they are heard of again. */
  private readonly parked = new Map<string, AgentTaskUpdates>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  getAgentTaskUpdates = (sessionId: string): AgentTaskUpdates => this.updates.get(sessionId) ?? NONE

  apply(sessionId: string, raw: unknown): void {
    const { clock, core, lists } = this.parts
    const agentKind = lists.getSession(sessionId)?.agentKind
    const known = this.recallParkedTaskUpdates(sessionId, raw, agentKind, this.getAgentTaskUpdates(sessionId))
    // The time comes from the store's clock, which lets tests control it.
    const next = applyAgentTaskUpdateEvent(known, raw, agentKind, new Date(clock.now()).toISOString())
    // Nothing is written or announced when the event yields no update.
    if (!next) return
    this.updates.set(sessionId, next)
    core.bumpMessageVersion(sessionId)
    core.emit()
  }

  /** Drops what a finished turn left behind; true when there was something. */
  sweepStaleTaskUpdates(sessionId: string): boolean {
    // Workers parked by the sweep before this one and not heard of since are given up here, even
    // when there is nothing new to sweep.
    this.parked.delete(sessionId)
    const held = this.updates.get(sessionId)
    if (!held) return false
    // One worker may be held under several ids; each of its entries is tested and parked by
    // itself, so it can be recalled under any of them.
    const running = [...held].filter(([, { provider, status }]) => provider === 'codex' && status === 'running')
    if (running.length > 0) this.parked.set(sessionId, new Map(running))
    return this.updates.delete(sessionId)
  }

  recallParkedTaskUpdates(
    sessionId: string,
    raw: unknown,
    agentKind: unknown,
    updates: AgentTaskUpdates,
  ): AgentTaskUpdates {
    const parked = this.parked.get(sessionId)
    const update = parked && normalizeAgentTaskUpdate(raw, agentKind)
    if (!parked || !update) return updates
    const isRecalled = ([, other]: [string, AgentTaskUpdate]) => isSameAgentTaskAlias(update, other)
    const left = [...parked].filter((entry) => !isRecalled(entry))
    if (left.length > 0) this.parked.set(sessionId, new Map(left))
    else this.parked.delete(sessionId)
    // `filter` reads the map fetched at the start, so the entries just taken out of `this.parked`
    // are still in it. Parked entries come last and win over a current one with the same key.
    return new Map([...updates, ...[...parked].filter(isRecalled)])
  }

  /** With the rows that started them; true when there were any. */
  removeRelated(sessionId: string, ids: ReadonlySet<string>): boolean {
    let removed = false
    for (const of of [this.updates, this.parked]) {
      const held = of.get(sessionId)
      if (!held) continue
      // An entry goes if its key, its task id or the tool call that started it is among the ids.
      // Removing tool call 't1' thus takes each worker whose `parentToolUseId` is 't1'.
      const left = [...held].filter(
        ([name, { taskId, parentToolUseId }]) => ![name, taskId, parentToolUseId].some((id) => id && ids.has(id)),
      )
      if (left.length === held.size) continue
      removed = true
      if (left.length > 0) of.set(sessionId, new Map(left))
      else of.delete(sessionId)
    }
    return removed
  }

  forget(sessionId: string): boolean {
    // Done first and kept in a variable, because `||` would skip the second delete once the first
    // returned true.
    const hadParked = this.parked.delete(sessionId)
    return this.updates.delete(sessionId) || hadParked
  }
  clear(): void {
    this.updates.clear()
    this.parked.clear()
  }
}
