import { asRecord } from '@/lib/read-record'

/** The longest that metadata about providers and devices may be shown without asking again. */
export const PROVIDER_METADATA_TRUST_MS = 1_800_000

/** How long a host vouches for what it sent, counted from the request. */
export interface ProviderContinuity {
  stale: boolean
  remainingMs: number
}

/** Undefined when the host sets no limit; a limit that makes no sense counts as passed. */
export function readProviderMetadataContinuity(reply: unknown): ProviderContinuity | undefined {
  const record = asRecord(reply)
  if (!record || !Object.hasOwn(record, 'providerContinuity')) return undefined
  const { stale, remainingMs } = asRecord(record.providerContinuity) ?? {}
  const isSound =
    typeof stale === 'boolean' &&
    typeof remainingMs === 'number' &&
    remainingMs > 0 &&
    remainingMs <= PROVIDER_METADATA_TRUST_MS
  return isSound ? { stale, remainingMs } : { stale: true, remainingMs: 0 }
}

const DENIAL_CODES = ['REMOTE_AGENT_SHARE_UNAVAILABLE', 'REMOTE_AGENT_PROVIDER_NOT_ALLOWED']
const DENIAL_WORD = /REVOKED|DENIED|REMOVED|PAUSED|DISABLED|SUSPENDED|UNAUTHORIZED|FORBIDDEN|SCOPE_CHANGED/

/** Access was taken away: what was kept must go, as no passing fault would ask. */
export function isProviderAccessDeniedError(error: unknown): boolean {
  const { code: given, message } = Object(error) as { code?: unknown; message?: unknown }
  const text = typeof error === 'string' ? error : typeof message === 'string' ? message : ''
  const code = typeof given === 'string' && given !== 'IPC_ERROR' ? given : (/\[([A-Z0-9_]+)\]/.exec(text)?.[1] ?? '')
  return DENIAL_CODES.includes(code) || DENIAL_WORD.test(code)
}
