/*
 * Keeps the open notification streams, one JSON object per line, together with who listens on
 * each. Opening a stream registers it and writes the missed events first; sending and ending then
 * pick streams by a test on their owner. A stream leaves the map only when it closes, whichever
 * side caused that.
 */
import { Readable } from 'node:stream'
import { NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS, type NotificationEvent } from 'tamber-shared/notifications'
import { Reply } from '../../server/reply.ts'

/** What an open tab hears while no push service reaches it. */
export interface StreamOwner {
  accountId: string
  deviceId: string
  sessionId: string
  language: string
  preview: boolean
}

export function createNotificationStreams() {
  const streams = new Map<Readable, StreamOwner>()
  return {
    owners: () => [...streams.values()],
    open(owner: StreamOwner, missed: readonly NotificationEvent[]): Reply {
      // Nothing to do on read, since lines are pushed in from outside as they arise.
      const stream = new Readable({ read() {} })
      const pulse = setInterval(() => stream.push('\n'), NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS)
      streams.set(stream, owner)
      // Without this the timer would go on pushing into a closed stream and its owner would still
      // count as a listener.
      stream.once('close', () => {
        clearInterval(pulse)
        streams.delete(stream)
      })
      // The first line tells at once that the stream stands.
      stream.push(`\n${missed.map((event) => `${JSON.stringify(event)}\n`).join('')}`)
      return new Reply(200, stream, { 'content-type': 'application/x-ndjson' })
    },
    send(fits: (owner: StreamOwner) => boolean, eventFor: (owner: StreamOwner) => NotificationEvent): void {
      for (const [stream, owner] of streams) if (fits(owner)) stream.push(`${JSON.stringify(eventFor(owner))}\n`)
    },
    end(fits: (owner: StreamOwner) => boolean): void {
      // Pushing null ends the stream; the close handler then removes the entry.
      for (const [stream, owner] of streams) if (fits(owner)) stream.push(null)
    },
  }
}
