/*
 * Turns the error of a group action into a sentence for the user by searching its formatted text
 * for known codes. Codes with a text of their own are tried first, then the ordered code list.
 * What neither covers is shown under the key that the caller passes.
 */
import type { Translate } from '@/i18n/translator'
import { formatRemoteError } from '@/lib/remote-error'

/** What a group's computer or the chat service refuses with, the one that counts most first. */
export const BOT_GROUP_ERROR_CODES = [
  'INVALID_ATTACHMENT',
  'ATTACHMENT_UNAVAILABLE',
  'ATTACHMENT_TOO_LARGE',
  'MEDIA_UPLOAD_FAILED',
  'AUTH_REQUIRED',
  'CHAT_UNAVAILABLE',
  'IMPORT_PENDING',
  'REQUEST_TIMEOUT',
  'PERMISSION_DENIED',
  'SERVICE_ERROR',
  'GROUP_ARCHIVED',
  'GROUP_DISSOLVED',
  'LIFECYCLE_UNAVAILABLE',
  'LAST_OWNER',
  'MEMBER_LIMIT',
  'MEMBER_UNAVAILABLE',
  'MENTION_UNAVAILABLE',
  'ALL_BOTS_MENTION_DISABLED',
  'PLAN_OPEN',
  'PLAN_CLOSED',
  'TURN_ALREADY_STARTED',
  'HOST_NOT_READY',
  'NOT_FOUND',
  'INVALID_PARAMS',
] as const
export type BotGroupErrorCode = (typeof BOT_GROUP_ERROR_CODES)[number]

/**
 * The order of the list decides, not the place in the text: one that holds both NOT_FOUND and
 * AUTH_REQUIRED gives AUTH_REQUIRED. The lookarounds refuse a code that touches another capital or
 * underscore, so PLAN_OPEN is not found inside PLAN_OPENED.
 */
export function botGroupErrorCode(error: unknown): BotGroupErrorCode | null {
  const text = formatRemoteError(error)
  return BOT_GROUP_ERROR_CODES.find((code) => new RegExp(`(?<![A-Z_])${code}(?![A-Z_])`).test(text)) ?? null
}

/**
 * IMPORT_PENDING, LIFECYCLE_UNAVAILABLE and INVALID_PARAMS have no entry: they are recognised, yet
 * end in the caller's fallback.
 */
const VARIANTS: Readonly<Partial<Record<BotGroupErrorCode, string>>> = {
  INVALID_ATTACHMENT: 'attachmentUnavailable',
  ATTACHMENT_UNAVAILABLE: 'attachmentUnavailable',
  ATTACHMENT_TOO_LARGE: 'attachmentTooLarge',
  MEDIA_UPLOAD_FAILED: 'uploadFailed',
  AUTH_REQUIRED: 'signInRequired',
  CHAT_UNAVAILABLE: 'serviceUnavailable',
  REQUEST_TIMEOUT: 'timeout',
  PERMISSION_DENIED: 'permissionDenied',
  SERVICE_ERROR: 'serviceUnavailable',
  GROUP_ARCHIVED: 'archived',
  GROUP_DISSOLVED: 'dissolved',
  LAST_OWNER: 'lastOwner',
  MEMBER_LIMIT: 'memberLimit',
  MEMBER_UNAVAILABLE: 'memberUnavailable',
  MENTION_UNAVAILABLE: 'mentionUnavailable',
  ALL_BOTS_MENTION_DISABLED: 'allBotsMentionDisabled',
  PLAN_OPEN: 'planOpen',
  PLAN_CLOSED: 'planClosed',
  TURN_ALREADY_STARTED: 'turnAlreadyStarted',
  HOST_NOT_READY: 'hostNotReady',
  NOT_FOUND: 'notFound',
}
/** The last part of the code's own text; without one the caller says what failed. */
export const botGroupErrorVariant = (code: BotGroupErrorCode | null): string | undefined =>
  code === null ? undefined : VARIANTS[code]

/**
 * These rows hold whole translation keys, not variants, and the first pattern that matches wins,
 * even if the text also holds a listed code.
 */
const OWN_TEXTS: readonly (readonly [RegExp, string])[] = [
  [/\bCONVERSATION_DISSOLVED\b/, 'groupChat.lifecycle.dissolved'],
  [/\b(?:PRECONDITION_FAILED|REVISION_CONFLICT)\b/, 'groupChat.settings.conflict'],
  [/\bSTOP_OWNERSHIP_UNKNOWN\b/, 'groupChat.errors.stopOwnershipUnknown'],
  [/\b(?:THREAD_SHARE_FAILED|SHARE_UNAVAILABLE)\b/, 'groupChat.thread.shareFailed'],
  [/\bNOTHING_TO_STOP\b/, 'groupChat.errors.nothingToStop'],
  [/\b(?:ROLE_REQUIRED|FORBIDDEN)\b/, 'groupChat.errors.permissionDenied'],
]

/** What went wrong with something that somebody did in a group, in a sentence. */
export function botGroupActionErrorText(t: Translate, error: unknown, fallbackKey: string): string {
  const text = formatRemoteError(error)
  const own = OWN_TEXTS.find(([pattern]) => pattern.test(text))
  if (own) return t(own[1])
  // INVOKE_TIMEOUT is not in the code list, so it is mapped here to the code for timeouts, ahead
  // of the search.
  const variant = botGroupErrorVariant(/\bINVOKE_TIMEOUT\b/.test(text) ? 'REQUEST_TIMEOUT' : botGroupErrorCode(error))
  return t(variant ? `groupChat.errors.${variant}` : fallbackKey)
}
