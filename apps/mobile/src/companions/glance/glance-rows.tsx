/*
 * Draws headed cards of rows and shortens long lists. Rows and fold rows take their measures from
 * one style sheet and one inset, so titles, dividers and the text of an inset fold row begin at
 * the same place. A section draws the lines between whatever children it gets, so rows draw none
 * themselves. The open flag of a fold lives in the hook, which hands back both the items to show
 * and the row that switches them; the caller places the two.
 */
import { Children, Fragment, isValidElement, type ReactNode, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

export const GLANCE_ICON_SIZE = 22
/**
 * Wider than the icon: a centred icon of 22 leaves 2 on either side, and titles still line up
 * beside a slightly larger one.
 */
const ICON_COLUMN = 26
/**
 * Adds up the left padding, icon column and gap of a row. It must follow when one of them changes
 * in the styles, or dividers and inset fold rows no longer meet the titles.
 */
const TEXT_INSET = spacing.lg + ICON_COLUMN + spacing.md

interface SectionProps {
  label: string
  /** Rows; a line stands between each two that are shown. */
  children?: ReactNode
  action?: ReactNode
}

/** A heading above a card of rows. */
export function Section({ label, children, action }: SectionProps) {
  const styles = useThemedStyles(createStyles)
  // Children.toArray drops null, undefined and booleans, so a row left out by a condition leaves
  // no stray divider. A fragment counts as one child, so rows inside it get no line between them.
  return (
    <View style={styles.section}>
      <View style={styles.heading}>
        <Text accessibilityRole="header" style={styles.label}>
          {label}
        </Text>
        {action}
      </View>
      <View style={styles.card}>
        {Children.toArray(children).map((row, at) => (
          <Fragment key={(isValidElement(row) && row.key) || at}>
            {at > 0 ? <View style={styles.divider} /> : null}
            {row}
          </Fragment>
        ))}
      </View>
    </View>
  )
}

interface RowProps {
  icon: ReactNode
  title: string
  /**
   * An empty text counts as none: nothing is drawn, and the spoken label is the title alone.
   */
  meta?: string
  /** Stands beside the title instead of below it. */
  inlineMeta?: boolean
  trailing?: ReactNode
  muted?: boolean
  /**
   * Without it the row is a plain view that neither reacts to a press nor carries a joined label.
   */
  onPress?: () => void
  testID?: string
}

export function Row({ icon, title, meta, inlineMeta = false, trailing, muted, onPress, testID }: RowProps) {
  const styles = useThemedStyles(createStyles)
  const content = (
    <>
      <View style={styles.icon}>{icon}</View>
      <View style={inlineMeta ? styles.inlineTexts : styles.texts}>
        <Text numberOfLines={1} style={[styles.title, muted && styles.muted]}>
          {title}
        </Text>
        {meta ? (
          <Text numberOfLines={1} style={[styles.meta, inlineMeta && styles.inlineMeta]}>
            {meta}
          </Text>
        ) : null}
      </View>
      {trailing}
    </>
  )
  // The later style wins, so a row with its meta beside the title may be 44 high instead of 52.
  const style = [styles.row, inlineMeta && styles.compact]
  if (!onPress)
    return (
      <View style={style} testID={testID}>
        {content}
      </View>
    )
  return (
    <Touchable
      accessibilityLabel={meta ? `${title}, ${meta}` : title}
      onPress={onPress}
      pressedStyle={styles.pressed}
      testID={testID}
      style={style}
    >
      {content}
    </Touchable>
  )
}

interface FoldRowProps {
  label: string
  open: boolean
  /** Begins where the texts of the rows begin. */
  inset?: boolean
  onPress: () => void
  testID?: string
}

/**
 * Holds no state: the caller flips `open`. With `inset`, the left padding takes precedence over
 * the horizontal padding of the row style, while the right side keeps it.
 */
export function FoldRow({ label, open, inset = false, onPress, testID }: FoldRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityState={{ expanded: open }}
      onPress={onPress}
      pressedStyle={styles.pressed}
      testID={testID}
      style={[styles.row, inset && { paddingLeft: TEXT_INSET }]}
    >
      <Text style={styles.fold}>{label}</Text>
      <Chevron direction={open ? 'up' : 'down'} color={colors.textTertiary} />
    </Touchable>
  )
}

/** The first of many rows, and the one that brings the others. */
export function useFolded<Item>(items: readonly Item[], shownFolded: number, testID: string) {
  const { t } = useTranslation()
  const [isOpen, setOpen] = useState(false)
  // With shownFolded 3, a fourth item brings the fold row, while three items give null. A list
  // that shrinks to three while open loses the row but stays open, and shows everything if it
  // grows again.
  const fold =
    items.length > shownFolded ? (
      <FoldRow
        inset
        label={t(isOpen ? 'devices.glance.showLess' : 'devices.glance.showMore')}
        open={isOpen}
        onPress={() => setOpen(!isOpen)}
        testID={testID}
      />
    ) : null
  return { shown: isOpen ? items : items.slice(0, shownFolded), fold }
}

const createStyles = (colors: Palette) =>
  ({
    section: { gap: spacing.sm, paddingTop: spacing.xl },
    heading: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between' },
    label: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    card: { overflow: 'hidden', borderRadius: 26, backgroundColor: colors.sheetActionSurface },
    divider: { height: StyleSheet.hairlineWidth, marginLeft: TEXT_INSET, backgroundColor: colors.border },
    row: {
      minHeight: 52,
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
    },
    compact: { minHeight: 44 },
    pressed: { backgroundColor: colors.surfaceChip },
    icon: { width: ICON_COLUMN, alignItems: 'center' },
    texts: { flex: 1, minWidth: 0 },
    inlineTexts: { flex: 1, minWidth: 0, flexDirection: 'row', alignItems: 'baseline', gap: spacing.sm },
    title: { ...textStyles.bodySmall, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    muted: { fontWeight: fontWeight.regular, color: colors.textSecondary },
    meta: { ...textStyles.footnote, color: colors.textTertiary },
    inlineMeta: { flexShrink: 0, maxWidth: '40%' },
    fold: { ...textStyles.bodySmall, flex: 1, color: colors.textSecondary },
  }) as const
