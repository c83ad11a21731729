/*
 * Parses what passes between the two sides of a run: the payload, pushed frames, emitted lines,
 * requests and the replies to them. A tag, type or t, selects the branch, and the branch copies
 * the fields it knows into a new object. parseRemoteAgentStreamItem is the entry for text: it
 * decodes the JSON, then hands nested requests to reverseRequest and errors to errorInfo. Members
 * typed unknown, such as an event or an interaction, go through unchecked, so their consumer must
 * validate them.
 */
import { own, type UnknownRecord } from '../read-record.ts'
import { base64Of, countOf, flagsOf, listOf, matchOf, oneOf, recordOf, refuse, textOf } from './remote-agent-fields.ts'
import {
  REMOTE_AGENT_CALLBACK_NAMES,
  REMOTE_AGENT_CONN_ID_PATTERN,
  REMOTE_AGENT_HEADER_NAME_PATTERN,
  REMOTE_AGENT_ID_PATTERN,
  REMOTE_AGENT_MAX_BODY_BYTES,
  REMOTE_AGENT_MAX_ERROR_MESSAGE_LENGTH,
  REMOTE_AGENT_MAX_HEADER_VALUE_LENGTH,
  REMOTE_AGENT_MAX_HEADERS,
  REMOTE_AGENT_MAX_PATH_LENGTH,
  REMOTE_AGENT_MAX_PUSH_FRAMES,
  REMOTE_AGENT_MAX_PUSH_TOTAL_LENGTH,
  REMOTE_AGENT_MAX_TEXT_LENGTH,
  REMOTE_AGENT_MAX_UPLOAD_CHUNK_BYTES,
  REMOTE_AGENT_MAX_UPLOAD_CHUNKS,
} from './remote-agent-limits.ts'

/** What a run on the lending computer is started with, what it tells, and what it asks back. */

const MAX_CODE_LENGTH = 128
const idOf = (value: unknown) => matchOf(value, REMOTE_AGENT_ID_PATTERN)

export interface RemoteAgentErrorInfo {
  code: string
  message: string
  name?: string
}
/**
 * An error is made to fit where possible: { code: 42 } becomes the code INTERNAL with an empty
 * message, and a name outside the pattern is left out. A value that is no record still throws.
 */
export function errorInfo(value: unknown): RemoteAgentErrorInfo {
  const { code, message, name } = recordOf(value)
  return {
    code: typeof code === 'string' ? code.slice(0, MAX_CODE_LENGTH) : 'INTERNAL',
    message: typeof message === 'string' ? message.slice(0, REMOTE_AGENT_MAX_ERROR_MESSAGE_LENGTH) : '',
    ...(typeof name === 'string' && /^[A-Za-z][A-Za-z0-9_]{0,63}$/.test(name) && { name }),
  }
}

export type RemoteAgentPayload = { json: unknown } | { uploadId: string; chunks: number; bytes: number }
/**
 * A payload is either inline JSON or a reference to an upload; with both present, json wins and
 * the upload fields are ignored.
 */
export function payload(value: unknown): RemoteAgentPayload {
  const record = recordOf(value)
  if (Object.hasOwn(record, 'json')) {
    // The text is made just to measure it. For undefined, JSON.stringify gives no string, and
    // textOf refuses that as well.
    textOf(jsonTextOf(record.json), REMOTE_AGENT_MAX_TEXT_LENGTH)
    return { json: record.json }
  }
  const chunks = countOf(record.chunks, REMOTE_AGENT_MAX_UPLOAD_CHUNKS, 1)
  // The byte count must fit the chunks announced: one chunk allows 524,288, so 600,000 bytes need
  // two.
  const most = Math.min(REMOTE_AGENT_MAX_BODY_BYTES, chunks * REMOTE_AGENT_MAX_UPLOAD_CHUNK_BYTES)
  return { uploadId: idOf(record.uploadId), chunks, bytes: countOf(record.bytes, most) }
}

