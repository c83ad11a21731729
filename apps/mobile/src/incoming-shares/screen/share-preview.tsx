/*
 * Draws the card that shows a share before it is sent: a small square with an icon or picture, and
 * beside it up to three lines of text. Payloads are split into files and words; the first file
 * decides the icon, while the words and a count of the files make up the text. An image is laid
 * over its icon as soon as there is an address to show it from.
 */
import { File as FileIcon, Image as ImageIcon, Link, TextQuote } from 'lucide-react-native'
import { Image, StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { incomingShareText } from '@/incoming-shares/share-batches'
import { isSharedText, type SharedPayload } from '@/incoming-shares/shared-payloads'
import { useViewUri } from '@/platform/files/view-uri'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

/** What is about to be sent. */
export function SharePreview({ payloads }: { payloads: readonly SharedPayload[] }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const files = payloads.filter((payload) => !isSharedText(payload))
  // The default applies when there are no files. Words with a photo give the photo, words alone
  // give the first payload, and an empty list leaves first undefined, which the optional chaining
  // below allows for.
  const [first = payloads[0]] = files
  const Icon = ICONS[first?.shareType ?? ''] ?? FileIcon
  // Two images shared with the word 'Look' give 'Look' and, on the next line, the files text with
  // a count of 2. A part that is empty or false is filtered out before joining, so no blank line
  // is left.
  const lines = [
    incomingShareText(payloads),
    files.length > 0 && t('composer.incomingShare.files', { count: files.length }),
  ]
  return (
    <View style={styles.preview} testID="incomingShare.preview">
      <View style={styles.picture}>
        <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        {first?.shareType === 'image' ? <SharedPicture uri={first.value} /> : null}
      </View>
      <Text numberOfLines={3} style={styles.text}>
        {lines.filter(Boolean).join('\n')}
      </Text>
    </View>
  )
}

const ICONS: Record<string, typeof Link> = { text: TextQuote, url: Link, image: ImageIcon }

function SharedPicture({ uri }: { uri: string }) {
  const address = useViewUri(uri)
  // Until there is an address nothing is drawn and the icon beneath stays visible; afterwards the
  // picture covers it.
  return address ? <Image source={{ uri: address }} style={StyleSheet.absoluteFill} /> : null
}

const createStyles = (colors: Palette) =>
  ({
    preview: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      padding: spacing.md,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    picture: {
      width: 44,
      height: 44,
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.control,
      backgroundColor: colors.surfaceChip,
    },
    text: { ...textStyles.bodySmall, flex: 1, color: colors.textPrimary },
  }) as const
