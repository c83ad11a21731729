/*
 * Checks every request about a computer's screen and rebuilds it from known members. READERS lists
 * small functions for each operation; each one takes the raw record and gives back a piece of the
 * result or throws. parseRemoteDesktopRequest finds the list by op, runs it in order and merges
 * the pieces. Clipboard content and credentials have parsers of their own, which are wrapped to
 * fit the same table and throw their own codes.
 */
import { isRecord } from '../is-record.ts'
import { type ClipboardContentRequest, parseClipboardContentRequest } from './clipboard-content.ts'
import { parseRemoteCredentialRequest, type RemoteCredentialRequest } from './credential-requests.ts'
import { type DesktopInput, isDesktopInput } from './input.ts'
import { isLiveScreenReference, type LiveScreenReference } from './live-screens.ts'
import {
  DESKTOP_INPUT_MAX_EVENTS,
  isRemoteDesktopIdleMinutes,
  REMOTE_DESKTOP_MAX_CLIPBOARD_CHARS,
  REMOTE_DESKTOP_VIDEO_QUALITIES,
} from './protocol.ts'
import {
  type DesktopIceCandidate,
  isDesktopAttemptId,
  isDesktopIceCursor,
  MAX_SDP_CHARS,
  parseDesktopIceCandidates,
} from './video-path.ts'

/**
 * Shared by the three operations that change the display; displayChange below holds the readers
 * for it.
 */
interface DisplayChange {
  lease: string
  keepVideo?: true
  control?: true
}

/** All that a phone may ask about a computer's screen. */
export type RemoteDesktopRequest =
  | { op: 'capabilities' }
  | { op: 'screens' }
  | { op: 'permissions'; action: 'check' | 'guide' }
  | {
      op: 'start'
      displayId: string
      /**
       * These members are typed as true because the flags reader drops any other value, including
       * false.
       */
      takeover?: true
      resume?: true
      control?: true
      handoff?: string
      screen?: LiveScreenReference
    }
  | { op: 'stop'; lease: string; lockScreen?: true }
  | { op: 'heartbeat'; lease: string; idleMinutes?: number; lockOnExit?: boolean }
  | { op: 'control'; lease: string; enabled: boolean }
  | { op: 'frame'; lease: string; cursorOverlay: boolean }
  | { op: 'input'; lease: string; events: DesktopInput[] }
  | {
      op: 'offer'
      lease: string
      sdp: string
      /**
       * May be missing here, while an 'ice' request must name its attempt.
       */
      attemptId?: string
      cursorOverlay: boolean
      settings?: { fps: number; quality: string; audio: boolean; bitrate: number }
    }
  | { op: 'ice'; lease: string; attemptId: string; after: number; candidates: DesktopIceCandidate[] }
  | { op: 'displayModes'; lease: string }
  | ({ op: 'resolution'; modeId: string; temporary: true } & DisplayChange)
  | ({ op: 'viewerDisplay'; width: number; height: number } & DisplayChange)
  | ({ op: 'restoreViewerDisplay' } & DisplayChange)
  | {
      op: 'windowAction'
      lease: string
      /**
       * 'activate' is a separate member of the union because it alone needs a window id.
       */
      action: 'list' | 'desktop' | 'workspaceLeft' | 'workspaceRight' | 'omarchyMenu'
    }
  | { op: 'windowAction'; lease: string; action: 'activate'; id: string }
  | { op: 'clipboardSync'; lease: string; enabled: boolean }
  | { op: 'clipboardVersion'; lease: string }
  | ClipboardContentRequest
  | { op: 'clipboard'; lease: string; action: 'copy' }
  | { op: 'clipboard'; lease: string; action: 'paste'; text: string }
  | { op: 'presentation'; lease: string; enabled: boolean }
  | { op: 'privacyScreen'; lease: string; enabled: boolean; lockOnExit: boolean }
  | { op: 'hostMute'; lease: string; enabled: boolean }
  | RemoteCredentialRequest

type Fields = Record<string, unknown>
/** Gives the member with its type, or refuses the request. */
type Read = (fields: Fields) => Fields

/**
 * The code stands both in its own field and in the message, so it can be read from either.
 */
class InvalidRequest extends Error {
  readonly code = 'INVALID_REQUEST'
}
/**
 * The return type never lets a call stand in place of a value, as in the conditional expression of
 * member.
 */
const refuse = (text: string): never => {
  throw new InvalidRequest(`[INVALID_REQUEST] ${text}`)
}

/**
 * Builds a reader for one required member. A missing member reaches isValid as undefined and is
 * refused when that says no. The value is passed on as it is, so extra members inside an accepted
 * object, such as an event, are kept.
 */
const member =
  (name: string, isValid: (value: unknown) => boolean): Read =>
  (fields) =>
    isValid(fields[name]) ? { [name]: fields[name] } : refuse(`"${name}" is not valid`)
/**
 * Only undefined counts as missing. An empty handoff goes on to the check and is refused, because
 * isText wants at least one character.
 */
const optional =
  (name: string, isValid: (value: unknown) => boolean): Read =>
  (fields) =>
    fields[name] === undefined ? {} : member(name, isValid)(fields)
/** Sent only when true; anything else in its place is left out. */
const flags =
  (...names: string[]): Read =>
  (fields) =>
    Object.fromEntries(names.filter((name) => fields[name] === true).map((name) => [name, true]))

/**
 * Length counts UTF-16 units, so many emoji count as two.
 */
