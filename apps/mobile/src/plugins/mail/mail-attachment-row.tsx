/*
 * Draws one attachment of a mail as a row with an icon, the name, a line on type and size, and up
 * to two pills. The row keeps no state: a pill shows up when the caller passes its handler, so the
 * caller decides what may be done with the file.
 */
import { View } from 'react-native'
import type { MailAttachmentItem } from 'tamber-shared/mail/mail-attachments'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, spacing } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'

/** What an attachment is and how large, in a few letters. */
export function mailAttachmentDetails({ filename, mimeType, bytes }: MailAttachmentItem): string {
  // An empty type falls through to the file name as well. The last part after a dot is taken:
  // "bill.pdf" gives "PDF", and a name without a dot comes out whole, so "readme" gives "README".
  const kind = mimeType || (filename.split('.').at(-1) ?? filename).toUpperCase()
  // Rounded up, so that a small file does not read as 0 KB: 1 byte gives 1 KB and 1,025 bytes give
  // 2 KB. An unknown size leaves the kind alone.
  return bytes === undefined ? kind : `${kind} · ${Math.ceil(bytes / 1_024)} KB`
}

interface MailAttachmentRowProps {
  item: MailAttachmentItem
  onRemove?: () => void
  /** It is a picture that may stand in the text. */
  onInsert?: () => void
}

export function MailAttachmentRow({ item, onRemove, onInsert }: MailAttachmentRowProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = usePluginFormStyles()
  const { filename, mimeType } = item
  return (
    <View
      style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm, flexWrap: 'wrap' }}
      testID="plugins.mail.attachment"
    >
      <FileTypeIcon color={colors.textSecondary} mimeType={mimeType} name={filename} size={iconSize.lg} />
      <View style={{ flex: 1, minWidth: 120 }}>
        <Text selectable numberOfLines={2} style={styles.text}>
          {filename}
        </Text>
        <Text style={styles.hint}>{mailAttachmentDetails(item)}</Text>
      </View>
      {onInsert ? <ActionPill label={t('plugins.mailInsertImage')} onPress={onInsert} /> : null}
      {onRemove ? (
        <ActionPill
          accessibilityLabel={`${t('plugins.mailRemoveAttachment')}: ${filename}`}
          label={t('plugins.mailRemoveAttachment')}
          onPress={onRemove}
        />
      ) : null}
    </View>
  )
}