function jsonTextOf(value: unknown): string | undefined {
  // A BigInt or a cycle makes JSON.stringify throw; the catch turns that into the common error.
  try {
    return JSON.stringify(value)
  } catch {
    return refuse()
  }
}

export interface RemoteAgentPushFrame {
  connId: string
  kind: 'message' | 'close'
  data?: string
  /** The rest of this message follows in the next frame. */
  more?: true
}
export function pushFrames(value: unknown): RemoteAgentPushFrame[] {
  let total = 0
  return listOf(value, REMOTE_AGENT_MAX_PUSH_FRAMES, 1).map((entry) => {
    const frame = recordOf(entry)
    const kind = oneOf(frame.kind, ['message', 'close'])
    // A message needs its text, though it may be empty; a closing frame may go without, and data
    // of another type is then dropped.
    const data =
      kind === 'message' || typeof frame.data === 'string'
        ? textOf(frame.data, REMOTE_AGENT_MAX_TEXT_LENGTH)
        : undefined
    // Two full texts of 1,048,576 reach the total exactly; one more character refuses the whole
    // list.
    total += data?.length ?? 0
    if (total > REMOTE_AGENT_MAX_PUSH_TOTAL_LENGTH) refuse()
    // A false flag is refused here too, which flagsOf alone would silently drop.
    if (frame.more !== undefined && (frame.more !== true || kind !== 'message')) refuse()
    return {
      connId: matchOf(frame.connId, REMOTE_AGENT_CONN_ID_PATTERN),
      kind,
      ...(data !== undefined && { data }),
      ...flagsOf(frame, ['more']),
    }
  })
}

export type Headers = [name: string, value: string][]
function headersOf(value: unknown): Headers {
  return listOf(value, REMOTE_AGENT_MAX_HEADERS).map((pair): [string, string] => {
    const [name, content] = listOf(pair, 2, 2)
    const text = textOf(content, REMOTE_AGENT_MAX_HEADER_VALUE_LENGTH)
    // A line break could end the header early and start another one, and NUL has no place in a
    // value.
    if (/[\r\n\0]/.test(text)) refuse()
    return [matchOf(name, REMOTE_AGENT_HEADER_NAME_PATTERN), text]
  })
}
/**
 * Without a body this yields false, and spreading false adds no member.
 */
const bodyOf = ({ body }: UnknownRecord) => body !== undefined && { body: base64Of(body, REMOTE_AGENT_MAX_BODY_BYTES) }

export type RemoteAgentReverseRequest =
  | { type: 'model-access'; model?: string }
  | { type: 'interaction'; request: unknown }
  | { type: 'http'; method: string; path: string; headers: Headers; body?: string }
  | { type: 'callback'; name: (typeof REMOTE_AGENT_CALLBACK_NAMES)[number]; args: unknown[] }

/** What the running agent wants of the computer that borrows the provider. */
export function reverseRequest(value: unknown): RemoteAgentReverseRequest {
  const record = recordOf(value)
  switch (record.type) {
    case 'model-access':
      return { type: 'model-access', ...(record.model !== undefined && { model: textOf(record.model, 512, 1) }) }
    case 'interaction':
      return { type: 'interaction', request: record.request }
    case 'http':
      // The path starts with a slash and holds no whitespace or NUL, so '/a b' is refused; its
      // length is tested before the pattern.
      return {
        type: 'http',
        method: matchOf(record.method, /^[A-Z]{3,7}$/),
        path: matchOf(textOf(record.path, REMOTE_AGENT_MAX_PATH_LENGTH), /^\/[^\s\0]*$/),
        headers: headersOf(record.headers),
        ...bodyOf(record),
      }
    case 'callback':
      // Arguments that aren't a list become an empty one, whereas an unlisted name throws.
      return {
        type: 'callback',
        name: oneOf(record.name, REMOTE_AGENT_CALLBACK_NAMES),
        args: Array.isArray(record.args) ? record.args : [],
      }
    default:
      return refuse()
  }
}

