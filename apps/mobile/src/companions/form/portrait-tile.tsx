/*
 * Draws the round tiles from which a portrait is chosen and the wrapping row that holds them. To
 * screen readers they are the radio buttons of one group, so a tile belongs inside
 * `PortraitTiles`. Which tile is chosen is up to the parent.
 */
import { Image } from 'expo-image'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'

interface TileProps {
  label: string
  isChosen: boolean
  uri?: string
  /** In place of a picture. */
  icon?: ReactNode
  disabled: boolean
  onPress(): void
  testID?: string
}

/** A round picture to choose; a ring marks the chosen one. */
export function PortraitTile({ label, isChosen, uri, icon, disabled, onPress, testID }: TileProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable
      accessibilityRole="radio"
      accessibilityLabel={label}
      accessibilityState={{ checked: isChosen }}
      disabled={disabled}
      onPress={onPress}
      testID={testID}
      style={[styles.ring, isChosen && styles.chosen]}
    >
      {uri ? <Image aria-hidden source={{ uri }} style={face} /> : <View style={[face, styles.icon]}>{icon}</View>}
    </Touchable>
  )
}

export function PortraitTiles({ label, children }: { label: string; children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return (
    <View accessibilityRole="radiogroup" accessibilityLabel={label} style={styles.tiles}>
      {children}
    </View>
  )
}

/**
 * Shared by the picture and the icon's circle, so that a tile keeps its size when one replaces the
 * other.
 */
const face = { width: 56, height: 56, borderRadius: radius.pill }
/**
 * The ring is there even when transparent, so choosing a tile doesn't move its neighbours. Padding
 * and border add 2 + 2 on each side, making 64 across for a face of 56; the margin of -4 takes
 * that back on the left, so the first picture lines up with the edge.
 */
const createStyles = (colors: Palette) =>
  ({
    tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, paddingVertical: spacing.sm, marginLeft: -4 },
    ring: { padding: 2, borderWidth: 2, borderColor: 'transparent', borderRadius: radius.pill },
    chosen: { borderColor: colors.cta },
    icon: { alignItems: 'center', justifyContent: 'center', backgroundColor: colors.surfaceChip },
  }) as const
