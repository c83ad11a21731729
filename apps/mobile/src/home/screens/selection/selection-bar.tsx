/*
 * Draws the two bars of selection mode: a header with the number of chosen tasks and a way out,
 * and a bar with the actions on offer. Neither holds state of its own. Both read the selection
 * object made by useTaskSelection and call its stop and run, so they must be given the same one to
 * agree with each other.
 */
import { Archive, ArchiveRestore, type LucideIcon, Pin, PinOff, Trash2, X } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { HomeHeaderGlassButton } from '@/ui/buttons/header-glass-button'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { MobileSessionBulkAction } from '../../data/tasks/session-selection'
import type { TaskSelection } from './use-task-selection'

/**
 * The Record type demands an icon for each bulk action, so a new action doesn't compile until it
 * has one here.
 */
const ICONS: Record<MobileSessionBulkAction, LucideIcon> = {
  pin: Pin,
  unpin: PinOff,
  archive: Archive,
  restore: ArchiveRestore,
  delete: Trash2,
}

/** Stands in for the home's header: how many tasks are chosen. */
export function SelectionHeader({ selection }: { selection: TaskSelection }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // chosen is null outside selection mode, which reads as 0. The count is a polite live region, so
  // a screen reader can announce it as it changes. The empty slot after the title balances the
  // close button, which keeps the title near the middle.
  return (
    <View style={styles.header}>
      <HomeHeaderGlassButton
        accessibilityLabel={t('devices.list.selection.stop')}
        onPress={selection.stop}
        testID="home.selection.close"
      >
        <X size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
      </HomeHeaderGlassButton>
      <Text accessibilityLiveRegion="polite" numberOfLines={1} style={styles.title}>
        {t('devices.list.selection.count', { count: selection.chosen?.length ?? 0 })}
      </Text>
      <View style={styles.slot} />
    </View>
  )
}

/** What can be done with the chosen tasks. */
export function SelectionBar({ selection }: { selection: TaskSelection }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { bottom } = useSafeAreaInsets()
  // The bottom inset is added to the bar's own padding, so the buttons stay clear of the system's
  // area at the screen edge.
  return (
    <View style={[styles.bar, { paddingBottom: bottom + spacing.xs }]} testID="home.selection.bar">
      {selection.offer.map(({ action, confirmText, candidates }) => {
        const Icon = ICONS[action]
        const color = action === 'delete' ? colors.destructive : colors.textPrimary
        // While one action is pending, all the buttons are disabled, not just the one pressed. The
        // spoken label adds the number of candidates for this action, which the visible text
        // leaves out. run handles failed writes itself, so its promise isn't awaited here.
        return (
          <Touchable
            key={action}
            accessibilityLabel={`${confirmText} ${candidates.length}`}
            disabled={selection.pending !== null}
            onPress={() => void selection.run(action)}
            testID={`home.selection.${action}`}
            style={styles.action}
          >
            <Icon size={iconSize.action} strokeWidth={iconStroke.regular} color={color} />
            <Text numberOfLines={1} style={[styles.label, { color }]}>
              {confirmText}
            </Text>
          </Touchable>
        )
      })}
    </View>
  )
}

/**
 * Built from the palette, so the colours follow the theme. The const assertion keeps values such
 * as 'row' as literals, which the style types need.
 */
const createStyles = (colors: Palette) =>
  ({
    header: { height: 56, flexDirection: 'row', alignItems: 'center', paddingHorizontal: spacing.xs },
    title: {
      ...textStyles.body,
      flex: 1,
      textAlign: 'center',
      fontWeight: fontWeight.semibold,
      color: colors.textPrimary,
    },
    slot: { width: 44 },
    bar: {
      minHeight: 64,
      flexDirection: 'row',
      justifyContent: 'space-around',
      paddingTop: spacing.xs,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
      backgroundColor: colors.surface,
    },
    action: { flex: 1, minHeight: 52, alignItems: 'center', justifyContent: 'center' },
    label: { ...textStyles.caption },
  }) as const
