import { KeyedListeners } from '@/lib/keyed-listeners'
import { Listeners } from '@/lib/listeners'

/** What others do when a computer's list calls for it: read it again, fetch histories, forget a session. */
export class SessionListNotices {
  private readonly prefetch = new Listeners<[deviceId: string, sessionId?: string]>()
  private readonly removed = new Listeners<[deviceId: string, sessionId: string]>()
  private readonly queues = new KeyedListeners()
  private reseed = new KeyedListeners()

  /** Without a session: all recent ones of the computer. */
  onSessionHistoryPrefetchRequested = (listener: (deviceId: string, sessionId?: string) => void): (() => void) =>
    this.prefetch.add(listener)
  onSessionRemoved = (listener: (deviceId: string, sessionId: string) => void): (() => void) =>
    this.removed.add(listener)
  /** Computers never push a queue, only signs that it may have changed. */
  onQueueNews = (sessionId: string, listener: () => void): (() => void) => this.queues.add(sessionId, listener)
  registerReseedHandler = (deviceId: string, handler: () => void): (() => void) => this.reseed.add(deviceId, handler)

  requestReseed = (deviceId: string): void => this.reseed.emit(deviceId)
  requestPrefetch = (deviceId: string, sessionId?: string): void =>
    sessionId === undefined ? this.prefetch.emit(deviceId) : this.prefetch.emit(deviceId, sessionId)
  tellQueueNews = (sessionId: string): void => this.queues.emit(sessionId)
  tellRemoved = (deviceId: string, sessionId: string): void => this.removed.emit(deviceId, sessionId)

  /** Handlers belong to the account that registered them. */
  dropReseedHandlers(): void {
    this.reseed = new KeyedListeners()
  }
}
