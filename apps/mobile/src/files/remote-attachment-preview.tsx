/*
 * Shows one attachment in a sheet, with its address fetched by the `resolve` function of the
 * caller. The outcome lands in a single state that decides between a spinner, a picture and a
 * note.
 */
import { useEffect, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { errorCode } from '@/lib/coded-error'
import { iconSize, radius, spacing } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'

export interface ResolvedPreview {
  url: string
  /**
   * Without a type the file counts as no picture and gets the note.
   */
  mimeType?: string
}

interface RemoteAttachmentPreviewProps {
  title: string
  /** Where the bytes can be seen; fails with a code. */
  resolve(signal: AbortSignal): Promise<ResolvedPreview>
  onClose: () => void
}

/** A file by itself. Pictures are shown; other kinds say that they are not. */
export function RemoteAttachmentPreview({ title, resolve, onClose }: RemoteAttachmentPreviewProps) {
  const { t } = useTranslation()
  // Null while waiting, then either the answer or the failure, told apart by which property is
  // there.
  const [shown, setShown] = useState<ResolvedPreview | { error: unknown } | null>(null)
  useEffect(() => {
    const request = new AbortController()
    const show = (next: ResolvedPreview | { error: unknown }) => {
      // An answer that comes after closing or after a change of `resolve` is dropped, so it cannot
      // replace a newer one.
      if (!request.signal.aborted) setShown(next)
    }
    resolve(request.signal).then(show, (error) => show({ error }))
    // A new `resolve` function aborts the request and starts another, so callers should keep its
    // identity between renders.
    return () => request.abort()
  }, [resolve])
  // Only this code gets the load failure text; other errors share the note for kinds without a
  // preview.
  const isMissing = shown && 'error' in shown && errorCode(shown.error) === 'MEDIA_SOURCE_MISSING'
  return (
    <ContextSheet visible onClose={onClose} title={title} testID="files.attachmentPreview">
      {!shown ? (
        <Spinner size={iconSize.lg} style={{ alignSelf: 'center', marginVertical: spacing.xl }} />
      ) : 'url' in shown && shown.mimeType?.startsWith('image/') ? (
        <DeviceImage
          uri={shown.url}
          contentFit="contain"
          style={{ width: '100%', height: 320, marginTop: spacing.lg, borderRadius: radius.control }}
        />
      ) : (
        <ContextSheetNote text={t(isMissing ? 'message.lightbox.loadFailed' : 'composer.attachments.noPreview')} />
      )}
    </ContextSheet>
  )
}
