import type { SessionRetention } from '../messages/session-message-lifecycle'
import type { RemoteSession } from '../remote-session'
import { inBackground } from '../session-belongings'
import type { SessionParts } from '../session-parts'

type Needs = Pick<
  SessionParts,
  'access' | 'activities' | 'anchors' | 'belongings' | 'budget' | 'lifecycle' | 'lists' | 'stateSources'
>

/** What a change of the lists means for everything that hangs on a session. */
export class SessionListFollowUps {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  captureRetention(sessions: readonly RemoteSession[]): ReadonlyMap<string, SessionRetention> {
    return new Map(sessions.map(({ id }) => [id, this.parts.access.getSessionRetention(id)]))
  }

  listsChanged(retentionBefore: ReadonlyMap<string, SessionRetention>): void {
    const { access, activities, lists, stateSources } = this.parts
    activities.keepListed((sessionId) => lists.getSession(sessionId) !== undefined)
    stateSources.dropStale()
    const sessions = lists.getSessions()
    this.placeLiveRows(sessions)
    for (const session of sessions) {
      const isNew =
        access.getSessionRetention(session.id) === 'schedule' && retentionBefore.get(session.id) !== 'schedule'
      if (isNew) this.becomeSchedule(session)
    }
  }

  /** The session's record may have brought the time of the message that streamed rows wait for. */
  placeLiveRows(sessions: readonly RemoteSession[]): void {
    const { anchors } = this.parts
    for (const { id, userSendAt, updatedAt, createdAt } of sessions) {
      if (!anchors.has(id)) continue
      anchors.bindPendingHostAnchorSendAt(id)
      anchors.reanchorPendingLiveAssistantRows(id, userSendAt || updatedAt || createdAt, { consumePending: false })
    }
  }

  /** Runs that a schedule started are not kept beyond what the screen needs. */
  private becomeSchedule({ id, deviceLinkDeviceId }: RemoteSession): void {
    const { belongings, budget, lifecycle } = this.parts
    if (deviceLinkDeviceId) inBackground(belongings.replaceCachedSessionMessages(deviceLinkDeviceId, id, []))
    if (lifecycle.isVisible(id)) budget.trim(id)
    else lifecycle.leave(id, 'session-switch')
  }
}
