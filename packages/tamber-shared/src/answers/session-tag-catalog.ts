/*
 * Shrinks the session list by replacing the tags of each row with places in one shared catalog.
 * The asking side marks its request, the answering side encodes only when it finds that mark, and
 * the asking side decodes the reply. A plain list passes the decoder unchanged, so a side that
 * ignores the mark still works.
 */
import type { InvokePayload } from '../envelope.ts'
import { isRecord, type PlainRecord } from '../is-record.ts'

/** A session list that carries each tag once instead of once per session. */
export interface SessionTagCatalog {
  format: typeof FORMAT
  sessions: unknown[]
  tags: unknown[]
}
const FORMAT = 'session-tag-catalog-v1'
const SESSION_LIST = 'local-db:sessions:list'

/** Says in the request that the catalog form will be understood. */
export function requestSessionTagCatalog<Payload extends InvokePayload>(payload: Payload): Payload {
  // Missing or null options become an empty record. Anything else that is no record leaves the
  // request unmarked.
  const options = payload.args[2] ?? {}
  if (payload.channel !== SESSION_LIST || !isRecord(options)) return payload
  // The old options are skipped here because a merged copy takes their place. Further arguments
  // keep their positions.
  const [first, second, , ...rest] = payload.args
  return { ...payload, args: [first, second, { ...options, tagCatalog: 1 }, ...rest] }
}

export function encodeSessionTagCatalog(channel: string, args: unknown[], result: unknown): unknown {
  const options = args[2]
  if (channel !== SESSION_LIST || !isRecord(options) || options.tagCatalog !== 1 || !Array.isArray(result))
    return result
  const tags: unknown[] = []
  const places = new Map<string, number>()
  const sessions = result.map((row: unknown) => {
    if (!isRecord(row) || !Array.isArray(row.tags)) return row
    const { tags: own, ...rest } = row
    const tagIds = (own as unknown[]).map((tag) => {
      // Tags are equal when their JSON text is. The same fields in another order take a second
      // place, which costs space but loses nothing.
      const text = JSON.stringify(tag)
      // `push` returns the new length, so one less is the place. For rows `[red, blue]` and
      // `[blue]` this gives `[0, 1]` and `[1]`.
      const place = places.get(text) ?? tags.push(tag) - 1
      places.set(text, place)
      return place
    })
    return { ...rest, tagIds }
  })
  return { format: FORMAT, sessions, tags } satisfies SessionTagCatalog
}

/** The plain session list again. A reference that leads nowhere fails the read: a session must not lose its tags in silence. */
export function decodeSessionTagCatalog(channel: string, result: unknown): unknown {
  if (channel !== SESSION_LIST || !isRecord(result) || !Object.hasOwn(result, 'format')) return result
  const { format, sessions, tags } = result
  if (format !== FORMAT || !Array.isArray(sessions) || !Array.isArray(tags)) {
    throw new Error('Invalid session tag catalog')
  }
  return sessions.map((row) => decodeRow(row, tags))
}

function decodeRow(row: unknown, catalog: unknown[]): PlainRecord {
  if (!isRecord(row)) throw new Error('Invalid session row')
  // The encoder leaves a row without a tag list alone, so having no `tagIds` is no error.
  if (!Object.hasOwn(row, 'tagIds')) return row
  const { tagIds, ...rest } = row
  if (!Array.isArray(tagIds) || Object.hasOwn(row, 'tags')) throw new Error('Invalid session tag references')
  const tags = tagIds.map((id) => {
    // A negative or too large place finds undefined, and the text '0' is refused although it would
    // index the array. Both end in the error below.
    const tag = Number.isInteger(id) ? catalog[id] : undefined
    if (!isRecord(tag)) throw new Error('Invalid session tag reference')
    return tag
  })
  return { ...rest, tags }
}
