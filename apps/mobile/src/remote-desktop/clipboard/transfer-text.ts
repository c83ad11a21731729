/*
 * Carries plain text one way in a single request, and picks the message key for a failure. Text
 * passes the same check in both directions, before it is sent or before it is put on the phone.
 */
import { REMOTE_DESKTOP_MAX_CLIPBOARD_CHARS } from 'tamber-shared/remote-desktop/protocol'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { clipboard } from '@/platform/device/clipboard'
import type { DesktopRequester } from '../viewing/viewer-session'
import { clipboardSyncErrorCode } from './clipboard-failures'

/**
 * Empty counts as a failure, so an empty answer never wipes the phone's clipboard.
 */
function checked(text: unknown): string {
  if (typeof text !== 'string' || text === '') throw new CodedError('CLIPBOARD_EMPTY')
  if (text.length > REMOTE_DESKTOP_MAX_CLIPBOARD_CHARS) throw new CodedError('CLIPBOARD_TOO_LONG')
  return text
}

/** "copy" brings the computer's text to the phone, "paste" the phone's to the computer. */
export async function transferText(action: 'copy' | 'paste', lease: string, request: DesktopRequester): Promise<void> {
  if (action === 'paste') await request({ op: 'clipboard', lease, action, text: checked(await clipboard.getText()) })
  else {
    const text = checked(asRecord(await request({ op: 'clipboard', lease, action }))?.text)
    await clipboard.setText(text).catch(() => {
      throw new CodedError('CLIPBOARD_WRITE_FAILED')
    })
  }
}

/** Names the sentence for what went wrong. */
export function clipboardFailureKey(error: unknown): string {
  const code = clipboardSyncErrorCode(error)
  // Every other code, a failed write among them, falls back to the general sentence.
  const keys: Record<string, string> = { CLIPBOARD_EMPTY: 'clipboardEmpty', CLIPBOARD_TOO_LONG: 'clipboardTooLong' }
  return `remoteDesktop.${keys[code] ?? 'clipboardFailed'}`
}
