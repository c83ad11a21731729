/*
 * Shows a spinner, or a still icon of the same size where motion is not wanted, hidden from screen
 * readers.
 */
import { LoaderCircle } from 'lucide-react-native'
import { View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { useReduceMotionEnabled } from '@/ui/motion/reduce-motion'
import { Spinner } from '@/ui/notices/spinner'

/** The connection comes back by itself. */
export function ConnectionRecoveryProgress() {
  const { colors } = useTheme()
  // Compared with false itself, so any other answer, such as one not known yet, keeps the icon
  // still.
  const moves = useReduceMotionEnabled() === false
  return (
    <View
      aria-hidden
      testID={moves ? 'connection.recoveryProgress' : 'connection.recoveryProgressStatic'}
      style={{ flexShrink: 0 }}
    >
      {moves ? (
        <Spinner size={iconSize.glyph} />
      ) : (
        <LoaderCircle size={iconSize.glyph} strokeWidth={iconStroke.medium} color={colors.textSecondary} />
      )}
    </View>
  )
}
