import { readComposerDocumentDraftSync, readComposerDraftSync } from '../composer/drafts/mobile-composer-drafts'
import { clearAllInteractionDrafts } from '../conversation/requests/interaction-drafts'
import { replaceCachedSessionMessages } from '../history-view/disk/session-message-cache'
import type { RemoteMessage } from './messages/message-identity'

/**
 * What other features keep of a session: copies on disk, history views, drafts. They stand above the store or beside it,
 * so each hands its part in here; until then there is nothing of that kind.
 */
export interface SessionBelongings {
  /** An empty list takes the copy away. */
  replaceCachedSessionMessages(deviceId: string, sessionId: string, rows: readonly RemoteMessage[]): Promise<unknown>
  clearHistoryDisk(deviceId?: string, sessionId?: string): Promise<unknown>
  resetRemoteHistoryViews(deviceId: string | undefined, sessionId: string): void
  clearRemoteHistoryViews(deviceId?: string, sessionId?: string): void
  /** Screens may hold results worked out from the rows. */
  releaseDetailProjections(sessionId: string): void
  hasUnsentDraft(sessionId: string): boolean
  clearAllInteractionDrafts(): void
}

export const sessionBelongings: SessionBelongings = {
  replaceCachedSessionMessages,
  clearHistoryDisk: async () => undefined,
  resetRemoteHistoryViews() {},
  clearRemoteHistoryViews() {},
  releaseDetailProjections() {},
  hasUnsentDraft: (sessionId) =>
    !!readComposerDraftSync(sessionId)?.trim() || !!readComposerDocumentDraftSync(sessionId)?.nodes.length,
  clearAllInteractionDrafts,
}

export function provideSessionBelongings(part: Partial<SessionBelongings>): void {
  Object.assign(sessionBelongings, part)
}

/** Work on disk that nobody waits for; what fails there is tried again with the next change. */
export function inBackground(work: Promise<unknown>): void {
  work.catch(() => undefined)
}
