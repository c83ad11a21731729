/*
 * Remembers in memory when an input was sent from here, for at most 50 inputs. Writing takes the
 * bare client id `a`, while reading takes the finished row key `message-a`.
 */
import { LruCache } from '@/lib/lru-cache'
import { pendingSendItemKey } from './pending-send-items'

/** Most inputs arrive sooner: their rows never show a state. */
export const LOCAL_SEND_STATUS_DELAY_MS = 600

export const LOCAL_SEND_FRESH_MS = 15_000
const REMEMBERED_SENDS = 50

const startedAt = new LruCache<string, number>({ maxEntries: REMEMBERED_SENDS })

export function noteLocalSend(clientId: string, now: number = Date.now()): void {
  startedAt.set(pendingSendItemKey(clientId), now)
}
export const localSendStartedAt = (key: string): number | null => startedAt.peek(key) ?? null
