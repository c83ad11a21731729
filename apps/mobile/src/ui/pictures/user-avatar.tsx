/*
 * Shows a round picture for an account and falls back to an initial while there is no usable
 * address or after loading has failed. The image address is resolved by a hook, and a failure is
 * remembered in local state, which makes the next render choose the text.
 */
import { Image } from 'expo-image'
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useViewUri } from '@/platform/files/view-uri'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, textStyles } from '@/theme/tokens'
import { Text } from '../text/text'

const DIAMETER = { large: 56, regular: 44 }

/**
 * Destructuring a string takes a whole code point, so a first character stored as a surrogate pair
 * is not cut in half. A missing or blank name gives a question mark.
 */
function avatarInitial(name: string | null | undefined): string {
  const [first] = (name ?? '').trim()
  return first ? first.toUpperCase() : '?'
}

interface AvatarProps {
  imageUrl?: string | null
  name?: string | null
  size?: keyof typeof DIAMETER
  testID?: string
}

/** A person's or account's picture; without one that can be loaded, the first letter of the name. */
export function MobileUserAvatar({ imageUrl, name, size = 'regular', testID }: AvatarProps) {
  const styles = useThemedStyles(createStyles)
  const diameter = DIAMETER[size]
  const address = useViewUri(imageUrl)
  // Holds the address that failed rather than a flag: when another address arrives it no longer
  // matches, and the picture is tried again without a reset.
  const [broken, setBroken] = useState<string | null>(null)
  return (
    <View aria-hidden style={[styles.circle, { width: diameter, height: diameter }]} testID={testID}>
      {address && address !== broken ? (
        <Image
          onError={() => setBroken(address)}
          source={{ uri: address }}
          style={{ width: diameter, height: diameter }}
        />
      ) : (
        <Text style={[styles.initial, size === 'large' ? textStyles.title : textStyles.subtitle]}>
          {avatarInitial(name)}
        </Text>
      )}
    </View>
  )
}

/**
 * The circle clips its content, which is what rounds the square image.
 */
const createStyles = (colors: Palette) =>
  ({
    circle: {
      flexShrink: 0,
      alignItems: 'center',
      justifyContent: 'center',
      overflow: 'hidden',
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    initial: { fontWeight: fontWeight.semibold, color: colors.textPrimary },
  }) as const
