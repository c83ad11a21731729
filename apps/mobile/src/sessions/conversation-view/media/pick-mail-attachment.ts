/*
 * Takes one picked file through size check, upload and delivery to a card. The card may go away
 * during any of the waits, so isActive is asked again between the steps. An upload the card did
 * not take is discarded, and the picked file is removed at the end in each case.
 */
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { files } from '@/platform/files/files'
import { pickDocuments } from '@/platform/files/pickers'
import type { AttachedFile } from '@/plugins/cards/use-card-controls'
import { discardMobileUploadedAttachment } from '../../outbox/attachments/attachment-objects'
import { uploadMobileAttachmentFromFile } from '../../outbox/attachments/attachment-upload'

/**
 * 16 × 1024 × 1024. A file of exactly this size still passes.
 */
const MAX_BYTES = 16_777_216

interface PickOptions {
  deviceId: string
  getAccessToken: () => Promise<string | null>
  signal: AbortSignal
  /** False once the card can't take it any more. */
  isActive: () => boolean
  /**
   * Resolves to whether the card took the file; false leads to the upload being discarded.
   */
  deliver: (file: AttachedFile) => Promise<boolean>
}

/** Lets the user choose a file and gives it to a mail on the computer; null when nothing came of it. */
export async function pickMobileMailAttachment(options: PickOptions): Promise<AttachedFile | null> {
  const { deviceId, getAccessToken, signal, isActive, deliver } = options
  const picked = await pickDocuments()
  // Only the first file counts. Any outcome but 'picked' leaves none, and the result is null.
  const [file] = picked.outcome === 'picked' ? picked.files : []
  if (!file) return null
  try {
    // The picker may not tell the size; then the file itself is asked. Without a size the limit
    // can't be checked, so that is an error.
    const size = file.size ?? (await files.info(file.uri))?.size
    const name = file.name ?? file.uri.split('/').at(-1) ?? ''
    if (size === undefined) throw new WordedError(i18n.t('plugins.mailAttachFailed'))
    if (size > MAX_BYTES) throw new WordedError(i18n.t('plugins.mailAttachTooLarge'))
    const token = isActive() ? await getAccessToken() : null
    // Asked again because the card may have gone while the token was fetched.
    if (!token || !isActive()) return null
    const description = { name, size, mimeType: file.mimeType ?? 'application/octet-stream' }
    const upload = await uploadMobileAttachmentFromFile(description, file.uri, { token, deviceId, signal, isActive })
    // Reuses the token at hand, and is not waited for.
    const discard = () => discardMobileUploadedAttachment(upload, { getToken: async () => token })
    const attached = { url: upload.url ?? upload.path, name }
    // A failed delivery discards the upload and still reaches the caller as an error, whereas a
    // refusal or an inactive card ends in null.
    const isTaken =
      isActive() &&
      (await deliver(attached).catch((error) => {
        discard()
        throw error
      }))
    if (isTaken) return attached
    discard()
    return null
  } finally {
    // Runs after success, null and error alike. A failure here is swallowed, as it would otherwise
    // replace the result or the first error.
    await files.remove(file.uri).catch(() => undefined)
  }
}