export type RemoteAgentReply =
  | { type: 'interaction'; result: unknown }
  | { type: 'http'; status: number; headers: Headers; body?: string }
  | { type: 'callback'; value?: unknown }
  | { type: 'error'; error: RemoteAgentErrorInfo }

export function parseRemoteAgentReply(value: unknown): RemoteAgentReply {
  const record = recordOf(value)
  switch (record.type) {
    case 'interaction':
      return { type: 'interaction', result: record.result }
    case 'http':
      return {
        type: 'http',
        status: countOf(record.status, 599, 100),
        headers: headersOf(record.headers),
        ...bodyOf(record),
      }
    case 'callback':
      return { type: 'callback', ...givenValue(record) }
    case 'error':
      return { type: 'error', error: errorInfo(record.error) }
    default:
      return refuse()
  }
}
/**
 * The presence of the key decides, so a value of null counts as given, and a record without the
 * key gets no value member.
 */
const givenValue = (record: UnknownRecord) => Object.hasOwn(record, 'value') && { value: own(record, 'value') }

export type RemoteAgentStreamItem =
  | { t: 'started'; handle: UnknownRecord }
  | { t: 'start-failed'; error: RemoteAgentErrorInfo }
  | { t: 'event'; event: unknown }
  | { t: 'state'; state: UnknownRecord }
  | { t: 'result'; callId: string; ok: true; value?: unknown }
  | { t: 'result'; callId: string; ok: false; error: RemoteAgentErrorInfo }
  | { t: 'request'; requestId: string; request: RemoteAgentReverseRequest }
  | { t: 'ws'; connId: string; kind: 'open' | 'message' | 'close'; path?: string; data?: string }
  | { t: 'cancel'; requestId: string }
  | { t: 'closed'; reason: string; error?: RemoteAgentErrorInfo; idleReclaimed?: true }

/** One line of a run. Null for a kind that this version doesn't know. */
export function parseRemoteAgentStreamItem(text: string): RemoteAgentStreamItem | null {
  const item = recordOf(parsed(text))
  switch (item.t) {
    case 'started':
      return { t: 'started', handle: recordOf(item.handle) }
    case 'start-failed':
      return { t: 'start-failed', error: errorInfo(item.error) }
    case 'event':
      return { t: 'event', event: item.event }
    case 'state':
      return { t: 'state', state: recordOf(item.state) }
    case 'result': {
      const callId = idOf(item.callId)
      // Success needs an exact true. Anything else, even the text 'true', is read as a failure and
      // then requires an error record.
      return item.ok === true
        ? { t: 'result', callId, ok: true, ...givenValue(item) }
        : { t: 'result', callId, ok: false, error: errorInfo(item.error) }
    }
    case 'request':
      return { t: 'request', requestId: idOf(item.requestId), request: reverseRequest(item.request) }
    case 'ws': {
      const { path, data } = item
      // A path that is too long or no text is dropped, and the item survives; a bad connId or kind
      // ends the parse.
      const hasPath = typeof path === 'string' && path.length <= REMOTE_AGENT_MAX_PATH_LENGTH
      return {
        t: 'ws',
        connId: matchOf(item.connId, REMOTE_AGENT_CONN_ID_PATTERN),
        kind: oneOf(item.kind, ['open', 'message', 'close']),
        ...(hasPath && { path }),
        ...(typeof data === 'string' && { data }),
      }
    }
    case 'cancel':
      return { t: 'cancel', requestId: idOf(item.requestId) }
    case 'closed':
      return {
        t: 'closed',
        reason: typeof item.reason === 'string' ? item.reason.slice(0, MAX_CODE_LENGTH) : 'unknown',
        ...(item.error !== undefined && { error: errorInfo(item.error) }),
        ...flagsOf(item, ['idleReclaimed']),
      }
    // A missing t lands here too. Unfit fields inside a known kind can throw instead, so callers
    // have both outcomes to handle.
    default:
      return null
  }
}

function parsed(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return refuse()
  }
}
