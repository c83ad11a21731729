/*
 * Defines the JSON messages that devices and the relay exchange, and decides which inbound ones
 * fit. `isKnownInboundEnvelope` comes first: it narrows an unknown value by version, kind and
 * address fields. `isValidInboundEnvelope` then checks the payload against a table, looking inside
 * a numbered frame where that is possible; a segmented message can be checked once joined, through
 * `isValidPayload`. The remaining predicates sort envelopes by kind and channel, for choices such
 * as coalescing or resending, and keep no state.
 */
import { PEER_RESET_RETRYABLE_READS } from './invoke-policy.ts'
import { isRecord, type PlainRecord } from './is-record.ts'
import { PROTOCOL_VERSION, UNLINKED_INVOKE_CHANNELS, UNLINKED_PUSH_CHANNELS } from './protocol.ts'
import { decodeTransportJson, parseTransportPayload } from './reliable-frames.ts'
import { type InvokeTransfer, isTransportSkipPayload } from './reliable-transport.ts'

/** Kinds that travel between two devices, with `dst` on the way out and `src` on the way in. */
export type RoutedKind = 'invoke' | 'invoke-result' | 'push' | 'link-open' | 'link-accept' | 'link-close'
/** Kinds spoken between a device and the relay itself. */
export type RelayKind =
  'hello' | 'hello-ack' | 'ping' | 'pong' | 'presence-set' | 'presence-changed' | 'relay-error' | 'notify'
export type EnvelopeKind = RoutedKind | RelayKind

/**
 * Typed as a set of plain strings so that an unchecked kind can be looked up. The inner type
 * argument rejects a kind that is not routed, but the compiler does not notice one that is left
 * out.
 */
export const ROUTED_KINDS: ReadonlySet<string> = new Set<RoutedKind>([
  'invoke',
  'invoke-result',
  'push',
  'link-open',
  'link-accept',
  'link-close',
])

export const TAMBER_EVENT_BATCH_CHANNEL = 'tamber:event:batch'
export const DIRECT_LINK_SIGNAL = 'device-link:direct-signal'
export const RELAY_AUTH_CHANNEL = 'device-link:relay-auth'
export const DIRECT_LINK_CAPABILITY = 'direct-link-v1'
export const PROVIDER_SHARE_DIRECT_CAPABILITY = 'provider-share-direct-v1'

export type ScopeRole = { role: 'host' } | { role: 'guest'; memberId: string }
export interface SharedTaskScope {
  sharedTaskId: string
  target: ScopeRole
  source?: ScopeRole
}
export interface ProviderShareScope {
  shareId: string
  target: ScopeRole
  source?: ScopeRole
}
/** Signature of a frame on a self-hosted relay. */
export interface FrameSignature {
  t: unknown
  b: unknown
  r: unknown
  c: unknown
  s: unknown
}

/** One JSON object, one text message: everything a device says to the relay or, through it, to another device. */
export interface DeviceLinkEnvelope<Payload = unknown> {
  v: number
  kind: EnvelopeKind
  id?: string
  src?: string
  dst?: string
  /**
   * For the three reliable kinds this may be a numbered transport frame around the real payload
   * instead of the payload itself.
   */
  payload?: Payload
  sharedTask?: SharedTaskScope
  providerShare?: ProviderShareScope
  auth?: FrameSignature
}

export interface HelloPayload {
  deviceName: string
  platform: string
  appVersion: string
  remoteControlEnabled: boolean
  busy: boolean
  capabilities: string[]
}
export interface HelloAckPayload {
  serverProtocolVersion: number
  deviceId: string
  userId: string
  capabilities?: string[]
}
export interface PresenceRecord {
  remoteControlEnabled?: boolean
  busy?: boolean
}
export interface PresenceChangedPayload {
  deviceId: string
  online: boolean
  deviceName?: string
  selfName?: string
  remoteControlEnabled?: boolean
  platform?: string
  appVersion?: string
  busy?: boolean
  lastSeenAt?: number
}
export interface InvokePayload {
  channel: string
  args: unknown[]
  [extension: string]: unknown
}
export interface RemoteFailure {
  code: string
  message: string
}
export type InvokeResultPayload =
  { ok: true; result?: unknown; transfer?: InvokeTransfer } | { ok: false; error: RemoteFailure }
/**
 * `payload` has to be present even when it has nothing to say: `{ channel, payload: null }`
 * passes, but an undefined one is dropped by JSON.stringify, and the push is then refused.
 */
