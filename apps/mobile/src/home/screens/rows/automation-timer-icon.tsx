/*
 * Draws a clock in the quiet text colour and, when paused, lays a small pause badge over its lower
 * right corner. The mark is pure decoration: it is hidden from screen readers and takes no
 * touches, so a press on it goes to the row behind.
 */
import { Pause, Timer } from 'lucide-react-native'
import { StyleSheet, View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius } from '@/theme/tokens'

interface TimerIconProps {
  paused?: boolean
  size?: number
  testID?: string
}

/** Begins by the clock; with a badge while its schedule rests. */
export function AutomationTimerIcon({ paused = false, size = iconSize.xs, testID }: TimerIconProps) {
  const { colors } = useTheme()
  // At the default size or below the badge is 8 across with a glyph of 5, above it 12 with a glyph
  // of 8. The negative offset pushes it past the clock's corner.
  const badge = size <= iconSize.xs ? { size: 8, glyph: 5, offset: -2 } : { size: 12, glyph: 8, offset: -3 }
  return (
    <View aria-hidden testID={testID} style={{ pointerEvents: 'none' }}>
      <Timer size={size} strokeWidth={iconStroke.thin} color={colors.textTertiary} />
      {paused ? (
        <View
          testID={testID && `${testID}.paused`}
          style={{
            ...{ position: 'absolute', right: badge.offset, bottom: badge.offset },
            ...{ width: badge.size, height: badge.size, borderRadius: radius.pill },
            ...{ alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceChip },
            ...{ borderWidth: StyleSheet.hairlineWidth, borderColor: colors.border },
          }}
        >
          <Pause size={badge.glyph} strokeWidth={iconStroke.bold} color={colors.textTertiary} />
        </View>
      ) : null}
    </View>
  )
}
