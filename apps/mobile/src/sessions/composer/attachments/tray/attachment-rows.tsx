/*
 * Draws the tray's rows for attachments that are no longer pending: a square picture card, or a
 * chip with a file icon and a label. Both pass the tray's actions on to one shared remove button,
 * and a tap on the face reports the attachment's id to onPreview. Nothing is stored here; what a
 * tap leads to is up to the owner of the callbacks.
 */
import { PenLine } from 'lucide-react-native'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { DeviceImage } from '@/ui/pictures/device-image'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { attachmentDisplayLabel, type MobileAttachment } from '../../../outbox/attachments/attachment-record'
import type { TrayActions } from './composer-attachment-tray'
import { createTrayStyles, RemoveButton, TrayChip } from './tray-parts'

interface AttachmentProps extends TrayActions {
  attachment: MobileAttachment
}

/**
 * The preview is required because the tray picks this card only when it has a picture for the
 * attachment, and takes AttachmentChip otherwise. The badge on an annotated picture ignores
 * touches, so a tap on it still opens the picture beneath.
 */
export function AttachmentCard({ attachment, preview, ...actions }: AttachmentProps & { preview: string }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createTrayStyles)
  const { t } = useTranslation()
  const { id, name, annotated } = attachment
  const { testIDPrefix } = actions
  return (
    <View style={styles.card} testID={`${testIDPrefix}.attachmentThumb`}>
      <Touchable
        accessibilityLabel={t('composer.attachments.viewImage', { name })}
        onPress={() => actions.onPreview(id)}
        testID={`${testIDPrefix}.attachmentThumbPreview`}
      >
        <DeviceImage uri={preview} style={styles.image} />
      </Touchable>
      {annotated ? (
        <View pointerEvents="none" style={styles.annotated} testID={`${testIDPrefix}.attachmentAnnotatedBadge`}>
          <PenLine size={iconSize.xs} strokeWidth={iconStroke.medium} color={colors.surface} />
        </View>
      ) : null}
      <RemoveAttachment attachment={attachment} onImage {...actions} />
    </View>
  )
}

export function AttachmentChip({ attachment, ...actions }: AttachmentProps) {
  const styles = useThemedStyles(createTrayStyles)
  const label = attachmentDisplayLabel(attachment)
  return (
    <TrayChip testID={`${actions.testIDPrefix}.attachmentChip`}>
      <Touchable accessibilityLabel={label} onPress={() => actions.onPreview(attachment.id)} style={styles.chipFace}>
        <FileTypeIcon name={attachment.name} mimeType={attachment.mimeType} size={iconSize.md} />
        <Text numberOfLines={1} style={styles.chipLabel}>
          {label}
        </Text>
      </Touchable>
      <RemoveAttachment attachment={attachment} {...actions} />
    </TrayChip>
  )
}

/**
 * Reports only the attachment's id. With removeDisabled the button stays visible but cannot be
 * pressed, and the reason is handed on for its accessibility hint.
 */
function RemoveAttachment({ attachment, onImage, ...actions }: AttachmentProps & { onImage?: boolean }) {
  const { t } = useTranslation()
  return (
    <RemoveButton
      label={t('composer.attachments.removeAttachment', { name: attachment.name })}
      disabled={actions.removeDisabled}
      disabledReason={actions.removeDisabledReason}
      onImage={onImage}
      onPress={() => actions.onRemove(attachment.id)}
      testID={`${actions.testIDPrefix}.attachmentRemoveButton`}
    />
  )
}
