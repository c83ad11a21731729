/*
 * Draws the parts of the memory lists: a heading with a title and a count, and a pressable row for
 * one entry. Both take finished values through their props and keep no state, so what a press
 * opens and which rows are dimmed is up to the caller. They share one set of styles made from the
 * current palette.
 */
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import { type CompanionMemoryEntry, companionMemoryDate } from './memory-entries'

/**
 * The count comes from the caller and isn't derived from the rows, so it may be higher than the
 * number of rows below.
 */
export function GroupHeading({ title, count }: { title: string; count: number }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="header" style={styles.group}>
      <Text style={styles.groupTitle}>{title}</Text>
      <Text style={styles.groupTitle}>{count}</Text>
    </View>
  )
}

/**
 * The first row of a group goes without the line that divides rows. Dimming fades the title alone
 * and doesn't stop presses.
 */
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
  // The id must be unique among the rows on show, or tests can't tell them apart; the title inside
  // adds its own suffix to it.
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

/**
 * The texts take the free width, and minWidth 0 lets long ones shrink and wrap instead of pushing
 * the date out. The date has small type but the line height of body text, so that it lines up with
 * the first line of the title.
 */
const createStyles = (colors: Palette) =>
  ({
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
