/*
 * Recognizes relay handshake messages by shape alone, working inwards from the envelope's kind and
 * id to the channel and then the type. Any mismatch gives null.
 */
import { type DeviceLinkEnvelope, RELAY_AUTH_CHANNEL } from './envelope.ts'
import { isRecord, type PlainRecord } from './is-record.ts'

export const RELAY_CERTIFICATE_LABEL = 'zephyn-relay-cert1'
export const RELAY_FRAME_LABEL = 'zephyn-relay-frame1'
export const RELAY_PAIRING_LABEL = 'zephyn-relay-pair1'
export const RELAY_VERIFY_LABEL = 'zephyn-relay-verify1'
export const RELAY_ACCOUNT_LABEL = 'zephyn-relay-account1'
export const RELAY_AUTHORIZATION_SCHEME = 'ZephynRelay'

export type RelayAuthHandshake = 'request' | 'response'

/** The two messages with which devices on a self-hosted relay learn each other's boot session. */
export function relayAuthHandshake(envelope: Partial<DeviceLinkEnvelope>): RelayAuthHandshake | null {
  // Members absent from the partial envelope read as undefined and fail the next check.
  const { kind, id, payload } = envelope
  if (kind !== 'push' || typeof id !== 'string' || id.length < 1 || id.length > 256) return null
  // An extra member beside these two gives null, even on the right channel.
  const outer = fieldsOf(payload, 'channel', 'payload')
  if (outer?.channel !== RELAY_AUTH_CHANNEL) return null
  const type = fieldsOf(outer.payload, 'type')?.type
  return type === 'request' || type === 'response' ? type : null
}

/** The record when it has exactly these members. */
function fieldsOf(value: unknown, ...names: string[]): PlainRecord | null {
  if (!isRecord(value)) return null
  const keys = Object.keys(value)
  // Object.keys has no duplicates, so equal counts plus every name present mean the same set.
  return keys.length === names.length && names.every((name) => keys.includes(name)) ? value : null
}
