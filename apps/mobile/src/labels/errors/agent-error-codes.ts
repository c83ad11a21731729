/*
 * Turns the error text of an agent's computer into decisions and sentences for the app.
 * parseAgentErrorCode strips the wrappers and yields a code only when it recognises one; the
 * configuration check, the check for continuing a turn and the account sentence build on that
 * result. The Responses Lite and compaction checks match the raw text instead. No state is kept,
 * but the sentence for a limited account depends on the current time.
 */
import { CLASSICAL_LOCALE_BASE, isClassicalLocale } from '@/i18n/locales'
import type { Translate } from '@/i18n/translator'
import { readMoment } from '@/lib/read-record'

/** A failure that a computer reports as "[CODE] message". */
export interface AgentErrorCode {
  code: string
  /** The message, or the whole text when there is none. */
  fallback: string
}

const KNOWN_CODES = new Set([
  'SUBSCRIPTION_ACCOUNT_LIMITED',
  'SUBSCRIPTION_ACCOUNT_LOGIN_REQUIRED',
  'SUBSCRIPTION_ACCOUNT_SIGNING_IN',
  'SUBSCRIPTION_ACCOUNT_UNAVAILABLE',
  'SSH_HARNESS_SWITCH_UNSUPPORTED',
  'MODEL_SELECTION_UNAVAILABLE',
  'SUBSCRIPTION_ACCOUNTS_FULL',
  'HARNESS_SWITCH_NOT_READY',
  'DEVICE_LINK_BUSY',
  'DEVICE_LINK_CONTROL_DISABLED',
  'DEVICE_LINK_MEDIA_TRANSFER_FAILED',
  'DEVICE_LINK_MEDIA_ACCESS_DENIED',
  'AUTO_REVIEW_UNAVAILABLE',
  'AUTO_REVIEW_CONFIRM_UNDELIVERED',
  'MCP_APPROVAL_AUTO_BLOCKED',
  'MCP_APPROVAL_CONFIRMATION_TIMEOUT',
  'MCP_APPROVAL_CONFIRMATION_UNAVAILABLE',
])
/**
 * Looked up only after parsing, so a code without the REMOTE_ prefix must be in KNOWN_CODES as
 * well, as DEVICE_LINK_CONTROL_DISABLED is.
 */
const CONFIGURATION_CODES = new Set([
  'REMOTE_LOCAL_ATTACHMENT_UNSUPPORTED',
  'REMOTE_COMPAT_MODE_UNSUPPORTED',
  'REMOTE_LOCAL_ONLY_PROVIDER',
  'DEVICE_LINK_CONTROL_DISABLED',
])
/** What the layers of the computer put before a failure. */
const WRAPPERS = String.raw`(?:^|: Error: )(?:\[IPC_ERROR\]\s*)?(?:LAZY_CREATE_FAILED:\s*)?`
/**
 * "x: Error: [IPC_ERROR] LAZY_CREATE_FAILED: [DEVICE_LINK_BUSY] wait" gives DEVICE_LINK_BUSY and
 * "wait". The message runs across line breaks, so readResetTime can find a later line in it.
 */
const CODED_TEXT = new RegExp(String.raw`${WRAPPERS}\[([A-Z0-9_]+)\]\s*([\s\S]*)$`)
const LEGACY_ACCOUNT_TEXT = new RegExp(`${WRAPPERS}The task subscription account requires login or quota reset$`)

export function parseAgentErrorCode(text: string): AgentErrorCode | null {
  const [, code, message] = CODED_TEXT.exec(text) ?? []
  // Any REMOTE_ code of capital letters and underscores passes unlisted; one with a digit, such as
  // REMOTE_X2, would have to be listed.
  if (!code || !(/^REMOTE_[A-Z_]+$/.test(code) || KNOWN_CODES.has(code))) return null
  return { code, fallback: message || text }
}

/** The user has to change a setting before another attempt can succeed. */
export function requiresAgentErrorConfigurationChange(text: string): boolean {
  return CONFIGURATION_CODES.has(parseAgentErrorCode(text)?.code ?? '')
}

/** Whether the agent can be told to take up a turn that failed part way. */
export function canContinueFailedTurn(turn: {
  error: string | null | undefined
  retryText: string | null | undefined
  running: boolean
  hostCanContinue: boolean
}): boolean {
  const { error, retryText, running, hostCanContinue } = turn
  return !!error && !retryText && !running && hostCanContinue && !requiresAgentErrorConfigurationChange(error)
}

export function isResponsesLiteParallelToolCallsError(text: string): boolean {
  return /X-OpenAI-Internal-Codex-Responses-Lite requires `?parallel_tool_calls`? to be false\./i.test(text)
}

export const REMOTE_COMPACT_ENCRYPTED_CONTENT_REASON = 'remote-compact-encrypted-content'

export function isRemoteCompactEncryptedContentError(text: string, reason?: unknown): boolean {
  if (reason === REMOTE_COMPACT_ENCRYPTED_CONTENT_REASON) return true
  if (/\bZEPHYN_ENCRYPTED_COMPACTION_INCOMPATIBLE\b/.test(text)) return true
  if (/remote compact/i.test(text) && /invalid_encrypted_content/i.test(text)) return true
  // This sentence names no cause, so it counts only as the whole text and together with the
  // overflow reason.
  return reason === 'context-overflow' && /^error running remote compact task$/i.test(text.trim())
}

function readResetTime(fallback: string): number | null {
  // The time must fill a line of its own, as in "wait\nresetAtMs=1234"; trailing words on that
  // line prevent a match.
  const time = readMoment(Number(/(?:^|\n)resetAtMs=(\d{1,16})(?:\n|$)/.exec(fallback)?.[1]))
  // A reset that has already passed counts as unknown, so the user gets the sentence without a
  // time.
  return time !== null && time > Date.now() ? time : null
}

const ACCOUNT_KEYS = new Map([
  ['SUBSCRIPTION_ACCOUNT_LOGIN_REQUIRED', 'loginRequired'],
  ['SUBSCRIPTION_ACCOUNT_SIGNING_IN', 'signingIn'],
  ['SUBSCRIPTION_ACCOUNT_UNAVAILABLE', 'unavailable'],
])

/** What is wrong with the account that an agent works with; null when the failure is another. */
export function localizeSubscriptionAccountError(text: string, translate: Translate, locale: string): string | null {
  const say = (key: string, values?: Record<string, unknown>) =>
    translate(`chat.subscriptionAccountError.${key}`, values)
  const error = parseAgentErrorCode(text)
  const key = ACCOUNT_KEYS.get(error?.code ?? '')
  if (key) return say(key)
  // The legacy sentence carries no code, so it can only be recognised here, after the lookup by
  // code has failed.
  if (error?.code !== 'SUBSCRIPTION_ACCOUNT_LIMITED') return LEGACY_ACCOUNT_TEXT.test(text) ? say('legacy') : null
  const resetTime = readResetTime(error.fallback)
  if (resetTime === null) return say('limited')
  const language = isClassicalLocale(locale) ? CLASSICAL_LOCALE_BASE[locale] : locale
  const format = new Intl.DateTimeFormat(language, { dateStyle: 'medium', timeStyle: 'short' })
  return say('limitedUntil', { resetAt: format.format(resetTime) })
}
