import type { SessionParts } from './session-parts'

/** Kinds of state that a session may get from more than one computer, each from one at a time. */
export type StateFamily = 'interactions' | 'runs'
const FAMILIES: readonly StateFamily[] = ['interactions', 'runs']

type Needs = Pick<SessionParts, 'activities' | 'anchors' | 'interactions' | 'lists' | 'runs'>

/** Remembers which computer told what, so that one that no longer lists a session cannot speak for it. */
export class SessionStateSources {
  private readonly parts: Needs
  private readonly sources: Record<StateFamily, Map<string, string>> = { interactions: new Map(), runs: new Map() }

  constructor(parts: Needs) {
    this.parts = parts
  }

  /** The computer lists the session, or nobody does yet. */
  sessionStateWriteAllowed(sessionId: string, deviceId: string | null | undefined): boolean {
    if (!deviceId || !this.parts.lists.getSession(sessionId)) return true
    return this.isOwner(sessionId, deviceId)
  }

  /** Asked before a computer's word is taken; what another one said goes unless that one still lists the session. */
  acceptSessionStateSource(sessionId: string, deviceId: string | null | undefined, family: StateFamily): boolean {
    if (!this.sessionStateWriteAllowed(sessionId, deviceId)) return false
    if (!deviceId) return true
    const recorded = this.sources[family].get(sessionId)
    if (recorded !== undefined && recorded !== deviceId && !this.isOwner(sessionId, recorded))
      this.clearSourcedSessionState(sessionId, family)
    this.sources[family].set(sessionId, deviceId)
    return true
  }

  sessionStateReadAllowed(sessionId: string, deviceId: string | null | undefined, family: StateFamily): boolean {
    if (!deviceId) return true
    if (!this.sessionStateWriteAllowed(sessionId, deviceId)) return false
    const recorded = this.sources[family].get(sessionId)
    return recorded === undefined || recorded === deviceId || this.isOwner(sessionId, recorded)
  }

  /** After a change of the lists: what came from a computer that lost the session is no longer true. */
  dropStale(): void {
    for (const family of FAMILIES)
      for (const [sessionId, deviceId] of this.sources[family])
        if (!this.sessionStateWriteAllowed(sessionId, deviceId)) this.clearSourcedSessionState(sessionId, family)
  }

  forget(sessionId: string): void {
    for (const family of FAMILIES) this.sources[family].delete(sessionId)
  }
  clear(): void {
    for (const family of FAMILIES) this.sources[family].clear()
  }

  private isOwner(sessionId: string, deviceId: string): boolean {
    const { lists } = this.parts
    const session = lists.getSession(sessionId)
    return !!session && (lists.getSessionDeviceId(sessionId) === deviceId || session.canonicalDeviceId === deviceId)
  }

  private clearSourcedSessionState(sessionId: string, family: StateFamily): void {
    const { activities, anchors, interactions, runs } = this.parts
    this.sources[family].delete(sessionId)
    if (family === 'interactions') {
      interactions.drop(sessionId)
      return
    }
    activities.delete(sessionId)
    activities.forgetEpoch(sessionId)
    anchors.dropUnboundRound(sessionId)
    runs.writeTamberTurnRunning(sessionId, false)
    runs.reset(sessionId)
  }
}
