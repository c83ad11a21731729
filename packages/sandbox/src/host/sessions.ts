/*
 * Keeps sessions and their messages in the store and pushes an event for each change, so followers
 * hear only of what was saved. Each method writes to the store first; if that throws, nothing is
 * pushed. A written message also updates its session's time, count and preview in the same
 * transaction, and both events leave after it. Deleting rows ends in an ordinary patch that sets
 * those three fields anew.
 */
import { randomUUID } from 'node:crypto'
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import type { HostStore, NewMessage, StoredMessage } from './store.ts'

type Push = (channel: string, payload: unknown) => void

/** Sessions and their rows: every change is stored first, then told to the phones that follow it. */
export class Sessions {
  private readonly store: HostStore
  private readonly push: Push

  constructor(store: HostStore, push: Push) {
    this.store = store
    this.push = push
  }

  create(fields: Partial<SessionRecord>): SessionRecord {
    // One reading of the clock serves all three times below, so they are equal in a new session.
    // The caller's fields are spread last and replace any default, even the id.
    const now = this.store.time()
    const session = this.store.saveSession({
      id: randomUUID(),
      title: 'New Tamber',
      status: 'active',
      source: null,
      parentSessionId: null,
      workspaceKind: 'project',
      agentKind: 'cc',
      agentDeviceId: null,
      model: 'sonnet-5',
      providerId: 'anthropic',
      effort: 'medium',
      permissionMode: 'default',
      fastMode: false,
      pinnedAt: null,
      clearedAt: null,
      tags: [],
      createdAt: now,
      updatedAt: now,
      userSendAt: now,
      _count: { messages: 0 },
      ...fields,
    })
    this.push('local-db:sessions:created', { session })
    return session
  }

  patch(sessionId: string, patch: SessionPatch): SessionRecord | null {
    const session = this.store.patchSession(sessionId, patch)
    if (session) this.push('local-db:sessions:patched', { sessionId, patch })
    return session
  }

  /** Writes a row, or the new form of one, and what it changes in the session's line of the list. */
  write(sessionId: string, message: NewMessage, patch: SessionPatch = {}): StoredMessage {
    const { row, change } = this.store.transaction(() => {
      const row = this.store.saveMessage(sessionId, message)
      const preview = previewOf(row)
      // A row without preview text (another role, content that is no string, or only blanks)
      // leaves the key out, so the older preview stays. The caller's patch comes last and wins
      // over all of these.
      const change = {
        updatedAt: this.store.time(),
        _count: { messages: this.store.countMessages(sessionId) },
        ...(preview && { preview }),
        ...patch,
      }
      this.store.patchSession(sessionId, change)
      return { row, change }
    })
    this.push('local-db:messages:created', { sessionId, message: row })
    this.push('local-db:sessions:patched', { sessionId, patch: change })
    return row
  }

  /** The row with this id and all that follow it. */
  removeFrom(sessionId: string, messageId: string): void {
    const removed = this.store.deleteMessagesFrom(sessionId, messageId)
    if (removed.length === 0) return
    const ids = removed.map((row) => row.id)
    this.push('local-db:messages:deleted', { sessionId, ids, clientIds: removed.map((row) => row.clientId) })
    // Unlike in write, a missing preview becomes an empty one here, because the old text may have
    // come from a deleted row.
    this.patch(sessionId, {
      updatedAt: this.store.time(),
      _count: { messages: this.store.countMessages(sessionId) },
      preview: previewOf(this.store.latestMessages(sessionId, 1)[0]) ?? '',
    })
  }
}

function previewOf(row: StoredMessage | undefined): string | null {
  if (!row || (row.role !== 'assistant' && row.role !== 'user') || typeof row.content !== 'string') return null
  // Blanks are joined before the cut, so "a\n\n b" becomes "a b" and line breaks use up little of
  // the 200 characters.
  return row.content.replace(/\s+/g, ' ').trim().slice(0, 200)
}
