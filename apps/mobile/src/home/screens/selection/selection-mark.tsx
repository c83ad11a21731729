/*
 * Draws the tick or empty circle of a task in selection mode.
 */
import { Circle, CircleCheck } from 'lucide-react-native'
import { View } from 'react-native'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { homeListStyles } from '../rows/home-list-styles'

export function SelectionMark({ selected }: { selected: boolean }) {
  const { colors } = useTheme()
  const styles = useThemedStyles(homeListStyles)
  const Mark = selected ? CircleCheck : Circle
  // Uses the same container style as SessionStatusMark, so a row can swap one mark for the other
  // without its text moving.
  return (
    <View style={styles.sessionStatusMark}>
      <Mark
        size={iconSize.lg}
        strokeWidth={iconStroke.regular}
        color={selected ? colors.statusAccent : colors.textTertiary}
      />
    </View>
  )
}
