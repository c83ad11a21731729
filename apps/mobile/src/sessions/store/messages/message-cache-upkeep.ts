import { type Clock, systemClock, type Timer } from '@/lib/clock'
import type * as messageCache from '../../history-view/disk/session-message-cache'
import type { RemoteSessionStore } from '../remote-session-store'
import { isStreamingRow, type RemoteMessage } from './message-identity'
import type { SessionRetention } from './session-message-lifecycle'

/** Long enough for a burst of rows to end. */
const WRITE_DELAY_MS = 1_000

export type SessionMessageCache = Pick<
  typeof messageCache,
  | 'cacheSessionMessagesIfCurrent'
  | 'captureSessionMessageCacheWriteAuthority'
  | 'getCachedSessionMessages'
  | 'isSessionMessageCacheWriteAuthorityCurrent'
  | 'replaceCachedSessionMessages'
>
export interface OpenConversation {
  deviceId: string
  sessionId: string
  retention: SessionRetention
}

/** Keeps the copy on disk of the conversation that a screen shows: read when it opens, written when it has settled. */
export class MessageCacheUpkeep {
  private readonly store: RemoteSessionStore
  private readonly cache: SessionMessageCache
  private readonly clock: Clock
  private shown: OpenConversation | null = null
  private timer: Timer | null = null
  /** An answer is being written: the copy waits for its end, or for the screen's. */
  private isOwed = false

  constructor(store: RemoteSessionStore, cache: SessionMessageCache, clock: Clock = systemClock) {
    this.store = store
    this.cache = cache
    this.clock = clock
  }

  /** Fills an empty window from disk. Returns the function that gives it up. */
  restore({ deviceId, sessionId, retention }: OpenConversation): () => void {
    const { cache, store } = this
    let isWanted = true
    const cancel = () => {
      isWanted = false
    }
    if (!deviceId || !sessionId || retention !== 'regular') return cancel
    const authority = store.captureSessionMessageAuthority(sessionId)
    const cached = cache.captureSessionMessageCacheWriteAuthority(deviceId, sessionId)
    if (!cached || !store.isSessionMessageAuthorityCurrent(authority)) return cancel
    cache.getCachedSessionMessages(deviceId, sessionId).then(
      (rows) => {
        if (!isWanted || rows.length === 0 || !cache.isSessionMessageCacheWriteAuthorityCurrent(cached)) return
        store.hydrateMessagesIfEmpty(sessionId, rows, { authority })
      },
      () => undefined,
    )
    return cancel
  }

  /** The screen shows these rows now. */
  noteRows(shown: OpenConversation, rows: readonly RemoteMessage[]): void {
    const { deviceId, sessionId, retention } = shown
    const { shown: before } = this
    const wasSchedule =
      before?.retention === 'schedule' && before.sessionId === sessionId && before.deviceId === deviceId
    this.stop()
    this.shown = shown
    if (!deviceId || !sessionId) return
    if (retention === 'schedule') {
      if (!wasSchedule) void this.cache.replaceCachedSessionMessages(deviceId, sessionId, []).catch(() => undefined)
      return
    }
    if (rows.length === 0) return
    if (rows.some(isStreamingRow)) {
      this.isOwed = true
      return
    }
    const authority = this.cache.captureSessionMessageCacheWriteAuthority(deviceId, sessionId)
    this.timer = this.clock.setTimeout(() => {
      this.timer = null
      void this.cache.cacheSessionMessagesIfCurrent(authority, rows).catch(() => undefined)
    }, WRITE_DELAY_MS)
  }

  /** The screen goes: what it had not written yet is written now, as the store has it. */
  close(): void {
    const { shown } = this
    const isDue = this.timer !== null || this.isOwed
    this.stop()
    if (!shown || !isDue || this.store.getSessionRetention(shown.sessionId) !== 'regular') return
    const rows = this.store.getMessages(shown.sessionId)
    const authority = this.cache.captureSessionMessageCacheWriteAuthority(shown.deviceId, shown.sessionId)
    if (rows.length > 0) void this.cache.cacheSessionMessagesIfCurrent(authority, rows).catch(() => undefined)
  }

  private stop(): void {
    this.clock.clearTimeout(this.timer)
    this.timer = null
    this.isOwed = false
  }
}
