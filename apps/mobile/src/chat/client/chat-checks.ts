import { CHAT_ACCESS_LOST_CODES } from 'tamber-shared/chat'
import { isChatCursor, isChatId } from 'tamber-shared/chat-records'
import { isServiceUrl } from 'tamber-shared/secure-url'
import { EDITION_MANIFEST } from '@/auth/endpoints/builtin-manifests'
import { CodedError, errorCode, errorMessage } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'
import { asRecord, readNumber, type UnknownRecord } from '@/lib/read-record'

const MAX_URL = 2_048

/** Checked before an id goes into an address, and after it comes out of an answer. */
export function chatId(value: unknown): string {
  if (!isChatId(value)) throw new CodedError('INVALID_CHAT_ID')
  return value
}
export function chatCursor(value: unknown): string {
  if (!isChatCursor(value)) throw new CodedError('INVALID_CHAT_CURSOR')
  return value
}
export function chatHttpsUrl(value: unknown): string {
  const url = typeof value === 'string' && value.length <= MAX_URL ? parseUrl(value) : null
  const isPlain = url !== null && !url.username && !url.password
  if (!isPlain || !isServiceUrl(value as string, EDITION_MANIFEST.authApiBaseUrl))
    throw new CodedError('INVALID_CHAT_URL')
  return value as string
}
export const isChatHttpsUrl = (value: unknown): boolean => {
  try {
    return chatHttpsUrl(value) !== ''
  } catch {
    return false
  }
}

/** The HTTP status of a refusal; 0 when there was no answer. */
export const refusedStatus = (error: unknown): number => readNumber(asRecord(error)?.status) ?? 0

/** What the service says beside this refusal; null when it refused for another reason, or not at all. */
export function chatRejection(error: unknown, status: number, code: string): UnknownRecord | null {
  if (refusedStatus(error) !== status || errorCode(error) !== code) return null
  return asRecord(asRecord(error)?.details) ?? {}
}

/** The user can no longer read the conversation. */
export const chatAccessLost = (error: unknown): boolean =>
  CHAT_ACCESS_LOST_CODES.includes(errorCode(error) ?? errorMessage(error))
