import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { DeviceImage } from '@/ui/pictures/device-image'
import { useOpenedFile } from '../use-opened-file'
import type { ViewerProps } from '../viewer-props'
import { ViewerLoading, ViewerUnavailable } from '../viewer-state'

/** A picture, as large as it fits. */
export function PictureViewer({ file, isActive }: ViewerProps) {
  const { t } = useTranslation()
  const { value, error, retry, progress } = useOpenedFile(file, isActive)
  if (value) {
    return (
      <View accessibilityLabel={file.name} accessibilityRole="image" style={{ flex: 1 }} testID="filePreview.image">
        <DeviceImage uri={value.url} contentFit="contain" style={{ flex: 1 }} />
      </View>
    )
  }
  if (error) return <ViewerUnavailable name={file.name} reason={humanizeRemoteError(error)} onRetry={retry} />
  return <ViewerLoading label={t('files.preview.fetching')} progress={progress} />
}
