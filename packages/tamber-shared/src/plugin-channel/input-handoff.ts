/*
 * Checks the exchange in which an agent hands a step of input to the user's phone: the step shown,
 * an optional picture with a QR code, and the answer sent back. A pending step is reduced to a
 * presentation, wrapped in an offer, and answered by a submission that is first checked for form
 * and then against the step it answers. A revision number ties each answer to the state of the
 * step the user saw. Most readers throw on bad input, while the decision reader and link helpers
 * return null and the checks return false.
 */
import { isRecord, type PlainRecord } from '../is-record.ts'
import {
  INPUT_HANDOFF_MAX_CONTROLS,
  INPUT_HANDOFF_MAX_PICTURE_SIDE,
  INPUT_HANDOFF_MAX_QR_TEXT,
  INPUT_HANDOFF_MAX_TEXT,
  INPUT_HANDOFF_MAX_VALUES,
  REFUSED_LINK_SCHEMES,
} from '../plugins.ts'
import { matches, readInteger, readList, readName, readNumber, readOneOf, readText } from '../read-record.ts'
import { exactRecord, isRevision, NOT_IN_TEXTS, oauthId, oauthNonce, PluginChannelError } from './records.ts'

const unavailable = () => new PluginChannelError('INPUT_HANDOFF_UNAVAILABLE')
const CONTROL_ID = /^[A-Za-z0-9_-]{1,64}$/
const MAX_PICTURE_DATA = 440_000
export const INPUT_HANDOFF_WARNINGS = [
  'insecure',
  'ip-address',
  'local-host',
  'local-file',
  'punycode',
  'embedded-frame',
] as const

export interface InputHandoffSource {
  app: string
  window?: string
  origin?: string
  warning?: (typeof INPUT_HANDOFF_WARNINGS)[number]
}
/** One step of what the agent asks the user to fill in, as the phone shows it. */
export interface InputHandoffPresentation {
  requestId: string
  revision: number
  purpose: string
  source: InputHandoffSource
  command: string | null
  controls: { id: string; kind: 'text'; label: string }[]
  picture: boolean
  /**
   * May be true only together with picture, as the code is read from the picture.
   */
  qr: boolean
}
export interface InputHandoffQr {
  text: string
  /**
   * When present, identical to text; it marks that the text is a link that may be opened.
   */
  url?: string
}
export interface InputHandoffPicture {
  mime: 'image/jpeg'
  width: number
  height: number
  data: string
  qr?: InputHandoffQr
}
/**
 * Tap coordinates are fractions of the picture from 0 to 1, not pixels.
 */
export type InputHandoffAction = { kind: 'submit' } | { kind: 'fill' } | { kind: 'tap'; x: number; y: number }
export interface InputHandoffSubmission {
  expectedRevision: number
  values: Record<string, string>
  action: InputHandoffAction
}
export interface QrLink {
  url: string
  site: string
  web: boolean
}

/** Where a code's text leads; null for what is no link, and for schemes by which a foreign page could reach into the phone. */
export function qrLinkOf(url: string): QrLink | null {
  // Read from the raw text, so leading whitespace already means no link. Lowercasing lets the
  // comparison with the refused schemes ignore case.
  const scheme = /^([a-z][a-z0-9+.-]*):/i.exec(url)?.[1]?.toLowerCase()
  if (!scheme || REFUSED_LINK_SCHEMES.includes(scheme) || !URL.canParse(url)) return null
  const { username, password, host } = new URL(url)
  if (username || password) return null
  // For web links the site shown is the host, including a port that is not the default.
  if (scheme === 'http' || scheme === 'https') return host ? { url, site: host, web: true } : null
  return url.slice(scheme.length + 1).startsWith('//') ? { url, site: scheme, web: false } : null
}
/**
 * Judges the link again from its url, so a code object that never went through the parser gets the
 * same refusal of schemes.
 */
export const inputHandoffQrLink = (qr: InputHandoffQr | null | undefined): QrLink | null =>
  qr?.url ? qrLinkOf(qr.url) : null

