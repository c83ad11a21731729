/*
 * Opens a picture through the shared hook and shows it fitted to the space, with a loading or
 * failure notice until there is one. A touch lays the lightbox over it, fed with the same address,
 * so the picture isn't opened a second time here.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { Touchable } from '@/ui/buttons/touchable'
import { DeviceImage } from '@/ui/pictures/device-image'
import { ImageLightbox } from '../../lightbox/image-lightbox'
import { useOpenedFile } from '../use-opened-file'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'

/** A picture, as large as it fits; a touch opens it to be enlarged and drawn on. */
export function PictureViewer({ file, isActive, annotation }: ViewerProps) {
  const { t } = useTranslation()
  const { value, error, retry, progress } = useOpenedFile(file, isActive)
  const [isLarge, setLarge] = useState(false)
  // The value is tested before the error, so a picture that is at hand is shown even if an error
  // is set too.
  if (value) {
    const { url, mimeType } = value
    // The lightbox takes a list; this one has a single entry, with the address as its key.
    const image = { key: url, title: file.name, url, payload: { media: { mimeType } } }
    return (
      <>
        <Touchable
          accessibilityLabel={t('composer.attachments.viewImage', { name: file.name })}
          onPress={() => setLarge(true)}
          style={{ flex: 1 }}
          testID="filePreview.image"
        >
          <DeviceImage uri={url} contentFit="contain" style={{ flex: 1 }} />
        </Touchable>
        {isLarge ? <ImageLightbox images={[image]} annotation={annotation} onClose={() => setLarge(false)} /> : null}
      </>
    )
  }
  if (error) return <ViewerUnavailable name={file.name} reason={humanizeRemoteError(error)} onRetry={retry} />
  return <ViewerLoading label={t('files.preview.fetching')} progress={progress} />
}
