/*
 * Draws a round chip with a single sign for a companion, taking the first that isn't empty: its
 * emoji, its fallback text, the initial of its name. The chip is hidden from screen readers.
 */
import { StyleSheet, View } from 'react-native'
import { readText, type UnknownRecord } from '@/lib/read-record'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

interface AvatarProps {
  /** As its computer describes it. */
  avatar?: UnknownRecord
  name: string
  /**
   * Width and height of the chip; the text follows it. At 40 the font size is 20 and the line
   * height 28.
   */
  size?: number
}

/** A companion's sign, or the first letter of its name. */
export function RemoteCompanionAvatar({ avatar, name, size = 40 }: AvatarProps) {
  const styles = useThemedStyles(createStyles)
  const emoji = avatar?.kind === 'emoji' ? readText(avatar.value) : null
  // Destructuring walks the string by code points, so a leading emoji stays whole where name[0]
  // would give half of it. A blank name gives "?".
  const [first = '?'] = name.trim()
  return (
    <View aria-hidden style={[styles.chip, { width: size, height: size }]}>
      <Text allowFontScaling={false} style={[styles.sign, { fontSize: size * 0.5, lineHeight: size * 0.7 }]}>
        {emoji || readText(avatar?.fallbackText) || first.toUpperCase()}
      </Text>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    chip: {
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceChip,
    },
    sign: { fontWeight: fontWeight.semibold, color: colors.textPrimary },
  }) as const
