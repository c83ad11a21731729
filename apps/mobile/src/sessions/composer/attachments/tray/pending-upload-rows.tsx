/*
 * Draws the tray's rows for uploads that are not finished, as a picture card or as a chip. Each
 * has two states, chosen by failed: a running upload shows a spinner, a failed one offers another
 * try. Both end in the same remove button, and the callbacks are addressed by the upload's
 * localId.
 */
import { RotateCcw } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'
import { DeviceImage } from '@/ui/pictures/device-image'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { pendingUploadDisplayLabel } from '../../../outbox/attachments/attachment-record'
import type { PendingAttachmentUpload } from '../uploads/upload-candidate'
import type { TrayActions } from './composer-attachment-tray'
import { createTrayStyles, RemoveButton, TrayChip } from './tray-parts'

interface PendingUploadProps extends TrayActions {
  upload: PendingAttachmentUpload
}

/**
 * The cover lies over the picture in both states and takes the tap: a failed upload is tried
 * again, a running one is opened in the preview. Without a previewUri an empty tile of the same
 * size holds the place, and the cover of a running upload is disabled because there is nothing to
 * open.
 */
export function PendingUploadCard({ upload, ...actions }: PendingUploadProps) {
  const styles = useThemedStyles(createTrayStyles)
  const { t } = useTranslation()
  const { localId, name, previewUri, failed } = upload
  const { testIDPrefix } = actions
  return (
    <View style={styles.card} testID={`${testIDPrefix}.attachmentPendingThumb`}>
      {previewUri ? <DeviceImage uri={previewUri} style={styles.image} /> : <View style={styles.image} />}
      {failed ? (
        <Touchable
          accessibilityLabel={t('composer.attachments.retryUpload', { name })}
          onPress={() => actions.onRetryPending?.(localId)}
          style={styles.cover}
          testID={`${testIDPrefix}.attachmentPendingRetryButton`}
        >
          <RotateCcw size={iconSize.md} strokeWidth={iconStroke.medium} color={styles.coverText.color} />
          <Text style={styles.coverText}>{t('composer.attachments.retry')}</Text>
        </Touchable>
      ) : (
        <Touchable
          accessibilityLabel={t('composer.attachments.viewImage', { name })}
          accessibilityState={{ busy: true }}
          disabled={!previewUri}
          disabledStyle={null}
          onPress={() => actions.onPreviewPending?.(localId)}
          style={styles.cover}
          testID={`${testIDPrefix}.attachmentPendingPreviewButton`}
        >
          <Spinner size={iconSize.lg} color={styles.coverText.color} />
        </Touchable>
      )}
      <RemovePending upload={upload} onImage {...actions} />
    </View>
  )
}

/**
 * Unlike the card, the chip cannot be opened during the upload; only its retry and remove buttons
 * react. A failure is written out in the label, in the error colour, as there is no picture to
 * cover. The retry icon has no padding of its own, so hitSlop widens its touch area by 12 on each
 * side.
 */
export function PendingUploadChip({ upload, ...actions }: PendingUploadProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createTrayStyles)
  const { t } = useTranslation()
  const { localId, name, failed } = upload
  const { testIDPrefix } = actions
  return (
    <TrayChip testID={`${testIDPrefix}.attachmentPendingChip`}>
      {failed ? (
        <Touchable
          accessibilityLabel={t('composer.attachments.retryUpload', { name })}
          hitSlop={12}
          onPress={() => actions.onRetryPending?.(localId)}
          testID={`${testIDPrefix}.attachmentPendingRetryButton`}
        >
          <RotateCcw size={iconSize.md} strokeWidth={iconStroke.medium} color={colors.errorText} />
        </Touchable>
      ) : (
        <Spinner size={iconSize.md} />
      )}
      <FileTypeIcon name={name} size={iconSize.md} />
      <Text numberOfLines={1} style={[styles.chipLabel, failed && styles.failed]}>
        {failed ? t('composer.attachments.uploadFailed', { name }) : pendingUploadDisplayLabel(upload)}
      </Text>
      <RemovePending upload={upload} {...actions} />
    </TrayChip>
  )
}

/**
 * One button with two labels: on a running upload it says that the upload is cancelled, on a
 * failed one that the remains are removed. Both call onRemovePending, and both obey
 * removeDisabled.
 */
function RemovePending({ upload, onImage, ...actions }: PendingUploadProps & { onImage?: boolean }) {
  const { t } = useTranslation()
  const { localId, name, failed } = upload
  return (
    <RemoveButton
      label={t(`composer.attachments.${failed ? 'removeFailed' : 'cancelUpload'}`, { name })}
      disabled={actions.removeDisabled}
      disabledReason={actions.removeDisabledReason}
      onImage={onImage}
      onPress={() => actions.onRemovePending?.(localId)}
      testID={`${actions.testIDPrefix}.attachmentPendingRemoveButton`}
    />
  )
}