/**
 * An empty string passes; callers that need content test for it themselves.
 */
const plainText = (value: unknown, longest: number) =>
  typeof value === 'string' && value.length <= longest && !NOT_IN_TEXTS.test(value)

function withOptional(value: unknown, required: string[], optional: string[]): PlainRecord | null {
  return isRecord(value)
    ? exactRecord(value, [...required, ...optional.filter((key) => Object.hasOwn(value, key))])
    : null
}

export function parseInputHandoffQr(value: unknown): InputHandoffQr {
  const record = withOptional(value, ['text'], ['url'])
  const text = readName(record?.text, INPUT_HANDOFF_MAX_QR_TEXT)
  if (!record || !text || NOT_IN_TEXTS.test(text) || text.includes('\u007f')) throw unavailable()
  if (record.url === undefined) return { text }
  // The url must repeat the text exactly, so the user cannot be shown one address and led to
  // another.
  if (record.url !== text || !qrLinkOf(text)) throw unavailable()
  return { text, url: text }
}

export function parseInputHandoffPicture(value: unknown): InputHandoffPicture {
  const record = withOptional(value, ['mime', 'width', 'height', 'data'], ['qr'])
  const width = readInteger(record?.width, 1, INPUT_HANDOFF_MAX_PICTURE_SIDE)
  const height = readInteger(record?.height, 1, INPUT_HANDOFF_MAX_PICTURE_SIDE)
  const data = readName(record?.data, MAX_PICTURE_DATA)
  // Sizes start at 1, so a falsy test catches just the failed reads. The data must be plain base64
  // with at most two "=" at the end.
  if (record?.mime !== 'image/jpeg' || !width || !height || !matches(/^[A-Za-z0-9+/]+={0,2}$/, data))
    throw unavailable()
  return {
    ...{ mime: 'image/jpeg', width, height, data },
    ...(Object.hasOwn(record, 'qr') && { qr: parseInputHandoffQr(record.qr) }),
  }
}

export function parseInputHandoffPresentation(value: unknown): InputHandoffPresentation {
  const keys = ['requestId', 'revision', 'purpose', 'source', 'command', 'controls', 'picture', 'qr']
  const record = exactRecord(value, keys)
  if (!record) throw unavailable()
  const { requestId, revision, purpose, command, picture, qr } = record
  // A QR code without a picture contradicts itself and is refused before the other fields are
  // read.
  if (typeof picture !== 'boolean' || typeof qr !== 'boolean' || (qr && !picture)) throw unavailable()
  const isStep = oauthId(requestId) && isRevision(revision) && readText(purpose, 1_000) !== null
  const controls = readList(record.controls, readControl, INPUT_HANDOFF_MAX_CONTROLS)
  // The command may be null but not missing, since the exact key list requires it.
  if (!isStep || (command !== null && readText(command, 2_000) === null) || !controls) throw unavailable()
  const source = readSource(record.source)
  return {
    requestId,
    revision,
    purpose: purpose as string,
    source,
    command: command as string | null,
    controls,
    picture,
    qr,
  }
}

function readControl(value: unknown): InputHandoffPresentation['controls'][number] | null {
  const record = exactRecord(value, ['id', 'kind', 'label'])
  const isControl = record?.kind === 'text' && matches(CONTROL_ID, record.id)
  // Labels may be empty, as a control without a label is sent with "".
  return isControl && plainText(record.label, INPUT_HANDOFF_MAX_TEXT)
    ? { id: record.id as string, kind: 'text', label: record.label as string }
    : null
}

function readSource(value: unknown): InputHandoffSource {
  const record = withOptional(value, ['app'], ['window', 'origin', 'warning'])
  if (!record?.app || !plainText(record.app, INPUT_HANDOFF_MAX_TEXT)) throw unavailable()
  const { window, origin, warning } = record
  const fits =
    (window === undefined || plainText(window, INPUT_HANDOFF_MAX_TEXT)) &&
    (origin === undefined || readText(origin, 512) !== null) &&
    (warning === undefined || readOneOf(warning, INPUT_HANDOFF_WARNINGS) !== null)
  if (!fits) throw unavailable()
  // The exact key check has already limited the record to the four known fields, so the copy
  // carries nothing else.
  return { ...record } as unknown as InputHandoffSource
}

