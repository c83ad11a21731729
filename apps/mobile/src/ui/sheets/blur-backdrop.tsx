import { BlurView } from 'expo-blur'
import type { ReactNode } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { useTheme } from '@/theme/theme-provider'

export const FLOATING_CHROME_BLUR_INTENSITY = 55

interface BlurBackdropProps {
  intensity?: number
  overlayColor?: string
  style?: StyleProp<ViewStyle>
  children?: ReactNode
}

/** Blurs and tints whatever lies below it; never takes a touch. */
export function BlurBackdrop({ intensity = 50, overlayColor, style, children }: BlurBackdropProps) {
  const { colors, mode } = useTheme()
  return (
    <View pointerEvents="none" style={[StyleSheet.absoluteFill, style]}>
      <BlurView intensity={intensity} tint={overlayColor ? mode : 'dark'} style={StyleSheet.absoluteFill} />
      <View style={[StyleSheet.absoluteFill, { backgroundColor: overlayColor ?? colors.overlay }]} />
      {children}
    </View>
  )
}
