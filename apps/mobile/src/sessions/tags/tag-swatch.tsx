/*
 * Draws a round swatch, with fill and tick colour both taken from tagColorFace for the current
 * theme, so the tick matches the fill it stands on.
 */
import { StyleSheet, View } from 'react-native'
import { tagColorFace } from '@/labels/tasks/tag-face'
import { useTheme } from '@/theme/theme-provider'
import { fontWeight, radius } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

/** A tag's colour, ticked when the tag is on the task. */
export function TagSwatch({ color, checked, size = 20 }: { color: string; checked: boolean; size?: number }) {
  const { colors } = useTheme()
  const { fill, check } = tagColorFace(color, colors)
  const face = { width: size, height: size, backgroundColor: fill, borderColor: colors.border }
  return <View style={[circle, face]}>{checked ? <Text style={[tick, { color: check }]}>✓</Text> : null}</View>
}

const circle = {
  alignItems: 'center',
  justifyContent: 'center',
  borderRadius: radius.pill,
  borderWidth: StyleSheet.hairlineWidth,
} as const
/**
 * The tick does not grow with the size prop; its line of 16 fits into the default circle of 20.
 */
const tick = { fontSize: 12, lineHeight: 16, fontWeight: fontWeight.bold } as const
