/*
 * Passes sealed notifications to devices over responses that stay open. A device registers a token
 * and a signed key; a notification is addressed by device id, which leads to the token, and goes
 * into that token's stream or, if none is open, into a short queue. Listening opens the stream and
 * first hands over the queue. Streams and queues live in memory, registrations in a table.
 */
import { Readable } from 'node:stream'
import { isRecord } from 'tamber-shared/is-record'
import { NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS } from 'tamber-shared/notifications'
import type { SkeinCertificate, SkeinNotificationKey } from 'tamber-shared/skein/certificates'
import { isNotificationKeyOf } from 'tamber-shared/skein/notifications'
import { invalidParams, notFound, Refusal, Reply } from '../../server/reply.ts'
import { textField } from '../../server/router.ts'
import type { State } from '../../state.ts'

/**
 * Counted in characters of the string as it came.
 */
const MAX_CIPHERTEXT = 8_192
/** For a device that was away for a moment. */
const MAX_WAITING = 20
const MIGRATIONS = [
  'CREATE TABLE skein_pushes (device_id TEXT PRIMARY KEY, token TEXT NOT NULL, provider TEXT NOT NULL, key TEXT NOT NULL) STRICT',
]
interface Row {
  device_id: string
  token: string
  provider: string
  key: string
}

/** Sealed notifications on their way to devices that want them. No push service is reached from here: devices listen. */
export function createPushes(state: State) {
  state.migrate('skein_pushes', MIGRATIONS)
  const streams = new Map<string, Readable>()
  const waiting = new Map<string, string[]>()
  const find = (deviceId: string) => state.get<Row>('SELECT * FROM skein_pushes WHERE device_id = ?', deviceId)

  return {
    keyOf(deviceId: string): SkeinNotificationKey | undefined {
      const row = find(deviceId)
      return row && JSON.parse(row.key)
    },
    register(certificate: SkeinCertificate, body: Record<string, unknown>) {
      const key = isRecord(body.notificationKey) ? (body.notificationKey as unknown as SkeinNotificationKey) : undefined
      // The key must be signed by the device of this certificate before it is stored, since others
      // get it through keyOf.
      if (!isNotificationKeyOf(key, certificate)) throw invalidParams('This key is not signed by its device')
      const provider = textField(body, 'provider', 32)
      const row = [certificate.deviceId, textField(body, 'token', 512), provider, JSON.stringify(key)]
      // One row for each device: registering again replaces its token, provider and key.
      state.run('INSERT OR REPLACE INTO skein_pushes VALUES (?, ?, ?, ?)', ...row)
      // Other providers are stored as well, but the device is told that delivery is not set up for
      // them.
      return { notificationKeys: true, deliveryConfigured: provider === 'stream' }
    },
    remove: (deviceId: string) => void state.run('DELETE FROM skein_pushes WHERE device_id = ?', deviceId),
    notify(to: unknown, ciphertext: unknown): void {
      const row = find(String(to))
      if (!row) throw notFound('This device wants no notifications')
      if (typeof ciphertext !== 'string' || ciphertext.length > MAX_CIPHERTEXT) throw invalidParams('Too long')
      // With no stream open, the newest 20 are held for the token; a 21st pushes out the oldest.
      const stream = streams.get(row.token)
      if (stream) stream.push(`${ciphertext}\n`)
      else waiting.set(row.token, [...(waiting.get(row.token) ?? []), ciphertext].slice(-MAX_WAITING))
    },
    /** Whoever holds the token hears what comes for it; nobody else could read it. */
    listen(authorization = ''): Reply {
      // Takes the second word of the header, so "Bearer abc" gives "abc".
      const [, token = ''] = authorization.split(' ')
      if (!state.get('SELECT * FROM skein_pushes WHERE token = ?', token))
        throw new Refusal(401, 'INVALID_TOKEN', 'Nothing is sent to this token')
      // Pushing null ends the former stream: a token has one listener, and the latest wins.
      streams.get(token)?.push(null)
      // Data is pushed from outside, so read has nothing to do, but a Readable without it would
      // fail when it is read.
      const stream = new Readable({ read() {} })
      // An empty line at each interval shows the device that the connection still lives.
      const pulse = setInterval(() => stream.push('\n'), NOTIFICATION_EVENTS_SIGN_OF_LIFE_MS)
      streams.set(token, stream)
      stream.once('close', () => {
        clearInterval(pulse)
        // The former stream may close after a new one has taken its place, and must not remove
        // that one from the map.
        if (streams.get(token) === stream) streams.delete(token)
      })
      // The leading line break gives the device something to read at once, even when nothing was
      // waiting.
      stream.push(`\n${(waiting.get(token) ?? []).map((sealed) => `${sealed}\n`).join('')}`)
      // Cleared after being handed over, or the next connection would get the same notifications
      // again.
      waiting.delete(token)
      return new Reply(200, stream, { 'content-type': 'application/x-ndjson' })
    },
  }
}