export interface PushPayload {
  channel: string
  payload: unknown
  ownerStamp?: unknown
}
export interface LinkHandshakeMembers {
  capabilities?: string[]
  transportStreamId?: string
  transportBaseSeq?: number
  transportAttestation?: unknown
}
export interface LinkOpenPayload extends LinkHandshakeMembers {
  controllerName: string
  protocolVersion: number
  appVersion: string
}
export interface LinkAcceptPayload extends LinkHandshakeMembers {
  appVersion: string
  allowlistHash: string
}
export interface LinkClosePayload {
  reason: string
}
export interface RelayErrorPayload extends RemoteFailure {
  dst?: string
}
export interface NotifyPayload {
  category: string
  title: string
  deepLink: string
  collapseId: string
  targetDeviceId?: string
}

type Check = (payload: unknown) => boolean
const isText = (value: unknown): value is string => typeof value === 'string'
const isFilled = (value: unknown): value is string => typeof value === 'string' && value.length > 0
const isTextOrAbsent = (value: unknown) => value == null || typeof value === 'string'
const isFlagOrAbsent = (value: unknown) => value === undefined || typeof value === 'boolean'
const isFailure = (value: unknown) => isRecord(value) && isText(value.code) && isText(value.message)
/**
 * Runs the field check only on a record, so the checks in the table can read members without
 * guarding against null.
 */
const record =
  (check: (fields: PlainRecord) => boolean): Check =>
  (payload) =>
    isRecord(payload) && check(payload)
const isNothing: Check = (payload) => payload === undefined || payload === null
const isInvokePayload = record((fields) => isText(fields.channel) && Array.isArray(fields.args))

/**
 * Also serves as the list of known kinds. The Record type makes a new kind fail to compile until
 * it has a check.
 */
const PAYLOAD_CHECKS: Record<EnvelopeKind, Check> = {
  hello: record(() => true),
  'hello-ack': record(
    (fields) => Number.isFinite(fields.serverProtocolVersion) && isFilled(fields.deviceId) && isFilled(fields.userId),
  ),
  ping: isNothing,
  pong: isNothing,
  'presence-set': record((fields) => isFlagOrAbsent(fields.remoteControlEnabled) && isFlagOrAbsent(fields.busy)),
  'presence-changed': record((fields) => isFilled(fields.deviceId) && typeof fields.online === 'boolean'),
  invoke: isInvokePayload,
  'invoke-result': record((fields) => fields.ok === true || (fields.ok === false && isFailure(fields.error))),
  push: record((fields) => isText(fields.channel) && Object.hasOwn(fields, 'payload')),
  'link-open': record(
    (fields) => isText(fields.controllerName) && Number.isFinite(fields.protocolVersion) && isText(fields.appVersion),
  ),
  'link-accept': record((fields) => isText(fields.appVersion) && isText(fields.allowlistHash)),
  'link-close': record((fields) => isText(fields.reason)),
  'relay-error': isFailure,
  notify: record(
    (fields) => isText(fields.category) && isText(fields.title) && isText(fields.deepLink) && isText(fields.collapseId),
  ),
}

