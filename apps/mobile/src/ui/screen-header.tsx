/*
 * Draws the bar at the top of a screen: an optional back button, a column of texts and one slot at
 * the right. The header passes its density on to the back button, which can also be used alone
 * with its own style and touch area. Neither part holds state of its own; what is shown follows
 * from which properties are given.
 */
import { ChevronLeft } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { type Insets, Pressable, type StyleProp, View, type ViewStyle } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, navigationChrome, spacing, textStyles } from '@/theme/tokens'
import { type Density, type MainWindowAction, MainWindowActionButton } from './action-button'
import { mobileInteractionStyles } from './interaction-styles'
import { QuietSyncIndicator } from './quiet-sync-indicator'
import { Text } from './text'

interface BackButtonProps {
  compact?: boolean
  /**
   * A given value, 0 included, replaces the default. The compact button is 36 wide and gets 4 on
   * each side, which makes 44 to touch.
   */
  hitSlop?: Insets | number
  /**
   * Without a handler the button is still drawn, but disabled and announced as such.
   */
  onPress?: () => void
  /**
   * Applied last, so it also overrides the compact size and the pressed look.
   */
  style?: StyleProp<ViewStyle>
  testID?: string
}

export function ScreenBackButton({ compact = false, hitSlop, onPress, style, testID }: BackButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={t('shared.back')}
      accessibilityState={{ disabled: !onPress }}
      disabled={!onPress}
      hitSlop={hitSlop ?? (compact ? 4 : undefined)}
      onPress={onPress}
      testID={testID}
      style={({ pressed }) => [
        styles.back,
        compact && styles.compactBack,
        pressed && mobileInteractionStyles.pressed,
        style,
      ]}
    >
      <ChevronLeft size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Pressable>
  )
}

interface ScreenHeaderProps {
  title: string
  subtitle?: string
  eyebrow?: string
  /**
   * Its presence decides whether there is a back button at all; without one the texts get extra
   * padding to keep off the edge.
   */
  onBack?: () => void
  /** Drawn at the right; takes the place of `action`. */
  right?: ReactNode
  /**
   * Used only when the right slot is null or undefined. A value of false there still counts as
   * given, so neither is drawn.
   */
  action?: MainWindowAction
  density?: Density
  /**
   * Undefined leaves the indicator out, while false mounts it as inactive; a screen that syncs now
   * and then should pass false between runs to keep it mounted.
   */
  syncing?: boolean
  backTestID?: string
  titleTestID?: string
}

/**
 * The middle column takes the remaining width and may shrink below its content, so a long title is
 * cut to one line instead of pushing the right slot out. The action button is compact at either
 * density.
 */
export function ScreenHeader(props: ScreenHeaderProps) {
  const styles = useThemedStyles(createStyles)
  const compact = props.density === 'compact'
  return (
    <View style={[styles.header, compact && styles.compactHeader]}>
      {props.onBack ? (
        <ScreenBackButton compact={compact} onPress={props.onBack} testID={props.backTestID ?? 'screen.backButton'} />
      ) : null}
      <View style={[styles.texts, !props.onBack && styles.textsAtEdge]}>
        {props.eyebrow ? (
          <Text numberOfLines={1} style={styles.eyebrow}>
            {props.eyebrow}
          </Text>
        ) : null}
        <View style={styles.titleRow}>
          <Text accessibilityRole="header" numberOfLines={1} style={styles.title} testID={props.titleTestID}>
            {props.title}
          </Text>
          {props.syncing === undefined ? null : <QuietSyncIndicator active={props.syncing} />}
        </View>
        {props.subtitle ? (
          <Text numberOfLines={1} style={styles.subtitle}>
            {props.subtitle}
          </Text>
        ) : null}
      </View>
      {props.right ?? (props.action ? <MainWindowActionButton action={props.action} density="compact" /> : null)}
    </View>
  )
}

/**
 * Both header heights are minimums, so an eyebrow and subtitle together can make the bar taller.
 */
const createStyles = (colors: Palette) =>
  ({
    back: {
      width: navigationChrome.target,
      height: navigationChrome.target,
      alignItems: 'center',
      justifyContent: 'center',
    },
    compactBack: { width: 36, height: 36 },
    header: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      minHeight: 56,
      paddingLeft: spacing.xs,
      paddingRight: spacing.lg,
    },
    compactHeader: { minHeight: 48 },
    texts: { flex: 1, minWidth: 0 },
    textsAtEdge: { paddingLeft: spacing.md },
    titleRow: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    eyebrow: { ...textStyles.caption, color: colors.textSecondary },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary, flexShrink: 1 },
    subtitle: { ...textStyles.caption, color: colors.textSecondary },
  }) as const
