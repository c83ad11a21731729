import { nextHistoryCacheReceipt } from '../../history-view/reads/history-receipts'
import type { SessionParts } from '../session-parts'
import type { RemoteMessage } from './message-identity'
import { MessageMerge, remoteMessageListsEqual } from './message-merge'
import type { MessageAuthority } from './session-message-lifecycle'

export interface AppendOptions {
  authority?: MessageAuthority | null
  /** It came because the phone follows the computer's list, not this session. */
  listMessage?: boolean
  hostTimeAuthoritative?: boolean
}

/** Rows that come by themselves, one at a time: what a computer has just written, and cards of the phone's own. */
export class ArrivingMessages {
  private readonly parts: SessionParts

  constructor(parts: SessionParts) {
    this.parts = parts
  }

  appendMessage(sessionId: string, message: RemoteMessage, options: AppendOptions = {}): void {
    const { access, budget, deleted, liveRows, origins, previews, projections, text, windows } = this.parts
    const { authority, listMessage = false, hostTimeAuthoritative = true } = options
    if (!listMessage && !access.messageWriteAllowed(sessionId, authority)) return
    if (message.agentMeta?.systemCardType === 'compact') liveRows.finishAtCompactBoundary(sessionId)
    text.flushPendingTextDelta(sessionId)
    deleted.restore(sessionId, message)
    origins.notePushed(sessionId, message)
    projections.settleInputProjectionFromMessages(sessionId, [message])
    // A history that was asked for earlier does not tell of it.
    if (hostTimeAuthoritative) this.insertInTurn(sessionId, { ...message, cacheReceipt: nextHistoryCacheReceipt() })
    else this.upsertMessage(sessionId, message)
    previews.noteLive(sessionId)
    budget.applyMessageWriteRetention(sessionId)
    if (listMessage) windows.noteListMessage(sessionId, message)
  }

  /** A card that only this phone shows. Returns its id. */
  appendLocalSystemCard(
    sessionId: string,
    systemCardType: string,
    systemCardData: Record<string, unknown> = {},
    now: number = this.parts.clock.now(),
  ): string {
    const id = `mobile-system-${systemCardType}-${now}-${Math.random().toString(36).slice(2, 8)}`
    const card: RemoteMessage = {
      id,
      clientId: id,
      sessionId,
      role: 'system',
      content: '',
      toolUseId: null,
      agentMeta: null,
      createdAt: new Date(now).toISOString(),
      systemCardType,
      systemCardData,
    }
    this.appendMessage(sessionId, card, { hostTimeAuthoritative: false })
    return id
  }

  /** Streamed answers that were here first find their places by the row: behind it, when it is what they answer. */
  private insertInTurn(sessionId: string, message: RemoteMessage): void {
    const { anchors, coverage } = this.parts
    const { createdAt, role } = message
    if (role !== 'user') anchors.reanchorPendingLiveAssistantRows(sessionId, createdAt, { consumePending: false })
    this.upsertMessage(sessionId, message)
    const sendAt = anchors.latestUserSendAt(sessionId)
    if (role === 'user' && (!sendAt || createdAt >= sendAt || anchors.hasUnbound(sessionId))) {
      const options = { afterMessage: message, pairPendingFromEnd: sendAt !== null }
      anchors.reanchorPendingLiveAssistantRows(sessionId, createdAt, options)
    }
    coverage.extendLive(sessionId, createdAt)
  }

  private upsertMessage(sessionId: string, message: RemoteMessage): void {
    const { budget, windows, writes } = this.parts
    const rows = windows.getMessages(sessionId)
    const merge = new MessageMerge(rows)
    writes.mergeRow(sessionId, merge, message)
    const next = budget.normalizeWindowForRetention(sessionId, merge.list())
    if (!remoteMessageListsEqual(next, rows)) windows.put(sessionId, next)
  }
}
