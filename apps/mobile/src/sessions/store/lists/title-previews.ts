import { isDefaultDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import type { RemoteSession } from '../remote-session'

/** The title that a session was created with on the phone, until its host gives it one. */
export class TitlePreviews {
  private readonly titles = new Map<string, string>()

  set(sessionId: string, title: string): void {
    this.titles.set(sessionId, title)
  }
  delete(sessionId: string): boolean {
    return this.titles.delete(sessionId)
  }
  clear(): void {
    this.titles.clear()
  }

  apply(row: RemoteSession): RemoteSession {
    const title = this.titles.get(row.id)
    if (title === undefined || row.title === title) return row
    if (!row.title || isDefaultDraftSessionTitle(row.title) || row.title === 'New remote session')
      return { ...row, title }
    this.titles.delete(row.id)
    return row
  }
}
