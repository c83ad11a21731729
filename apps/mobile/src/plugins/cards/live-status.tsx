/*
 * Draws a row with a pulsing dot beside the label. The row counts as one element for accessibility
 * and carries the label itself, so a screen reader says it once and skips the dot.
 */
import { View } from 'react-native'
import { spacing } from '@/theme/tokens'
import { StatusDot } from '@/ui/notices/status-dot'
import { Text } from '@/ui/text/text'
import { usePluginFormStyles } from '../plugin-form-styles'

/** Something goes on at the plugin right now. */
export function LiveStatus({ label }: { label: string }) {
  const styles = usePluginFormStyles()
  return (
    <View
      accessible
      accessibilityLabel={label}
      accessibilityRole="text"
      style={{ flexDirection: 'row', alignItems: 'center', gap: spacing.sm }}
      testID="plugins.card.live"
    >
      <StatusDot pulsing tone="ready" />
      <Text style={styles.hint}>{label}</Text>
    </View>
  )
}
