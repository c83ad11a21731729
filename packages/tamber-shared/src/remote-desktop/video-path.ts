/*
 * Checks the ICE candidates and replies of a remote desktop's video connection, and adds a bitrate
 * to the video settings. A reply counts as a whole: parseDesktopIceReply checks its own members,
 * then hands the list to parseDesktopIceCandidates, and the first misfit throws
 * INVALID_DESKTOP_ICE. Results are built from the known members, so unknown ones are dropped
 * without an error.
 */
import { isRecord } from '../is-record.ts'

export const MAX_ICE_CANDIDATES = 128
export const ICE_BATCH_SIZE = 16
export const MAX_SDP_CHARS = 64_000

export interface DesktopIceCandidate {
  candidate: string
  sdpMid: string | null
  sdpMLineIndex: number | null
  usernameFragment?: string
}
export interface DesktopIceReply {
  attemptId: string
  /** How many of the computer's candidates the phone has now. */
  next: number
  complete: boolean
  candidates: DesktopIceCandidate[]
}
export interface RemoteDesktopVideoSettings {
  fps: number
  quality: 'auto' | 'saver' | 'hd'
  audio: boolean
}

const BITRATES = { auto: 0, saver: 2_000_000, hd: 20_000_000 }

/** With the rate in bits per second; 0 leaves it to the computer. */
export const remoteDesktopVideoSettingsWire = (settings: RemoteDesktopVideoSettings) => ({
  ...settings,
  bitrate: BITRATES[settings.quality] ?? 0,
})

export const isDesktopAttemptId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_-]{1,128}$/.test(value)
/**
 * Counts candidates rather than pointing at one, so the upper bound is included: after eight full
 * batches of 16 the cursor stands at 128.
 */
export const isDesktopIceCursor = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) >= 0 && (value as number) <= MAX_ICE_CANDIDATES

const invalid = () => new Error('INVALID_DESKTOP_ICE')
const isText = (value: unknown, max: number): value is string => typeof value === 'string' && value.length <= max

function readCandidate(value: unknown): DesktopIceCandidate {
  if (!isRecord(value)) throw invalid()
  const { candidate, sdpMid, sdpMLineIndex, usernameFragment } = value
  if (!isText(candidate, 2048) || !candidate.startsWith('candidate:')) throw invalid()
  if (sdpMid !== null && !isText(sdpMid, 128)) throw invalid()
  // Number.isInteger does not narrow the type for the compiler, hence the Number() calls here and
  // the cast in the result.
  const isLine = Number.isInteger(sdpMLineIndex) && Number(sdpMLineIndex) >= 0 && Number(sdpMLineIndex) <= 31
  if (sdpMLineIndex !== null && !isLine) throw invalid()
  // One of the two may be null, but not both: a candidate has to name its media section, and
  // RTCIceCandidate refuses one without either.
  if (sdpMid === null && sdpMLineIndex === null) throw invalid()
  if (usernameFragment !== undefined && !isText(usernameFragment, 256)) throw invalid()
  return {
    candidate,
    sdpMid,
    sdpMLineIndex: sdpMLineIndex as number | null,
    ...(usernameFragment !== undefined && { usernameFragment }),
  }
}

export function parseDesktopIceCandidates(list: unknown): DesktopIceCandidate[] {
  // An empty list passes; 17 entries throw before the first is read.
  if (!Array.isArray(list) || list.length > ICE_BATCH_SIZE) throw invalid()
  return list.map(readCandidate)
}

export function parseDesktopIceReply(value: unknown): DesktopIceReply {
  if (!isRecord(value)) throw invalid()
  const { attemptId, next, complete, candidates } = value
  if (!isDesktopAttemptId(attemptId) || !isDesktopIceCursor(next) || typeof complete !== 'boolean') throw invalid()
  return { attemptId, next, complete, candidates: parseDesktopIceCandidates(candidates) }
}
