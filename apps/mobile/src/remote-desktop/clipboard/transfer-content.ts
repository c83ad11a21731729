/*
 * Moves one clipboard content between phone and computer in pieces, once and on demand. A request
 * opens a transfer and gives its id; the pieces are then written and committed, or read until the
 * announced length is reached and put on the phone. Once there is an id, the transfer is cancelled
 * at the end whatever happened.
 */
import { CLIPBOARD_CHUNK_CHARS, parseClipboardContent } from 'tamber-shared/remote-desktop/clipboard-content'
import { asRecord } from '@/lib/read-record'
import type { RemotePresentation } from '@/platform/device/remote-presentation-types'
import type { DesktopRequester } from '../viewing/viewer-session'
import { requireId, requireLength, requirePiece } from './clipboard-sync'

/** As `transferText`, with pictures and formatted text, whatever their length. */
export async function transferClipboardContent(
  action: 'copy' | 'paste',
  lease: string,
  request: DesktopRequester,
  phone: RemotePresentation,
): Promise<void> {
  const ask = async (wish: object) => asRecord(await request({ op: 'clipboardContent', lease, ...wish } as never)) ?? {}
  const outgoing = action === 'paste' ? await phone.readClipboard() : ''
  if (outgoing) parseClipboardContent(outgoing)
  const begun = await ask(outgoing ? { action: 'begin', length: outgoing.length } : { action: 'copy' })
  const id = requireId(begun.id)
  try {
    if (outgoing) {
      for (let offset = 0; offset < outgoing.length; offset += CLIPBOARD_CHUNK_CHARS)
        await ask({ action: 'write', id, offset, data: outgoing.slice(offset, offset + CLIPBOARD_CHUNK_CHARS) })
      await ask({ action: 'commit', id })
      return
    }
    const length = requireLength(begun.length)
    let content = ''
    while (content.length < length)
      content += requirePiece((await ask({ action: 'read', id, offset: content.length })).data, length - content.length)
    // Called for its refusal alone, before the phone's clipboard is touched.
    parseClipboardContent(content)
    await phone.writeClipboard(content)
  } finally {
    // Not awaited, and its failure dropped, so it never hides how the transfer itself ended.
    void ask({ action: 'cancel', id }).catch(() => undefined)
  }
}
