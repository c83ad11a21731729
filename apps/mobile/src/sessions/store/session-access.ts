import {
  classifySessionRetention,
  type MessageAuthority,
  type MessageWork,
  type SessionRetention,
  type UnenteredAuthority,
} from './messages/session-message-lifecycle'
import type { SessionParts } from './session-parts'

type Needs = Pick<
  SessionParts,
  | 'belongings'
  | 'budget'
  | 'core'
  | 'interactions'
  | 'lifecycle'
  | 'lists'
  | 'projections'
  | 'questions'
  | 'runs'
  | 'stateSources'
  | 'windows'
>

/** Who looks at a session's messages, who may write them, and what keeps them from being given up. */
export class SessionAccess {
  private readonly parts: Needs
  private readonly entered = new Set<string>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  getSessionRetention = (sessionId: string): SessionRetention =>
    classifySessionRetention(this.parts.lists.getSession(sessionId), this.entered.has(sessionId))

  /** The session screen opens: what it reads from now on may be written while it stays. */
  enterSessionMessageDetail(sessionId: string): MessageAuthority {
    const { budget, core, lifecycle, windows } = this.parts
    const before = this.getSessionRetention(sessionId)
    this.entered.add(sessionId)
    const authority = lifecycle.enter(sessionId)
    windows.touch(sessionId)
    budget.enforceRegularMessageBudget()
    if (this.getSessionRetention(sessionId) !== before) {
      core.bumpMessageVersion()
      core.emit()
    }
    return authority
  }
  hasSessionMessageDetailEntered = (sessionId: string): boolean => this.entered.has(sessionId)
  /** True when it had been entered. */
  forget(sessionId: string): boolean {
    this.parts.lifecycle.forget(sessionId)
    return this.entered.delete(sessionId)
  }
  clear(): void {
    this.entered.clear()
    this.parts.lifecycle.reset()
  }

  captureSessionMessageAuthority = (sessionId: string): MessageAuthority => this.parts.lifecycle.capture(sessionId)
  isSessionMessageAuthorityCurrent = (authority: MessageAuthority): boolean => this.parts.lifecycle.canCommit(authority)
  captureUnenteredSessionMessageAuthority = (sessionId: string): UnenteredAuthority =>
    this.parts.lifecycle.captureUnentered(sessionId)
  /** A read in the background for a session that nobody opened, from a computer that lists it. */
  canCommitUnenteredSessionMessageWindow = (authority: UnenteredAuthority, deviceId?: string): boolean =>
    this.parts.lifecycle.canCommitUnentered(authority) &&
    !this.entered.has(authority.sessionId) &&
    this.parts.stateSources.sessionStateWriteAllowed(authority.sessionId, deviceId)
  acquireSessionMessageWork = (sessionId: string, active?: boolean): MessageWork =>
    this.parts.lifecycle.acquireWork(sessionId, active)

  /**
   * A screen writes only while it still shows the session. Without an authority the rows are for whoever looks, or for a
   * session that has never been opened; a late answer for one that was left is dropped.
   */
  messageWriteAllowed(sessionId: string, authority?: MessageAuthority | null): boolean {
    const { lifecycle } = this.parts
    if (authority && (authority.sessionId !== sessionId || !lifecycle.canCommit(authority))) return false
    if (lifecycle.isVisible(sessionId) || lifecycle.hasLocalWork(sessionId)) return true
    return this.getSessionRetention(sessionId) === 'regular' && !lifecycle.hasEntered(sessionId)
  }

  /** Something of the session is on screen, at work or waiting for the user. */
  isProtected(sessionId: string, countVisible = true): boolean {
    const { belongings, interactions, lifecycle, projections, questions, runs } = this.parts
    return (
      (countVisible && lifecycle.isVisible(sessionId)) ||
      runs.getSessionRunStatus(sessionId).isRunning ||
      runs.isTamberTurnRunning(sessionId) ||
      interactions.getPendingInteractions(sessionId).length > 0 ||
      questions.has(sessionId) ||
      projections.getInputProjection(sessionId).pendingQueue.length > 0 ||
      lifecycle.hasLocalWork(sessionId) ||
      (this.getSessionRetention(sessionId) === 'regular' && belongings.hasUnsentDraft(sessionId))
    )
  }
}
