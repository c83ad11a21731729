/*
 * Turns failures of a dictation into three answers: a sentence for the user, whether another try
 * makes sense, and a short label for the log. VoiceError carries its translated sentence and its
 * finality from the moment it is made, so the functions below can pass both on. Errors of the API
 * are judged by their status instead, and anything else falls through to a general answer.
 */
import { ApiError } from '@/auth/api-fetch'
import { i18n } from '@/i18n/i18n'
import { errorCode, errorMessage, WordedError } from '@/lib/coded-error'

/** A failure of the dictation, in the user's words. `isFinal`: trying again would end the same way. */
export class VoiceError extends WordedError {
  readonly isFinal: boolean
  /**
   * `isFinal` is taken out here, so that only the remaining values reach the translation as
   * placeholders. Left out, it counts as true.
   */
  constructor(key: string, { isFinal = true, ...values }: { isFinal?: boolean } & Record<string, unknown> = {}) {
    super(i18n.t(`composer.voice.${key}`, values))
    this.isFinal = isFinal
  }
}

export const isMobileVoiceRateLimited = (error: unknown): boolean => error instanceof ApiError && error.status === 429
export const mobileVoiceRateLimitMessage = (error: unknown): string | null =>
  isMobileVoiceRateLimited(error) ? i18n.t('composer.voice.rateLimited') : null
export const mobileVoiceRealtimeAudioUnavailableError = (): string => i18n.t('composer.voice.captureUnavailable')
export const mobileVoiceMicPermissionError = (): string => i18n.t('composer.voice.microphoneRefused')

/** Refused, not merely out of reach. */
export function isFinalVoiceFailure(error: unknown): boolean {
  if (error instanceof VoiceError) return error.isFinal
  // A 408 is a timeout and worth another try, as are status 0 and the 5xx range. So 403 and 429
  // give true, 408 and 503 give false.
  return error instanceof ApiError && error.status >= 400 && error.status < 500 && error.status !== 408
}

/**
 * Codes that a caller passes beside the error, mapped to keys under composer.voice. A code that is
 * not listed falls through to the error itself.
 */
const CONTROLLER_CODES: Record<string, string> = {
  empty_transcript: 'noTranscript',
  connection_interrupted: 'connectionInterrupted',
  recognition_stalled: 'connectionInterrupted',
}

/** One sentence for the user, whatever went wrong. */
export function voiceErrorText(error: unknown, code?: string): string {
  // Worded errors come first, since their message is already meant for the user. The rate limit
  // must precede the general ApiError case, which would call a 429 'serviceUnavailable'.
  if (error instanceof WordedError) return error.message
  const limited = mobileVoiceRateLimitMessage(error)
  if (limited) return limited
  if (code && CONTROLLER_CODES[code]) return i18n.t(`composer.voice.${CONTROLLER_CODES[code]}`)
  if (error instanceof ApiError)
    return i18n.t(`composer.voice.${error.status === 0 ? 'connectionInterrupted' : 'serviceUnavailable'}`)
  return i18n.t('composer.voice.recognitionFailed')
}

/**
 * The first match wins, so the order counts: 'connection timed out' becomes 'timeout' and not
 * 'network'.
 */
const PATTERNS: readonly (readonly [RegExp, string])[] = [
  [/timed? ?out/i, 'timeout'],
  [/network|connection|socket/i, 'network'],
  [/permission|NotAllowed/i, 'permission'],
]

/** What a log may say of a failure: no text of a service, no key. */
export function classifyMobileVoiceFailure(error: unknown): string {
  const code = errorCode(error)
  const status = (error as { status?: unknown } | null)?.status
  // The strict pattern keeps free text out of the label. INVALID_PARAMS with status 400 becomes
  // 'api_invalid_params_400'.
  if (code && /^[A-Z][A-Z0-9_]{1,40}$/.test(code) && typeof status === 'number')
    return `api_${code.toLowerCase()}_${status}`
  const message = errorMessage(error)
  const http = /\bstatus (\d{3})\b/i.exec(message)
  if (http) return `http_${http[1]}`
  // The message is only searched; what leaves is one of the fixed labels.
  return PATTERNS.find(([pattern]) => pattern.test(message))?.[1] ?? 'other'
}
