/*
 * Reads the messages with which a device's peer network switch is queried, set and confirmed, and
 * picks an error code out of a text. The parsers take unknown values and return a new object of
 * known fields, or null where a required field is wrong. Optional fields fall back to a default
 * instead. Setting, accepting and confirming each carry a switchId, by which the messages of one
 * change can be matched.
 */
import { isRecord } from './is-record.ts'

/** Reads and changes whether a device uses the peer network. A change that is not confirmed in time is taken back. */
export const SKEIN_SWITCH_CHANNEL = 'device-link:skein-switch:v1'
/**
 * Also the version that versionOf assumes when a message names none.
 */
export const SKEIN_SWITCH_VERSION = 1
export const SKEIN_SWITCH_TIMEOUT_MS = 15_000
export const SKEIN_SWITCH_CONFIRM_MS = 60_000

export type SkeinSwitchRequest =
  { action: 'status' } | { action: 'set'; enabled: boolean; switchId: string } | { action: 'confirm'; switchId: string }

const BLOCKS = ['NOT_SIGNED_IN', 'SECURE_STORAGE_UNAVAILABLE', 'RELAY_IDENTITY_MISSING'] as const
const DISABLE_BLOCKS = ['V2_ONLY_RELAY', 'ENCRYPTION_REQUIRED'] as const
export interface SkeinSwitchStatus {
  version: number
  enabled: boolean
  onlyEncrypted: boolean
  disableBlocked?: (typeof DISABLE_BLOCKS)[number]
  blocked: (typeof BLOCKS)[number] | null
  pending: boolean
  encrypted?: boolean
}
export interface SkeinSwitchAccepted {
  version: number
  switchId: string
  enabled: boolean
  /** Null: the device did not say. */
  confirmWithinMs: number | null
}

export function parseSkeinSwitchRequest(value: unknown): SkeinSwitchRequest | null {
  if (!isRecord(value)) return null
  const { action, enabled, switchId } = value
  // Answered before the id is tested, because a status request carries none.
  if (action === 'status') return { action }
  if (typeof switchId !== 'string' || !/^[A-Za-z0-9_-]{8,64}$/.test(switchId)) return null
  if (action === 'set' && typeof enabled === 'boolean') return { action, enabled, switchId }
  // An unknown action ends as null even with a good id, and so does a 'set' whose enabled is not a
  // boolean.
  return action === 'confirm' ? { action, switchId } : null
}

export function parseSkeinSwitchStatus(value: unknown): SkeinSwitchStatus | null {
  // The one field that must be present and of the right type; the others have something to fall
  // back on.
  if (!isRecord(value) || typeof value.enabled !== 'boolean') return null
  const { enabled, encrypted } = value
  // Unlike blocked below, an unknown reason is dropped: find gives undefined, and spreading that
  // adds no key to the result.
  const disableBlocked = DISABLE_BLOCKS.find((reason) => reason === value.disableBlocked)
  return {
    version: versionOf(value.version),
    enabled,
    onlyEncrypted: value.onlyEncrypted === true,
    ...(disableBlocked && { disableBlocked }),
    // A reason that this version does not know still blocks.
    blocked:
      value.blocked == null
        ? null
        : (BLOCKS.find((reason) => reason === value.blocked) ?? 'SECURE_STORAGE_UNAVAILABLE'),
    pending: value.pending === true,
    ...(typeof encrypted === 'boolean' && { encrypted }),
  }
}

export function parseSkeinSwitchAccepted(value: unknown): SkeinSwitchAccepted | null {
  if (!isRecord(value)) return null
  const { switchId, enabled, confirmWithinMs } = value
  // Any string will do as the id here; the pattern for requests is not applied.
  if (typeof switchId !== 'string' || typeof enabled !== 'boolean') return null
  // Zero, negative, infinite and NaN periods count as not stated and become null, so a caller that
  // gets a number can use it as a duration.
  const isPeriod = typeof confirmWithinMs === 'number' && Number.isFinite(confirmWithinMs) && confirmWithinMs > 0
  return { version: versionOf(value.version), switchId, enabled, confirmWithinMs: isPeriod ? confirmWithinMs : null }
}

export function skeinSwitchErrorCode(text: unknown): string | null {
  // Takes the first bracketed code with this prefix, without its brackets: '[OTHER] x
  // [SKEIN_SWITCH_BUSY] y' gives 'SKEIN_SWITCH_BUSY'. Digits are not matched, so a code that
  // contains one is not found.
  return typeof text === 'string' ? (/\[(SKEIN_SWITCH_[A-Z_]+)\]/.exec(text)?.[1] ?? null) : null
}

/**
 * Any number passes unchanged, so a caller can see a version other than its own.
 */
function versionOf(value: unknown): number {
  return typeof value === 'number' ? value : SKEIN_SWITCH_VERSION
}
