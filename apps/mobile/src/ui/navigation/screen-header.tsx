/*
 * Draws the row at the top of a screen: an optional back button, a block of texts, and one thing
 * at the right. `useBalancedTitle` hands out refs for the row, for the slot left between the
 * buttons and for the texts, and answers with a sideways shift for the texts. Until that shift is
 * known the texts are laid out but transparent, so they can be measured without being seen in the
 * wrong place. Both components build their styles from the same palette function, where the
 * compact entries override only sizes.
 */
import type { ReactNode } from 'react'
import { type Insets, type StyleProp, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, navigationChrome, spacing, textStyles } from '@/theme/tokens'
import { type Density, type MainWindowAction, MainWindowActionButton } from '../buttons/action-button'
import { Chevron } from '../buttons/chevron'
import { Touchable } from '../buttons/touchable'
import { useDelayedConnectionNotice } from '../notices/connection-notice-delay'
import { QuietSyncIndicator } from '../notices/quiet-sync-indicator'
import { Text } from '../text/text'
import { useBalancedTitle } from '../text/use-balanced-title'

interface BackButtonProps {
  compact?: boolean
  /**
   * Replaces the compact default of 4. A zero counts as given, since only null and undefined fall
   * back.
   */
  hitSlop?: Insets | number
  onPress?: () => void
  /**
   * Comes last in the style list, so it wins over the regular and the compact size.
   */
  style?: StyleProp<ViewStyle>
  testID?: string
}

/**
 * The button holds nothing but a chevron, so the translated label is what names it to a screen
 * reader. The compact box is 36 wide and asks for a slop of 4 on each side: 36 + 4 + 4 = 44 to
 * touch.
 */
export function ScreenBackButton({ compact = false, hitSlop, onPress, style, testID }: BackButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <Touchable
      accessibilityLabel={t('shared.back')}
      hitSlop={hitSlop ?? (compact ? 4 : undefined)}
      onPress={onPress}
      testID={testID}
      style={[styles.back, compact && styles.compactBack, style]}
    >
      <Chevron direction="left" size={iconSize.action} color={colors.textPrimary} />
    </Touchable>
  )
}

interface ScreenHeaderProps {
  title: string
  /**
   * An empty string draws no line, just like a missing one; `eyebrow` works the same way.
   */
  subtitle?: string
  eyebrow?: string
  /**
   * Its presence decides whether there is a back button. Without one, the slot takes over that
   * room.
   */
  onBack?: () => void
  /** Drawn at the right; takes the place of `action`. */
  right?: ReactNode
  /**
   * Gives way to any `right` except null and undefined: a `right` of false draws nothing and still
   * hides the action. The button is compact whatever `density` says.
   */
  action?: MainWindowAction
  density?: Density
  syncing?: boolean
  onTitlePress?: () => void
  backTestID?: string
  titleTestID?: string
}

/** A screen's name, centred over the screen as long as its buttons leave room for that. */
export function ScreenHeader(props: ScreenHeaderProps) {
  const styles = useThemedStyles(createStyles)
  const compact = props.density === 'compact'
  // All three views call the same `measure`, because a change in any of them can move the title: a
  // new button narrows the slot, a longer text widens the block. `shift` is compared with null
  // below, since 0 is a valid shift.
  const { header, slot, title, measure, shift } = useBalancedTitle()
  // The mark waits out the notice delay, 3 seconds by default, so a short sync leaves the title
  // line alone. It goes as soon as `syncing` ends.
  const showsSyncing = useDelayedConnectionNotice(props.syncing ?? false)
  return (
    <View ref={header} onLayout={measure} style={[styles.header, compact && styles.compactHeader]}>
      {props.onBack ? (
        <ScreenBackButton compact={compact} onPress={props.onBack} testID={props.backTestID ?? 'screen.backButton'} />
      ) : null}
      <View ref={slot} onLayout={measure} style={styles.slot}>
        <View
          ref={title}
          onLayout={measure}
          style={[styles.texts, shift === null ? styles.unmeasured : { transform: [{ translateX: shift }] }]}
        >
          {props.eyebrow ? (
            <Text numberOfLines={1} style={styles.small}>
              {props.eyebrow}
            </Text>
          ) : null}
          <View style={[styles.titleLine, showsSyncing && styles.titleWithMark]}>
            <Text
              accessibilityRole="header"
              numberOfLines={1}
              onPress={props.onTitlePress}
              style={styles.title}
              testID={props.titleTestID}
            >
              {props.title}
            </Text>
            {showsSyncing ? (
              <View style={styles.mark}>
                <QuietSyncIndicator active immediate />
              </View>
            ) : null}
          </View>
          {props.subtitle ? (
            <Text numberOfLines={1} style={styles.small}>
              {props.subtitle}
            </Text>
          ) : null}
        </View>
      </View>
      {props.right ?? (props.action ? <MainWindowActionButton action={props.action} density="compact" /> : null)}
    </View>
  )
}

/**
 * The texts rest at the right end of the slot, and `translateX` moves them from there without
 * changing the layout, so applying a shift doesn't set off another measurement. The back button's
 * padding of `lg - xs` adds to the row's `xs`, which puts the chevron's box at `lg`, the same
 * margin as on the right.
 */
const createStyles = (colors: Palette) =>
  ({
    back: {
      width: navigationChrome.target,
      height: navigationChrome.target,
      alignItems: 'flex-start',
      justifyContent: 'center',
      paddingLeft: spacing.lg - spacing.xs,
    },
    compactBack: { width: 36, height: 36 },
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 56,
      paddingVertical: spacing.xs,
      paddingLeft: spacing.xs,
      paddingRight: spacing.lg,
    },
    compactHeader: { minHeight: 48 },
    slot: { flex: 1, minWidth: 0, alignItems: 'flex-end' },
    texts: { maxWidth: '100%', alignItems: 'center' },
    unmeasured: { opacity: 0 },
    titleLine: { maxWidth: '100%' },
    // Room on both sides, so that the title stays centred beside the mark.
    titleWithMark: { paddingHorizontal: iconSize.md + spacing.sm },
    mark: { position: 'absolute', right: 0, top: 0, bottom: 0, justifyContent: 'center' },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    small: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