/**
 * Checks form alone. Whether the ids belong to the step and the revision is current is for
 * validateInputHandoffSubmissionForStep.
 */
export function parseInputHandoffSubmission(value: unknown): InputHandoffSubmission {
  const record = exactRecord(value, ['expectedRevision', 'values', 'action'])
  if (!record || !isRevision(record.expectedRevision) || !isRecord(record.values)) throw unavailable()
  const entries = Object.entries(record.values)
  let length = 0
  for (const [id, text] of entries) {
    if (!matches(CONTROL_ID, id) || typeof text !== 'string') throw unavailable()
    // The limit applies to all texts together, so several fields share one allowance. The ids do
    // not count.
    length += text.length
  }
  if (entries.length > INPUT_HANDOFF_MAX_CONTROLS || length > INPUT_HANDOFF_MAX_VALUES) throw unavailable()
  const values = Object.fromEntries(entries) as Record<string, string>
  return { expectedRevision: record.expectedRevision, values, action: readAction(record.action) }
}

function readAction(value: unknown): InputHandoffAction {
  const kind = isRecord(value) ? value.kind : null
  // These two kinds carry no other key; with extra keys they fall through and are refused as no
  // tap.
  if ((kind === 'submit' || kind === 'fill') && exactRecord(value, ['kind'])) return { kind }
  const tap = exactRecord(value, ['kind', 'x', 'y'])
  const x = readNumber(tap?.x, 0, 1)
  const y = readNumber(tap?.y, 0, 1)
  // Compared with null, not tested for falsiness, because 0 is a valid coordinate at the left or
  // top edge.
  if (kind !== 'tap' || x === null || y === null) throw unavailable()
  return { kind, x, y }
}

export interface InputHandoffOffer {
  kind: 'input-entry'
  state: string
  presentation: InputHandoffPresentation
  picture?: InputHandoffPicture
}

export function parseInputHandoffOffer(value: unknown): InputHandoffOffer {
  const record = withOptional(value, ['kind', 'state', 'presentation'], ['picture'])
  if (record?.kind !== 'input-entry' || !oauthNonce(record.state)) throw unavailable()
  const presentation = parseInputHandoffPresentation(record.presentation)
  // The flag and the key must agree both ways: a promised picture that is absent and an
  // unannounced one are both refused.
  if (presentation.picture !== Object.hasOwn(record, 'picture')) throw unavailable()
  if (!presentation.picture) return { kind: 'input-entry', state: record.state, presentation }
  const picture = parseInputHandoffPicture(record.picture)
  // The same agreement holds for the code. With qr true and a picture that has no qr, the offer
  // fails.
  if (presentation.qr !== (picture.qr !== undefined)) throw unavailable()
  return { kind: 'input-entry', state: record.state, presentation, picture }
}

export function parseInputHandoffValueReply(value: unknown) {
  const record = exactRecord(value, ['kind', 'state', 'submission'])
  if (record?.kind !== 'input-value' || !oauthNonce(record.state)) throw unavailable()
  const submission = parseInputHandoffSubmission(record.submission)
  return { kind: 'input-value' as const, state: record.state, submission }
}

const DECISIONS = ['done', 'cancel', 'stay', 'refresh', 'claim', 'picture'] as const
export interface InputHandoffDecision {
  kind: 'input_handoff'
  action: (typeof DECISIONS)[number]
  expectedRevision: number
}
/**
 * Answers null instead of throwing, so a caller can try the value as something else.
 */
export function parseInputHandoffDecision(value: unknown): InputHandoffDecision | null {
  const record = exactRecord(value, ['kind', 'action', 'expectedRevision'])
  const action = readOneOf(record?.action, DECISIONS)
  const isDecision = record?.kind === 'input_handoff' && isRevision(record.expectedRevision)
  return isDecision && action
    ? { kind: 'input_handoff', action, expectedRevision: record.expectedRevision as number }
    : null
}