/** A version-4 UUID: names requests, streams and negotiations. */
export function createRequestId(): string {
  const source = globalThis.crypto as Partial<Crypto> | undefined
  // Not every environment offers this, for instance a page outside a secure context, hence the
  // fallbacks below.
  if (source?.randomUUID) return source.randomUUID()
  const bytes = new Uint8Array(16)
  if (source?.getRandomValues) source.getRandomValues(bytes)
  else for (let at = 0; at < 16; at++) bytes[at] = Math.floor(Math.random() * 256)
  // Writes the version into the high half of byte 6 and the variant into the top two bits of byte
  // 8: 0xff becomes 0x4f in the first and 0xbf in the second.
  bytes[6] = ((bytes[6] as number) & 0x0f) | 0x40
  bytes[8] = ((bytes[8] as number) & 0x3f) | 0x80
  // Without the padding a byte such as 5 would give one digit and shift the slices after it; 16
  // bytes have to give 32 digits.
  const hex = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-${hex.slice(12, 16)}-${hex.slice(16, 20)}-${hex.slice(20)}`
}

/**
 * Looks at the outer fields only. The own-property lookup keeps a kind such as `constructor` from
 * matching what objects inherit. Null addresses pass, although the type knows only strings or
 * undefined.
 */
export function isKnownInboundEnvelope(value: unknown): value is DeviceLinkEnvelope {
  return (
    isRecord(value) &&
    value.v === PROTOCOL_VERSION &&
    isText(value.kind) &&
    Object.hasOwn(PAYLOAD_CHECKS, value.kind) &&
    isTextOrAbsent(value.id) &&
    isTextOrAbsent(value.src) &&
    isTextOrAbsent(value.dst)
  )
}

/** Whether a payload that came in numbered frames, and is put together by now, fits its kind. */
export const isValidPayload = (kind: EnvelopeKind, payload: unknown): boolean => PAYLOAD_CHECKS[kind](payload)

/** Whether the payload fits its kind. Says nothing about who sent it. */
export function isValidInboundEnvelope(envelope: DeviceLinkEnvelope): boolean {
  const { kind, payload } = envelope
  // An invoke needs a non-empty sender and id; other kinds pass this step without either.
  const addressed = kind !== 'invoke' || (isFilled(envelope.src) && isFilled(envelope.id))
  if (!addressed) return false
  // Without a frame the payload came bare and goes straight to the table.
  const frame = isReliableKind(kind) ? parseTransportPayload(payload) : null
  if (!frame) return PAYLOAD_CHECKS[kind]?.(payload) ?? false
  // A segment holds only part of the message and cannot be decoded yet. Framed results and pushes
  // are likewise accepted as frames; their content is not decoded at this point.
  if (kind !== 'invoke' || frame.meta.segment) return true
  try {
    const message = decodeTransportJson(frame.data)
    // A skip payload may fill a frame in place of an invoke, so it has to pass too.
    return isTransportSkipPayload(message) || isInvokePayload(message)
  } catch {
    // Data that cannot be decoded counts as invalid, so the caller gets an answer rather than an
    // exception.
    return false
  }
}

export const isReliableKind = (kind: string): kind is 'invoke' | 'invoke-result' | 'push' =>
  kind === 'invoke' || kind === 'invoke-result' || kind === 'push'

/** Kinds that keep their order of arrival when they travel outside the numbered streams. */
export const isLegacyBusinessFrame = (kind: string): boolean =>
  kind === 'invoke' || kind === 'push' || kind === 'link-open' || kind === 'link-close'

/**
 * Pushes that carry direct-link signals are left out, although they are of a reliable kind. Only
 * pushes are exempt: an invoke naming that channel still counts.
 */
export function isBusinessTraffic(envelope: DeviceLinkEnvelope): boolean {
  return isReliableKind(envelope.kind) && !(envelope.kind === 'push' && channelOf(envelope) === DIRECT_LINK_SIGNAL)
}

/** Channels whose latest state supersedes the older ones still waiting. */
export const isCoalesciblePushChannel = (channel: unknown): boolean =>
  channel === 'tamber:event' || channel === TAMBER_EVENT_BATCH_CHANNEL

export function isCoalesciblePushEnvelope(envelope: DeviceLinkEnvelope): boolean {
  return envelope.kind === 'push' && isCoalesciblePushChannel(channelOf(envelope))
}

/** What may still go to a computer whose link the phone has closed. */
export function isUnlinkedLegacyEnvelope(envelope: DeviceLinkEnvelope): boolean {
  const channel = channelOf(envelope)
  if (channel === undefined) return false
  // Invokes and pushes have separate lists, so a channel allowed for one is not thereby allowed
  // for the other.
  if (envelope.kind === 'invoke') return UNLINKED_INVOKE_CHANNELS.has(channel)
  return envelope.kind === 'push' && UNLINKED_PUSH_CHANNELS.has(channel)
}

/** Pure reads: harmless to send once more after the peer's transport was reset. */
export function isPeerResetRetryableRead(envelope: DeviceLinkEnvelope): boolean {
  const channel = channelOf(envelope)
  return envelope.kind === 'invoke' && channel !== undefined && PEER_RESET_RETRYABLE_READS.has(channel)
}

/** The channel named by an invoke's or push's payload. */
export function channelOf(envelope: DeviceLinkEnvelope): string | undefined {
  // A payload that is no record, or whose `channel` is no string, gives undefined; nothing is
  // thrown.
  const channel = isRecord(envelope.payload) ? envelope.payload.channel : undefined
  return isText(channel) ? channel : undefined
}
