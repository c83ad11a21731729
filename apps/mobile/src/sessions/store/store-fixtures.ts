import type { SessionRecord } from 'tamber-shared/records'
import { ManualClock } from '@/lib/manual-clock'
import type { RemoteMessage } from './messages/message-identity'
import { createRemoteSessionStore } from './remote-session-store'
import type { SessionStoreOptions } from './session-parts'

/** For tests: a store of its own, with a clock in the test's hand and a computer "desk" that lists session "s". */
export function createTestStore(options: SessionStoreOptions = {}) {
  const clock = new ManualClock()
  const store = createRemoteSessionStore({ clock, ...options })
  const push = (channel: string, payload: object, deviceId = 'desk') =>
    store.applyRemotePush(deviceId, channel, { sessionId: 's', ...payload })
  const event = (data: object, beside: object = {}, deviceId = 'desk') =>
    push('tamber:event', { event: data, ...beside }, deviceId)
  /** Text to append to the answer that will be stored under `persistId`. */
  const say = (text: string, persistId?: string, deviceId = 'desk') =>
    event({ type: 'text', data: { text, isFinal: false } }, persistId ? { persistId } : {}, deviceId)
  const ids = (sessionId = 's') => store.getMessages(sessionId).map((message) => message.id || message.clientId)
  store.setDeviceSessions('desk', 'Desk', [session('s')])
  return { store, clock, push, event, say, ids }
}

/** A time on one day, by its number. */
export const at = (number: number): string => new Date(Date.UTC(2026, 0, 1) + number * 1_000).toISOString()

export const session = (id: string, fields: object = {}): SessionRecord => ({
  id,
  title: id,
  status: 'active',
  createdAt: at(0),
  updatedAt: at(0),
  ...fields,
})

/** A row of the host, by default an answer; its number is its time and its name. */
export const row = (number: number, fields: object = {}): RemoteMessage => ({
  id: `r${number}`,
  clientId: `r${number}`,
  role: 'assistant',
  content: `text ${number}`,
  createdAt: at(number),
  ...fields,
})
export const rows = (...numbers: number[]): RemoteMessage[] => numbers.map((number) => row(number))
export const range = (from: number, to: number): number[] =>
  Array.from({ length: to - from + 1 }, (_, index) => from + index)
