import { errorCode, errorMessage } from '@/lib/coded-error'

const TICK_MS = 1_500
const MAX_DELAY_MS = 30_000

/** What the clipboard says goes before what the way to it says. */
export function clipboardSyncErrorCode(error: unknown): string {
  const message = errorMessage(error)
  const code = errorCode(error) ?? ''
  const own = /\b(?:CLIPBOARD|PASTE)_[A-Z_]+\b/.exec(`${message} ${code}`)
  return (own ?? /\b(?:CLIPBOARD|DESKTOP|INVOKE|PASTE|ERR|E)_[A-Z_]+\b/.exec(`${code} ${message}`))?.[0] ?? 'UNKNOWN'
}

export interface SyncFailure {
  code: string
  /** Names the sentence that the user reads. */
  notice: 'clipboardSyncPermission' | 'clipboardSyncConflict' | 'clipboardSyncFailed'
  /** Null: only the user can change it. */
  delay: number | null
}

export function clipboardSyncFailure(error: unknown, failuresBefore: number): SyncFailure {
  const code = clipboardSyncErrorCode(error)
  if (code !== 'CLIPBOARD_NOT_ALLOWED' && /PERMISSION|DENIED|NOT_ALLOWED/.test(code))
    return { code, notice: 'clipboardSyncPermission', delay: null }
  if (code === 'CLIPBOARD_CONFLICT' || code.endsWith('_CHANGED'))
    return { code, notice: 'clipboardSyncConflict', delay: TICK_MS }
  const delay = Math.min(MAX_DELAY_MS, TICK_MS * 2 ** Math.min(failuresBefore, 5))
  return { code, notice: 'clipboardSyncFailed', delay }
}
