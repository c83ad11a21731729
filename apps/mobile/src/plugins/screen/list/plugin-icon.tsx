/*
 * Shows a plugin's picture when the source is an embedded base64 image of an accepted type, and a
 * puzzle piece on a chip otherwise.
 */
import { Puzzle } from 'lucide-react-native'
import { View } from 'react-native'
import { matches } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke } from '@/theme/tokens'
import { DeviceImage } from '@/ui/pictures/device-image'

/**
 * Anchored at the start, so web addresses and other image types get the puzzle piece.
 */
const PICTURE = /^data:image\/(?:png|jpeg|webp|svg\+xml);base64,/

/** A plugin's own picture, or a piece of a puzzle. */
export function PluginIcon({ source, size }: { source: unknown; size: number }) {
  const { colors } = useTheme()
  // Corners scale with the size: 54 gives a radius of about 13.
  const frame = { width: size, height: size, borderRadius: size * 0.24 }
  if (matches(PICTURE, source)) return <DeviceImage aria-hidden uri={source} style={frame} />
  return (
    <View style={{ ...frame, alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceChip }}>
      <Puzzle size={size * 0.44} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
    </View>
  )
}
