import { decodeBase64 } from 'tamber-shared/base64'
import { i18n } from '@/i18n/i18n'
import { CodedError, WordedError } from '@/lib/coded-error'
import { downloadToFile } from '@/platform/files/download'
import type { DownloadOptions } from '@/platform/files/download-types'
import { files } from '@/platform/files/files'

/** The system and other apps need some room too. */
const RESERVE_BYTES = 67_108_864

/** Fails with a sentence for the user when the phone could not hold the file. */
export async function assertRoomFor(bytes: number): Promise<void> {
  if (bytes + RESERVE_BYTES > (await files.freeBytes())) throw new WordedError(i18n.t('files.export.noSpace'))
}

/** Brings a medium from any address that a viewer can load into a file, which is whole or not there. */
export async function copyRemoteFile(source: string, target: string, options: DownloadOptions = {}): Promise<void> {
  const { signal, maxBytes = Number.POSITIVE_INFINITY } = options
  signal?.throwIfAborted()
  if (/^(file|blob):/.test(source)) {
    const size = (await files.info(source))?.size ?? 0
    if (size > maxBytes) throw new CodedError('PREVIEW_TOO_LARGE')
    await assertRoomFor(size)
    return files.copy(source, target)
  }
  if (!source.startsWith('data:')) return downloadToFile(source, target, options)
  const [, inline] = /^data:[^,]*;base64,(.*)$/s.exec(source) ?? []
  const bytes = inline === undefined ? null : decodeBase64(inline)
  if (!bytes || bytes.length > maxBytes) throw new CodedError('INVALID_INLINE_FILE')
  await files.writeBytes(target, bytes)
}
