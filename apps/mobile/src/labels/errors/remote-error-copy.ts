import { i18n } from '@/i18n/i18n'
import { parseAgentErrorCode } from '@/labels/errors/agent-error-codes'
import { WordedError } from '@/lib/coded-error'
import { redactSensitiveText } from '@/lib/redaction'
import {
  formatRemoteError,
  isAutoRecoveringRemoteError,
  isDeviceUnresponsiveRemoteError,
  isTransientRemoteError,
} from '@/lib/remote-error'

export const MEMBER_BUDGET_PAUSED_MARKER = '[REMOTE_AGENT_MEMBER_BUDGET_PAUSED]'

/** The key of the text for a code that an agent's computer reports, when there is one. */
export function remoteActionErrorI18nKey(text: string): string | null {
  if (text.includes(MEMBER_BUDGET_PAUSED_MARKER)) return 'session.remoteError.REMOTE_AGENT_MEMBER_BUDGET_PAUSED'
  const code = parseAgentErrorCode(text)?.code
  const key = `session.remoteError.${code}`
  return code && i18n.exists(key) ? key : null
}

const AGENT_AUTH = /^(?:\[[A-Z_]+\] )?(claude-code|codex|pi) not authenticated: ?(.*)$/
const AGENT_NAMES: Record<string, string> = { 'claude-code': 'Claude', codex: 'Codex', pi: 'Pi' }
const AUTH_KEYS = new Map([
  ['no_key', 'noKey'],
  ['no_oauth', 'noOauth'],
  ['no_credentials', 'noCredentials'],
  ['no_encryption', 'noEncryption'],
  ['proxy_not_ready', 'proxyNotReady'],
])

/** Why an agent cannot sign in on its computer; null when the text says something else. */
export function describeAgentAuthError(text: string): string | null {
  const [, agent, reason = ''] = AGENT_AUTH.exec(text.trim()) ?? []
  if (!agent) return null
  const values = { agent: AGENT_NAMES[agent], reason: redactSensitiveText(reason) || 'unknown' }
  return i18n.t(`deviceLink.agentAuth.${AUTH_KEYS.get(reason) ?? 'default'}`, values)
}

export function localizedRuntimeErrorCopy(error: unknown): string | null {
  const text = typeof error === 'string' ? error : formatRemoteError(error)
  const key = remoteActionErrorI18nKey(text)
  if (key) return i18n.t(key)
  if (text.includes('DEVICE_OFFLINE')) return i18n.t('session.menu.aiRenameOffline')
  return text.includes('NOT_CONNECTED') ? i18n.t('session.screen.networkReconnecting') : null
}

/** The first code found decides. */
const STABLE_CODES: readonly (readonly [code: string, key: string])[] = [
  ['MODEL_VISIBILITY_NOT_READY', 'transient'],
  ['REMOTE_DISABLED', 'remoteDisabled'],
  ['CHANNEL_NOT_ALLOWED', 'channelNotAllowed'],
  ['ACCESS_REVOKED', 'accessRevoked'],
  ['DEVICE_UNRESPONSIVE', 'deviceUnresponsive'],
  ['VERSION_MISMATCH', 'versionMismatch'],
  ['PAYLOAD_TOO_LARGE', 'payloadTooLarge'],
  ['MEDIA_FETCH_FAILED', 'mediaFetchFailed'],
  ['VOICE_TRANSCRIBE_FAILED', 'voiceTranscribeFailed'],
  ['LINK_NOT_OPEN', 'linkNotOpen'],
]

function stableErrorKey(text: string): string | null {
  const known = STABLE_CODES.find(([code]) => text.includes(code))
  if (known) return known[1]
  if (text.includes('PRECONDITION_FAILED')) {
    if (text.includes('ACCOUNT_CHANGED')) return 'accountChanged'
    return text.includes('OFFER_EXPIRED') ? 'offerExpired' : 'preconditionFailed'
  }
  if (isTransientRemoteError(text)) return 'transient'
  if (/(?:^|[[\s])NOT_FOUND(?:[\]\s:]|$)/.test(text)) return 'notFound'
  return text.includes('BAD_REQUEST') || text.includes('INTERNAL') ? 'callFailed' : null
}

export function localizedStableRemoteError(text: string): string | null {
  const key = stableErrorKey(text)
  return key && i18n.t(`deviceLink.remoteError.${key}`)
}

/**
 * The one way from a failure, whatever it is, to the sentence that the user reads. What a computer or a service says
 * itself is never shown: it may be a code, a key or another language.
 */
export function humanizeRemoteError(error: unknown): string {
  return error instanceof WordedError ? error.message : describe(error, () => null)
}

/** The same for a text that is kept of a failure, which may also tell that an agent cannot sign in. */
export function describeRemoteError(text: string | null | undefined): string | null {
  return text ? describe(text, describeAgentAuthError) : null
}

function describe(error: unknown, special: (text: string) => string | null): string {
  if (isDeviceUnresponsiveRemoteError(error)) return i18n.t('deviceLink.deviceUnresponsiveHint')
  const text = typeof error === 'string' ? error : formatRemoteError(error)
  const found = localizedRuntimeErrorCopy(text) ?? special(text) ?? localizedStableRemoteError(text)
  return found ?? i18n.t('deviceLink.remoteError.unclassified')
}

const BLOCKING_CODES = ['ACCESS_REVOKED', 'REMOTE_DISABLED', 'CHANNEL_NOT_ALLOWED', 'VERSION_MISMATCH']

/** The text of a failure that keeps the user from writing; null for all others. */
export function describeRemoteComposerBlockingError(text: string | null | undefined): string | null {
  if (!text || isAutoRecoveringRemoteError(text)) return null
  const isBlocking = BLOCKING_CODES.some((code) => text.includes(code))
  return describeAgentAuthError(text) ?? (isBlocking ? localizedStableRemoteError(text) : null)
}
