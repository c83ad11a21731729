import { isRecord } from '../is-record.ts'

/** Largest session description, in UTF-16 code units. */
export const DIRECT_LINK_MAX_SDP = 131_072
const ATTEMPT_ID = /^[A-Za-z0-9-]{1,64}$/

interface SignalAddress {
  id: string
  /** The sender's stream of the link that the path is for. */
  stream: string
  targetStream: string
}
/** What the two ends of a direct path say to each other over the relay before it stands. */
export type DirectSignal = SignalAddress & ({ action: 'offer' | 'answer'; sdp: string } | { action: 'close' })

export const isConnectionId = (value: unknown): value is string => typeof value === 'string' && ATTEMPT_ID.test(value)
export const isSdp = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= DIRECT_LINK_MAX_SDP
const isStream = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= 128

export function parseDirectSignal(value: unknown): DirectSignal | null {
  if (!isRecord(value)) return null
  const { action, id, stream, targetStream, sdp } = value
  if (!isConnectionId(id) || !isStream(stream) || !isStream(targetStream)) return null
  if (action === 'close') return { action, id, stream, targetStream }
  return (action === 'offer' || action === 'answer') && isSdp(sdp) ? { action, id, stream, targetStream, sdp } : null
}
