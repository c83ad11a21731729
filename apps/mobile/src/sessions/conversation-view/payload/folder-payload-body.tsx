/*
 * Lists the entries of a folder in the order given, each with a folder icon or one chosen from the
 * file name, or a short text when there are none. Rows have a fixed height, so the list can work
 * out where a row lies without measuring it.
 */
import { Folder } from 'lucide-react-native'
import { FlatList, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import type { FolderEntry } from '../../presentation/messages/message-payload'

/**
 * Used both for the row style and for the offsets in `getItemLayout`. The two must agree, or the
 * list would place rows wrongly when scrolling.
 */
const ROW_HEIGHT = 44

/** What lies in a folder of the computer. */
export function FolderPayloadBody({ entries, padding }: { entries: readonly FolderEntry[]; padding: number }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Names serve as keys and so have to be unique within `entries`. Offsets start after the top
  // padding: with a padding of 16, row 3 begins at 8 + 3 * 44 = 140. A change to `paddingVertical`
  // needs the same change in the offset.
  return (
    <FlatList
      data={entries}
      keyExtractor={({ name }) => name}
      getItemLayout={(_, index) => ({ index, length: ROW_HEIGHT, offset: padding / 2 + index * ROW_HEIGHT })}
      contentContainerStyle={{ paddingHorizontal: padding, paddingVertical: padding / 2 }}
      ListEmptyComponent={<Text style={styles.empty}>{t('message.payloadPresentation.emptyFolder')}</Text>}
      renderItem={({ item: { name, isFolder } }) => (
        <View style={styles.row}>
          {isFolder ? (
            <Folder size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
          ) : (
            <FileTypeIcon name={name} size={iconSize.lg} />
          )}
          <Text numberOfLines={1} style={styles.name}>
            {name}
          </Text>
        </View>
      )}
      testID="message.folderPayloadBody"
    />
  )
}

const createStyles = (colors: Palette) =>
  ({
    row: { flexDirection: 'row', alignItems: 'center', gap: spacing.md, height: ROW_HEIGHT },
    name: { ...textStyles.body, flex: 1, color: colors.textPrimary },
    empty: { ...textStyles.bodySmall, color: colors.textSecondary },
  }) as const
