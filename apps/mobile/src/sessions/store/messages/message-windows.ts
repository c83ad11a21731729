import type { SessionRecord } from 'tamber-shared/records'
import { asRecord, readNumber } from '@/lib/read-record'
import type { StoreCore } from '../store-core'
import { messageKey, type RemoteMessage } from './message-identity'

/** The session row's values when its window was last known to match the host. */
interface SyncMarker {
  updatedAt: string
  preview: unknown
  messageCount: number | null
}
const NONE: readonly RemoteMessage[] = []

/**
 * The newest rows of each session that was looked at, in the host's order. Lists and rows are replaced, never changed in
 * place: whoever draws, counts or indexes them goes by identity.
 */
export class MessageWindows {
  private readonly core: StoreCore
  private readonly windows = new Map<string, readonly RemoteMessage[]>()
  /** Rows that came because the phone follows the list, not the session: they are no history that was read. */
  private readonly listMessageKeys = new Map<string, ReadonlySet<string>>()
  private readonly syncMarkers = new Map<string, SyncMarker>()
  private readonly invalidations = new Map<string, object>()
  private readonly access = new Map<string, number>()
  private accessCounter = 0

  constructor(core: StoreCore) {
    this.core = core
  }

  getMessages = (sessionId: string): readonly RemoteMessage[] => this.windows.get(sessionId) ?? NONE
  has = (sessionId: string): boolean => this.windows.has(sessionId)
  entries = (): IterableIterator<[string, readonly RemoteMessage[]]> => this.windows.entries()

  /** Stores the list as it is; who calls has made sure that it is another one. */
  put(sessionId: string, rows: readonly RemoteMessage[]): void {
    this.windows.set(sessionId, rows)
    this.core.bumpMessageVersion(sessionId)
    this.core.emit()
  }

  // How recently a session was looked at or written

  touch(sessionId: string): void {
    this.access.set(sessionId, ++this.accessCounter)
  }
  lastAccess = (sessionId: string): number => this.access.get(sessionId) ?? 0

  // Rows that came for the list alone

  noteListMessage(sessionId: string, row: RemoteMessage): void {
    const held = new Set(this.getMessages(sessionId).map(messageKey))
    const keys = [...(this.listMessageKeys.get(sessionId) ?? []), messageKey(row)].filter((key) => held.has(key))
    if (keys.length > 0) this.listMessageKeys.set(sessionId, new Set(keys))
    else this.listMessageKeys.delete(sessionId)
  }
  takeListMessageKeys(sessionId: string): ReadonlySet<string> {
    const keys = this.listMessageKeys.get(sessionId) ?? new Set<string>()
    this.listMessageKeys.delete(sessionId)
    return keys
  }

  // Whether the window still is what the host has

  isSessionMessageWindowSynced(sessionId: string, session: SessionRecord): boolean {
    const marker = this.syncMarkers.get(sessionId)
    if (marker?.updatedAt !== session.updatedAt) return false
    const count = messageCount(session)
    return count === null || count === marker.messageCount
  }
  isPreviewSynced = (sessionId: string, session: SessionRecord): boolean =>
    this.isSessionMessageWindowSynced(sessionId, session) &&
    this.syncMarkers.get(sessionId)?.preview === session.preview
  markSessionMessagesSynced(sessionId: string, session: SessionRecord): void {
    if (!sessionId || this.isPreviewSynced(sessionId, session)) return
    const { updatedAt, preview } = session
    this.syncMarkers.set(sessionId, { updatedAt, preview, messageCount: messageCount(session) })
    this.core.bumpMessageVersion(sessionId)
    this.core.emit()
  }
  dropSyncMarker(sessionId: string): boolean {
    return this.syncMarkers.delete(sessionId)
  }

  /** Another object each time that the session's history must be read again. */
  getHistoryInvalidation = (sessionId: string): object | undefined => this.invalidations.get(sessionId)
  invalidateHistory(sessionId: string): void {
    this.invalidations.set(sessionId, {})
  }
  dropInvalidation(sessionId: string): boolean {
    return this.invalidations.delete(sessionId)
  }

  /** Only the rows, as when memory runs short: the session may come back to them. */
  evict(sessionId: string): boolean {
    this.listMessageKeys.delete(sessionId)
    return this.windows.delete(sessionId)
  }
  /** All that the window stood for; true when there was something. */
  drop(sessionId: string): boolean {
    this.access.delete(sessionId)
    const hadMarker = this.syncMarkers.delete(sessionId)
    return this.evict(sessionId) || hadMarker
  }
  clear(): void {
    this.windows.clear()
    this.listMessageKeys.clear()
    this.syncMarkers.clear()
    this.invalidations.clear()
    this.access.clear()
    this.accessCounter = 0
  }
}

const messageCount = (session: SessionRecord): number | null => readNumber(asRecord(session._count)?.messages)
