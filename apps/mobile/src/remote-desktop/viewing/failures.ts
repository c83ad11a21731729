import { errorCode, errorMessage } from '@/lib/coded-error'

const FAILURES: readonly [pattern: RegExp, key: string][] = [
  [/DESKTOP_INPUT_UNSUPPORTED/, 'inputUnsupported'],
  [/DESKTOP_IDLE_TIMEOUT/, 'idleDisconnected'],
  [/DESKTOP_CONNECTION_TIMEOUT/, 'connectionTimeout'],
  [/ACCESS_REVOKED/, 'accessRevoked'],
  [/REMOTE_DISABLED/, 'remoteDisabled'],
  [/DESKTOP_BUSY/, 'connectionBusy'],
  [/DESKTOP_SCREEN_NOT_RUNNING|DESKTOP_SCREEN_NOT_FOUND/, 'screenNotRunning'],
  [/DESKTOP_HANDOFF_ENDED/, 'handoffEnded'],
  [/DESKTOP_HANDOFF_UNAVAILABLE|DESKTOP_HANDOFF_WINDOW_ONLY/, 'handoffUnavailable'],
  [/CHANNEL_NOT_ALLOWED/, 'upgrade'],
  [/DESKTOP_DISABLED/, 'disabled'],
  [/PERMISSION|ACCESSIBILITY/, 'permissionHint'],
  [/DESKTOP_STOPPED|DESKTOP_AUTHENTICATION_REQUIRED/, 'disconnected'],
]

/** Names the sentence for a failure that waits for the user; null for one that passes by itself. */
export const remoteDesktopFailureKey = (text: string): string | null =>
  FAILURES.find(([pattern]) => pattern.test(text))?.[1] ?? null

/** What the screen knows better than the table: who ended it, who is not let in, and computers without the channel. */
const FIRST: readonly [pattern: RegExp, key: string][] = [
  [/DESKTOP_STOPPED/, 'hostDisconnected'],
  [/PERMISSION_DENIED/, 'accessRevoked'],
  [/UNKNOWN_CHANNEL|CHANNEL_NOT_FOUND/, 'upgrade'],
]
export function screenFailureKey(error: unknown): string | null {
  const text = remoteDesktopErrorCode(error) ?? errorMessage(error)
  return FIRST.find(([pattern]) => pattern.test(text))?.[1] ?? remoteDesktopFailureKey(text)
}

export function remoteDesktopErrorCode(error: unknown): string | null {
  const word = /\b(?:DESKTOP|CHANNEL|DEVICE|INVOKE|REMOTE|ACCESS)_[A-Z_]+\b/.exec(errorMessage(error))?.[0]
  const code = errorCode(error) ?? word ?? ''
  return /^[A-Z_]+$/.test(code) ? code : null
}

/** What a refused change of control means for the viewing. */
export function controlFailureAction(error: unknown): 'rebuild' | 'release' | 'ignore' {
  const code = remoteDesktopErrorCode(error)
  if (code === 'DESKTOP_VIEW_ONLY' || code === 'DESKTOP_INPUT_UNAVAILABLE') return 'release'
  return code === 'INVOKE_TIMEOUT' || code === 'DESKTOP_INPUT_BUSY' ? 'ignore' : 'rebuild'
}

/** Two kinds of failure are told everywhere with the same words. */
export const failureTextKey = (key: string): string =>
  key === 'accessRevoked' || key === 'remoteDisabled' ? `deviceLink.remoteError.${key}` : `remoteDesktop.${key}`
