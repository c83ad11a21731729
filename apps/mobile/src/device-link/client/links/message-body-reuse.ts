/*
 * Saves traffic on message listings by telling a computer which bodies the phone already holds and
 * filling these in when the answer leaves them out. A request is prepared first, and the decode
 * function returned with it must be given that request's own answer, because it relies on the
 * bodies announced there. Decoded listings and pushed messages both feed one bounded store, while
 * pushes about cleared or deleted sessions empty it per session.
 */
import {
  isReusableMessage,
  MESSAGE_BODY_FORMAT,
  MESSAGE_BODY_VERSION,
  mapMessageBodies,
} from 'tamber-shared/answers/message-bodies'
import type { InvokePayload } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { LruCache } from '@/lib/lru-cache'

const MAX_BODIES = 256
const MAX_BYTES = 8_388_608
const LISTING_CHANNELS = ['local-db:messages:list', 'local-db:messages:view']

interface Body {
  peerId: string
  sessionId: string
  messageId: string
  version: string
  /** JSON text: callers may change the content they were given. */
  content: string
}

export interface PreparedInvoke<Payload> {
  payload: Payload
  decode: (result: unknown) => unknown
}

/** Remembers message bodies, so that a computer sends again only those that changed. */
export class SessionMessageReuse {
  private readonly bodies = new LruCache<string, Body>({
    maxEntries: MAX_BODIES,
    maxBytes: MAX_BYTES,
    // Counts two bytes per character of content; ids and versions are left out of the sum.
    sizeOf: (body) => body.content.length * 2,
  })
  /**
   * Raised by clear, so that a decode begun earlier can tell that its bodies are no longer wanted.
   */
  private generation = 0

  /** The request with a list of what is held, and the way back from the answer to whole messages. */
  prepare<Payload extends InvokePayload>(peerId: string, payload: Payload): PreparedInvoke<Payload> {
    const [sessionId, options, ...rest] = payload.args
    const isListing = LISTING_CHANNELS.includes(payload.channel) && typeof sessionId === 'string'
    // Options that are neither absent nor an object cannot take the extra member, so such a
    // request and its answer pass untouched.
    if (!isListing || (options != null && !isRecord(options))) return { payload, decode: (result) => result }

    // This snapshot both fills the announced list and restores the answer. A body evicted or
    // replaced in the meantime can still be put back in the version that was announced.
    const held = this.heldBodies(peerId, sessionId)
    const known = held.map((body) => [body.messageId, body.version])
    const started = this.generation
    return {
      payload: { ...payload, args: [sessionId, { ...options, messageBodies: { version: 1, known } }, ...rest] },
      decode: (result) => {
        // An answer without the format mark is taken as already whole, and its bodies are still
        // remembered below.
        const isReduced = isRecord(result) && result.format === MESSAGE_BODY_FORMAT
        const listing = mapMessageBodies(isReduced ? result.value : result, (message) =>
          isReduced ? restore(message, held) : message,
        )
        // After a clear the caller still gets the whole listing, but nothing is stored.
        if (this.generation === started) {
          mapMessageBodies(listing, (message) => {
            this.remember(peerId, sessionId, message)
            return message
          })
        }
        return listing
      },
    }
  }

  /** Learns from what the computer pushes anyway. */
  receive(peerId: string, channel: string, payload: unknown): void {
    if (!isRecord(payload) || typeof payload.sessionId !== 'string') return
    const { sessionId, message, patch } = payload
    if (channel === 'local-db:messages:created') this.remember(peerId, sessionId, message)
    const isEmptied =
      channel === 'local-db:sessions:patched' &&
      isRecord(patch) &&
      (Object.hasOwn(patch, 'clearedAt') || patch.status === 'deleted' || patch.status === 'archived')
    // The whole session is dropped, even when a deletion push may concern a single message; the
    // next listing fills it again.
    if (channel === 'local-db:messages:deleted' || channel === 'local-db:session:error-persisted' || isEmptied) {
      for (const body of this.heldBodies(peerId, sessionId)) this.bodies.delete(keyOf(body))
    }
  }

  remember(peerId: string, sessionId: string, message: unknown): void {
    if (!isReusableMessage(message)) return
    const version = message.remoteBodyVersion
    // Without a well-formed version a body could not be compared later, so it is skipped silently.
    if (typeof version !== 'string' || !MESSAGE_BODY_VERSION.test(version)) return
    const body = { peerId, sessionId, messageId: message.id, version, content: JSON.stringify(message.content) }
    // The version is not part of the key, so a changed body replaces the older one.
    this.bodies.set(keyOf(body), body)
  }

  clear(): void {
    this.bodies.clear()
    this.generation++
  }

  private heldBodies(peerId: string, sessionId: string): Body[] {
    const held: Body[] = []
    for (const key of this.bodies.keys()) {
      const body = this.bodies.peek(key)
      if (body?.peerId === peerId && body.sessionId === sessionId) held.push(body)
    }
    return held
  }
}

function keyOf(body: Body): string {
  // A JSON array keeps the borders between the ids: 'a:b' with 'c' and 'a' with 'b:c' give
  // different keys, which joining by a colon would not.
  return JSON.stringify([body.peerId, body.sessionId, body.messageId])
}

function restore(message: unknown, held: Body[]): unknown {
  // Content sent along wins over what is held, so a reduced answer may mix full and bodiless
  // messages.
  if (!isRecord(message) || Object.hasOwn(message, 'content')) return message
  const body = held.find((candidate) => candidate.messageId === String(message.id))
  // Half a conversation shown as whole would be worse than a failed read.
  if (!body || body.version !== message.remoteBodyVersion) throw new Error('Missing remote message body')
  // Parsing anew gives every caller a copy of its own.
  return { ...message, content: JSON.parse(body.content) }
}
