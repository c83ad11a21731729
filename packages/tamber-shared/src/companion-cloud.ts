import { asRecord, matches, readFitting, readName, readNumber, readText } from './read-record.ts'

/** How phones and computers speak about companions that live in the cloud and work on one of the user's computers. */

export const COMPANION_CLOUD_CAPS_CHANNEL = 'tamber:companion-cloud:caps'
export const COMPANION_CLOUD_TARGETS_CHANNEL = 'tamber:companion-cloud:targets'
export const COMPANION_CLOUD_HAND_OVER_CHANNEL = 'tamber:companion-cloud:hand-over'

export const COMPANION_CLOUD_VERSION = 4
/** From this level on a computer takes companions in. */
export const COMPANION_CLOUD_RECEIVE_VERSION = 1
/** From this level on it hands them over when a phone asks. */
export const COMPANION_CLOUD_REMOTE_HAND_OVER_VERSION = 2

export interface CompanionCloudRemoteTarget {
  deviceId: string
  name: string
  online: boolean
  /** Its own level is lower than that of the computer that answers. */
  outdated?: true
}
export type CompanionCloudRemoteActionResult = { ok: true } | { ok: false; code: string; homeDeviceId?: string | null }

/** What becomes of the companion's work when it has to move. */
export type WhenBusy = 'stop' | 'wait'

const MAX_TEXT = 200
const CODE = /^[A-Z_]{1,40}$/

/** 0 for a computer that knows nothing of this. */
export const companionCloudCapsVersion = (reply: unknown): number => readNumber(asRecord(reply)?.companionCloud) ?? 0

export const isCompanionCloudCaps = (reply: unknown): boolean =>
  companionCloudCapsVersion(reply) >= COMPANION_CLOUD_RECEIVE_VERSION

export const parseCompanionCloudRemoteTargets = (reply: unknown): CompanionCloudRemoteTarget[] =>
  readFitting(reply, (entry) => {
    const record = asRecord(entry)
    const deviceId = readName(record?.deviceId, MAX_TEXT)
    if (!record || !deviceId) return null
    const name = (readText(record.name) ?? '').slice(0, MAX_TEXT)
    return { deviceId, name, online: record.online === true, ...(record.outdated === true && { outdated: true }) }
  })

export function parseCompanionCloudRemoteActionResult(reply: unknown): CompanionCloudRemoteActionResult {
  const record = asRecord(reply)
  if (record?.ok === true) return { ok: true }
  const code = matches(CODE, record?.code) ? record.code : 'FAILED'
  const home = record?.homeDeviceId
  return { ok: false, code, ...((home === null || typeof home === 'string') && { homeDeviceId: home }) }
}