export interface InputHandoffDeviceCode {
  code: string
  url: string
  origin: string
}
export function isInputHandoffDeviceCode(value: unknown): value is InputHandoffDeviceCode {
  const record = exactRecord(value, ['code', 'url', 'origin'])
  const url = readText(record?.url, 2_048)
  // The code has 3 to 24 characters: one at each end that is no hyphen, and 1 to 22 between them.
  if (!record || !url || !URL.canParse(url) || !matches(/^[A-Z0-9][A-Z0-9-]{1,22}[A-Z0-9]$/, record.code)) return false
  const { protocol, username, password, origin } = new URL(url)
  // The stated origin must equal the one derived from the url, so the site shown is the site
  // opened.
  return protocol === 'https:' && !username && !password && origin === record.origin
}

/** What the step asks for must be what the user has answered. */
export function validateInputHandoffSubmissionForStep(
  step: Pick<InputHandoffPresentation, 'revision' | 'controls' | 'picture'>,
  { expectedRevision, values, action }: InputHandoffSubmission,
): boolean {
  // An answer to an earlier state of the step is refused, as its fields or picture may have
  // changed since.
  if (expectedRevision !== step.revision) return false
  // A tap needs a picture to refer to and may not carry typed values along.
  if (action.kind === 'tap') return step.picture && Object.keys(values).length === 0
  if (action.kind === 'fill' && !step.picture) return false
  const ids = step.controls.filter(({ kind }) => kind === 'text').map(({ id }) => id)
  // Values must name fields of the step, but not all of them: with controls a and b, answering
  // only a passes, and so does no value at all.
  return Object.entries(values).every(([id, text]) => ids.includes(id) && typeof text === 'string')
}

/** The step as a pending request holds it. */
interface InputHandoffStep {
  requestId: string
  revision: number
  purpose: string
  source: InputHandoffSource
  command?: string | null
  controls: readonly { id: string; kind: string; label?: string; contentType?: string }[]
  picture?: boolean
  qr?: string
  stepNumber?: number
}

/**
 * Reduces a step to what the presentation reader accepts: missing optional values become null,
 * false or "", and long window titles and labels are cut to the limit instead of failing there.
 */
export function inputHandoffPresentation(step: InputHandoffStep): InputHandoffPresentation {
  const { requestId, revision, purpose, source, command, controls } = step
  const { app, window, origin, warning } = source
  const picture = step.picture === true
  return {
    ...{ requestId, revision, purpose, command: command ?? null, picture, qr: picture && step.qr === 'scan' },
    source: {
      app,
      ...(window !== undefined && { window: window.slice(0, INPUT_HANDOFF_MAX_TEXT) }),
      ...(origin !== undefined && { origin }),
      ...(warning !== undefined && { warning }),
    },
    controls: controls
      .filter(({ kind }) => kind === 'text')
      .map(({ id, label = '' }) => ({ id, kind: 'text', label: label.slice(0, INPUT_HANDOFF_MAX_TEXT) })),
  }
}

/** The same as long as the same fields are asked for: what was typed then stays. */
export function inputHandoffStepKey({ requestId, stepNumber, picture, qr, controls }: InputHandoffStep): string {
  const fields = controls.map(({ id, kind, label, contentType }) =>
    kind === 'note' ? `n:${id}` : `t:${id}:${label}:${contentType ?? ''}`,
  )
  const text = `${picture ? 'p|' : ''}${qr ? `q:${qr}|` : ''}${fields.join('|')}`
  let hash = 5381
  // Math.imul wraps the product to 32 bits and ">>> 0" keeps the sum unsigned, so the hash stays
  // an exact integer for any length. With no controls, picture or qr the text is empty, and the
  // start value 5381 is written in base 36 as "45h".
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 33) + text.charCodeAt(at)) >>> 0
  return `${requestId}:${stepNumber}:${hash.toString(36)}`
}
