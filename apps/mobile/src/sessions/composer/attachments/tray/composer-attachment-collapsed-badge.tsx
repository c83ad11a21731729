/*
 * Shrinks the tray to one small square button. It counts attachments, pending uploads and paste
 * placeholders together, then shows either one picture, with the number of the others laid over
 * it, or the plain count. With nothing to count it draws nothing.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { DeviceImage } from '@/ui/pictures/device-image'
import { Text } from '@/ui/text/text'
import type { ComposerAttachmentTrayProps } from './composer-attachment-tray'

type Shown = 'attachments' | 'previews' | 'pendingUploads' | 'pastePlaceholderCount'
interface CollapsedBadgeProps extends Pick<ComposerAttachmentTrayProps, Shown> {
  onPress: () => void
  testID: string
}

/** The whole tray while the composer is compact. */
export function ComposerAttachmentCollapsedBadge(props: CollapsedBadgeProps) {
  const { attachments, previews, pendingUploads = [], pastePlaceholderCount = 0, onPress, testID } = props
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const count = attachments.length + pendingUploads.length + pastePlaceholderCount
  if (count === 0) return null
  // The first image that has a preview on this phone is taken; an image without one is passed over
  // and the search goes on.
  const shown = attachments.find(({ id, category }) => category === 'image' && previews[id])
  // Pending uploads are asked for a picture only when no attachment has one to show.
  const picture = shown ? previews[shown.id] : pendingUploads.find(({ kind }) => kind === 'image')?.previewUri
  // The picture stands for one item itself: a file, an image and another file make a count of 3,
  // so the cover says +2. A picture alone leaves 0 and gets no cover.
  const more = count - 1
  return (
    <Touchable
      accessibilityLabel={t('composer.attachments.collapsedBadge', { count })}
      hitSlop={7}
      onPress={onPress}
      style={styles.badge}
      testID={testID}
    >
      {picture ? (
        <DeviceImage uri={picture} style={StyleSheet.absoluteFill} />
      ) : (
        <Text style={styles.count}>{count}</Text>
      )}
      {picture && more > 0 ? (
        <View style={styles.cover}>
          <Text style={styles.more}>{`+${more}`}</Text>
        </View>
      ) : null}
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    badge: {
      width: 30,
      height: 30,
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: 8,
      backgroundColor: colors.surfaceChip,
    },
    cover: {
      position: 'absolute',
      inset: 0,
      alignItems: 'center',
      justifyContent: 'center',
      backgroundColor: colors.overlay,
    },
    count: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    more: { ...textStyles.caption, fontWeight: fontWeight.semibold, color: '#FFFFFF' },
  }) as const
