import { i18n } from '@/i18n/i18n'
import { buildSessionMessagePreviewIndex, sessionRowMessagePreview } from '@/labels/tasks/session-previews'
import type { RemoteMessage } from '../messages/message-identity'
import type { RemoteSession } from '../remote-session'
import type { SessionParts } from '../session-parts'

type Needs = Pick<SessionParts, 'lists' | 'windows'>

/** The line that lists show under a session's title: the host's, or the phone's where that one knows more. */
export class SessionPreviews {
  private readonly parts: Needs
  private readonly previews = new WeakMap<readonly RemoteMessage[], { language: string; text: string | null }>()
  /** Windows with streamed text, and the session's row of that moment: news that this row does not have. */
  private readonly live = new WeakMap<readonly RemoteMessage[], RemoteSession>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  getSessionListMessagePreview(
    sessionId: string,
    session: RemoteSession | undefined = this.parts.lists.getSession(sessionId),
  ): string | null {
    const { windows } = this.parts
    const rows = windows.getMessages(sessionId)
    const isWindowNewer = !session || windows.isPreviewSynced(sessionId, session) || this.live.get(rows) === session
    if (isWindowNewer) return this.windowPreview(rows)
    return sessionRowMessagePreview(session) ?? (typeof session.preview === 'string' ? '' : this.windowPreview(rows))
  }

  noteLive(sessionId: string): void {
    const session = this.parts.lists.getSession(sessionId)
    if (session) this.live.set(this.parts.windows.getMessages(sessionId), session)
  }
  /** The same words in a new list. */
  carryOver(from: readonly RemoteMessage[], to: readonly RemoteMessage[]): void {
    const session = this.live.get(from)
    if (session) this.live.set(to, session)
  }

  private windowPreview(rows: readonly RemoteMessage[]): string | null {
    const { language } = i18n
    let preview = this.previews.get(rows)
    if (preview?.language !== language) {
      preview = { language, text: buildSessionMessagePreviewIndex([''], () => rows).get('') ?? null }
      this.previews.set(rows, preview)
    }
    return preview.text
  }
}