const isText =
  (max: number, min = 1) =>
  (value: unknown) =>
    typeof value === 'string' && value.length >= min && value.length <= max
const isBoolean = (value: unknown) => typeof value === 'boolean'
/**
 * A text such as '800' already fails isSafeInteger, so Number() changes no value here and just
 * satisfies the type checker.
 */
const isSide = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 1 && Number(value) <= 16_384
/**
 * Compares without conversion, so a value must be exactly one of the known texts.
 */
const oneOf =
  (...known: readonly string[]) =>
  (value: unknown) =>
    known.includes(value as string)
/**
 * A batch holds 1 to 64 events, and a single bad one refuses them all.
 */
const areEvents = (value: unknown) =>
  Array.isArray(value) && value.length > 0 && value.length <= DESKTOP_INPUT_MAX_EVENTS && value.every(isDesktopInput)
/**
 * All four settings must be there together; the frame rate is a whole number from 1 to 60.
 */
const isVideoSettings = (value: unknown) =>
  isRecord(value) &&
  Number.isInteger(value.fps) &&
  Number(value.fps) >= 1 &&
  Number(value.fps) <= 60 &&
  REMOTE_DESKTOP_VIDEO_QUALITIES.includes(value.quality as never) &&
  isBoolean(value.audio) &&
  Number.isSafeInteger(value.bitrate)
/**
 * Unlike member, this passes on the parser's result and not the raw value. Whatever the parser
 * throws is replaced, so the sender gets INVALID_REQUEST here as well.
 */
const candidates: Read = (fields) => {
  try {
    return { candidates: parseDesktopIceCandidates(fields.candidates) }
  } catch {
    return refuse('"candidates" are not valid')
  }
}

/**
 * One reader serves the whole table. It checks the form of a lease, not whether such a lease
 * exists.
 */
const lease = member('lease', isText(128))
const displayChange = [lease, flags('keepVideo', 'control')]

/**
 * The Record type demands an entry for each op, so a new operation in the union does not compile
 * until its readers are added. Within a list the first reader to refuse decides the error, which
 * is why the lease comes first. An empty list accepts the operation without further members.
 */
const READERS: Record<RemoteDesktopRequest['op'], readonly Read[]> = {
  capabilities: [],
  screens: [],
  permissions: [member('action', oneOf('check', 'guide'))],
  start: [
    member('displayId', isText(128)),
    flags('takeover', 'resume', 'control'),
    optional('handoff', isText(128)),
    optional('screen', isLiveScreenReference),
  ],
  stop: [lease, flags('lockScreen')],
  heartbeat: [lease, optional('idleMinutes', isRemoteDesktopIdleMinutes), optional('lockOnExit', isBoolean)],
  control: [lease, member('enabled', isBoolean)],
  frame: [lease, member('cursorOverlay', isBoolean)],
  input: [lease, member('events', areEvents)],
  offer: [
    lease,
    member('sdp', isText(MAX_SDP_CHARS)),
    optional('attemptId', isDesktopAttemptId),
    member('cursorOverlay', isBoolean),
    optional('settings', isVideoSettings),
  ],
  ice: [lease, member('attemptId', isDesktopAttemptId), member('after', isDesktopIceCursor), candidates],
  displayModes: [lease],
  clipboardSync: [lease, member('enabled', isBoolean)],
  clipboardVersion: [lease],
  clipboardContent: [lease, (fields) => ({ ...parseClipboardContentRequest(fields, String(fields.lease)) })],
  resolution: [...displayChange, member('modeId', isText(128)), flags('temporary')],
  viewerDisplay: [...displayChange, member('width', isSide), member('height', isSide)],
  restoreViewerDisplay: displayChange,
  windowAction: [
    lease,
    member('action', oneOf('list', 'activate', 'desktop', 'workspaceLeft', 'workspaceRight', 'omarchyMenu')),
    (fields) =>
      fields.action === 'activate'
        ? member('id', (id) => typeof id === 'string' && DESKTOP_WINDOW_ID.test(id))(fields)
        : {},
  ],
  presentation: [lease, member('enabled', isBoolean)],
  privacyScreen: [lease, member('enabled', isBoolean), member('lockOnExit', isBoolean)],
  hostMute: [lease, member('enabled', isBoolean)],
  credential: [(fields) => ({ ...parseRemoteCredentialRequest(fields) })],
  clipboard: [
    lease,
    member('action', oneOf('copy', 'paste')),
    (fields) => (fields.action === 'paste' ? member('text', isText(REMOTE_DESKTOP_MAX_CLIPBOARD_CHARS))(fields) : {}),
  ],
}

/**
 * The table above uses this inside a function that runs per request, when the constant is already
 * set. Used directly in the table, it would throw while the module loads.
 */
export const DESKTOP_WINDOW_ID = /^0x[a-f0-9]{1,16}$/

/** The request with its known members alone; throws "INVALID_REQUEST" for what no phone of ours sends. */
export function parseRemoteDesktopRequest(value: unknown): RemoteDesktopRequest {
  // hasOwn keeps inherited names out: 'toString' exists on every plain object but is no operation.
  if (!isRecord(value) || !Object.hasOwn(READERS, String(value.op))) return refuse('No such request')
  const op = value.op as RemoteDesktopRequest['op']
  // For { op: 'stop', lease: 'l', lockScreen: true, extra: 1 } the readers give { lease: 'l' } and
  // { lockScreen: true }; merged with op they make the result, and extra is gone.
  return Object.assign({ op }, ...READERS[op].map((read) => read(value))) as RemoteDesktopRequest
}
