/*
 * Draws one key at the rectangle it is given, with its legend or icon, and shows whether it is
 * touched, latched or locked. It takes no touches itself: the surface around it works out which
 * key was hit and passes the result down as props. Memoization keeps a touch on one key from
 * redrawing the others.
 */
import { Lock, type LucideIcon } from 'lucide-react-native'
import { memo, type ReactNode } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { Latch } from './key-input'
import type { KeyRect } from './key-rows'

interface KeycapProps {
  rect: KeyRect
  legend?: string
  shifted?: string
  Icon?: LucideIcon
  label: string
  pressed: boolean
  latch: Latch
  disabled: boolean
  /** The drawn face of a key that has one; the same as long as the key is. */
  artwork?: ReactNode
  /** For those who do not touch keys but name them. */
  onActivate: () => void
}

/**
 * Both exceptions may be new objects on each render of the surface, and comparing them would
 * redraw the keys every time. The rest is compared by identity, so rect has to be the same object
 * while the layout stands.
 */
const isSameKey = (a: KeycapProps, b: KeycapProps) =>
  (Object.keys(a) as (keyof KeycapProps)[]).every(
    (name) => name === 'onActivate' || name === 'artwork' || a[name] === b[name],
  )

export const Keycap = memo(function Keycap(props: KeycapProps) {
  const { rect, legend, shifted, Icon, label, pressed, latch, disabled, artwork } = props
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const isSelected = latch !== null
  // Keys that type no character of their own are drawn quieter. Space has no legend either but
  // counts as a typing key.
  const isSubdued = rect.bare || rect.control || (!rect.legend && rect.code !== 'Space')
  const color = isSelected
    ? colors.ctaText
    : isSubdued && artwork === undefined
      ? colors.textSecondary
      : colors.textPrimary
  // "Del" or a key with a second, shifted sign gets the small text; a lone "a" gets the large one.
  const isSmall = shifted !== undefined || (legend?.length ?? 0) > 1
  const { x: left, y: top, width, height } = rect
  // Touches pass through to the surface because of pointerEvents "none". In the style list later
  // entries win, so a latched key keeps its colour while pressed, and its artwork is left out so
  // that the colour can be seen.
  return (
    <View
      accessible
      accessibilityRole="button"
      accessibilityLabel={label}
      accessibilityActions={[{ name: 'activate' }]}
      onAccessibilityAction={props.onActivate}
      aria-disabled={disabled}
      aria-pressed={isSelected}
      pointerEvents="none"
      style={[
        styles.key,
        { left, top, width, height },
        isSubdued && styles.subdued,
        (rect.bare || artwork !== undefined) && styles.bare,
        pressed && (artwork === undefined ? styles.pressed : styles.sunken),
        isSelected && styles.selected,
      ]}
      testID={`remoteDesktop.key.${rect.id}`}
    >
      {isSelected ? null : artwork}
      {shifted ? <Text style={[styles.small, { color }]}>{shifted}</Text> : null}
      {Icon ? (
        <Icon size={rect.half ? iconSize.sm : iconSize.lg} strokeWidth={iconStroke.regular} color={color} />
      ) : (
        <Text numberOfLines={1} style={[isSmall ? styles.small : styles.legend, { color }]}>
          {legend}
        </Text>
      )}
      {latch === 'locked' ? (
        <View style={styles.lock}>
          <Lock size={8} color={color} />
        </View>
      ) : null}
    </View>
  )
}, isSameKey)

/**
 * A drawn face would cover a change of background, so pressing it is shown by "sunken", which dims
 * it and moves it down by one.
 */
const createStyles = (colors: Palette) =>
  ({
    key: {
      position: 'absolute',
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: 6,
      backgroundColor: colors.surfaceElevated,
    },
    subdued: { backgroundColor: colors.surfaceListExpanded },
    bare: { backgroundColor: 'transparent' },
    pressed: { backgroundColor: colors.borderStrong },
    sunken: { opacity: 0.72, transform: [{ translateY: 1 }] },
    selected: { backgroundColor: colors.cta },
    legend: { ...textStyles.bodyLarge },
    small: { fontSize: 12, lineHeight: 15 },
    lock: { position: 'absolute', top: 3, right: 3 },
  }) as const
