import { Search, X } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { type CompanionMemoryEntry, companionMemoryDate } from './memory-entries'

interface SearchProps {
  /** The computer's own words for what can be found. */
  placeholder: string
  value: string
  onChange(value: string): void
}

export function SearchField({ placeholder, value, onChange }: SearchProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const icon = { size: iconSize.md, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  const label = t('devices.companionProfile.memorySearch')
  return (
    <View style={styles.search}>
      <Search {...icon} />
      <TextInput
        accessibilityLabel={label}
        placeholder={placeholder || label}
        placeholderTextColor={colors.textPlaceholder}
        value={value}
        onChangeText={onChange}
        style={styles.searchInput}
        testID="companionMemory.search"
      />
      {value ? (
        <Touchable
          accessibilityLabel={t('devices.companionProfile.memorySearchClear')}
          hitSlop={8}
          onPress={() => onChange('')}
          testID="companionMemory.search.clear"
        >
          <X {...icon} />
        </Touchable>
      ) : null}
    </View>
  )
}

export function GroupHeading({ title, count }: { title: string; count: number }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="header" style={styles.group}>
      <Text style={styles.groupTitle}>{title}</Text>
      <Text style={styles.groupTitle}>{count}</Text>
    </View>
  )
}

interface EntryProps {
  entry: CompanionMemoryEntry
  isFirst: boolean
  isDimmed: boolean
  onPress(): void
}

/** What is remembered, with its first words and its day. */
export function EntryRow({ entry, isFirst, isDimmed, onPress }: EntryProps) {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const testID = `companionMemory.${entry.id}`
  return (
    <Touchable
      accessibilityLabel={entry.title}
      onPress={onPress}
      testID={testID}
      style={[styles.entry, isFirst ? null : styles.divided]}
    >
      <View style={styles.texts}>
        <Text numberOfLines={2} style={[styles.title, isDimmed && styles.dimmed]} testID={`${testID}.title`}>
          {entry.title}
        </Text>
        {entry.preview ? (
          <Text numberOfLines={2} style={styles.preview}>
            {entry.preview}
          </Text>
        ) : null}
      </View>
      <Text style={styles.date}>
        {companionMemoryDate(entry.timestamp, language, t('devices.companionProfile.memoryToday'))}
      </Text>
    </Touchable>
  )
}

const createStyles = (colors: Palette) =>
  ({
    search: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 44,
      marginHorizontal: 20,
      marginBottom: spacing.lg,
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    searchInput: { flex: 1, minWidth: 0, paddingVertical: spacing.sm, ...textStyles.body, color: colors.textPrimary },
    group: { flexDirection: 'row', justifyContent: 'space-between', paddingTop: spacing.lg, paddingBottom: spacing.xs },
    groupTitle: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    entry: { minHeight: 48, flexDirection: 'row', gap: spacing.md, paddingVertical: 10 },
    divided: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    title: { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary },
    dimmed: { opacity: 0.5 },
    preview: { ...textStyles.footnote, color: colors.textTertiary },
    date: { ...textStyles.footnote, lineHeight: textStyles.body.lineHeight, color: colors.textTertiary },
  }) as const
