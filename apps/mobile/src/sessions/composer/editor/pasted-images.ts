/*
 * Gathers the pictures of a paste from separate messages, writes them to cache files and reports
 * their addresses together. The start message sets how many results to wait for and must be taken
 * before the first of them settles. Writes may end in any order, so results are kept by request
 * and place.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { files } from '@/platform/files/files'
import { COMPOSER_PASTED_IMAGE_FILE_PREFIX } from '../attachments/image-attachments'
import type { ComposerWebMessage } from './editor-messages'

type ImageMessage = Extract<ComposerWebMessage, { type: 'paste-images-start' | 'paste-image' | 'paste-image-failed' }>

interface Paste {
  count: number
  /** By place; null for one that could not be read. */
  uris: Map<number, string | null>
}

interface PastedImagesOptions {
  onLoading(count: number): void
  onImages(uris: string[]): void
  onFailed(): void
}

const extensionOf = (mimeType: string) => mimeType.slice(mimeType.indexOf('/') + 1).replace('jpeg', 'jpg')

/** Writes pictures that come from the page to files, and hands each paste on once it is whole. */
export function createPastedImages({ onLoading, onImages, onFailed }: PastedImagesOptions) {
  const pastes = new Map<string, Paste>()
  let written = 0
  let isOpen = true

  function settle(requestId: string, index: number, uri: string | null): void {
    const paste = pastes.get(requestId)
    // Nobody would receive this file: the paste is unknown or finished, the receiver is closed, or
    // the place already has a result.
    if (!paste || !isOpen || paste.uris.has(index)) {
      if (uri) void files.remove(uri)
      return
    }
    paste.uris.set(index, uri)
    // A failed picture counts too. Of three, with place 0 failed and place 2 written before place
    // 1, `onImages` gets places 1 and 2 in that order; `onFailed` is for a paste with no picture
    // left.
    if (paste.uris.size < paste.count) return
    pastes.delete(requestId)
    const places = [...paste.uris].sort(([a], [b]) => a - b)
    const uris = places.flatMap(([, file]) => file ?? [])
    if (uris.length > 0) onImages(uris)
    else onFailed()
  }

  async function write({ base64, mimeType }: { base64: string; mimeType: string }): Promise<string | null> {
    const bytes = decodeBase64(base64)
    if (!bytes) return null
    // The counter keeps names apart when several writes begin in the same millisecond.
    const uri = `${files.cacheDirectory}${COMPOSER_PASTED_IMAGE_FILE_PREFIX}${Date.now()}-${++written}.${extensionOf(mimeType)}`
    try {
      await files.writeBytes(uri, bytes)
      return uri
    } catch {
      return null
    }
  }
  return {
    take(message: ImageMessage): void {
      const { requestId } = message
      if (message.type === 'paste-images-start') {
        pastes.set(requestId, { count: message.count, uris: new Map() })
        onLoading(message.count)
      } else if (message.type === 'paste-image-failed') settle(requestId, message.index, null)
      else void write(message).then((uri) => settle(requestId, message.index, uri))
    },
    /** Until the returned function is called; what arrives after that is deleted. */
    open(): () => void {
      isOpen = true
      return () => {
        isOpen = false
        pastes.clear()
      }
    },
  }
}
