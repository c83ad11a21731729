import type { ReactNode } from 'react'
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import { BlurLayer } from '@/platform/views/blur-layer'
import { useTheme } from '@/theme/theme-provider'

export const FLOATING_CHROME_BLUR_INTENSITY = 55

interface BlurBackdropProps {
  /** 0 to 100; for a tint of one's own. */
  intensity?: number
  /** Without one the layer dims what lies below, which stays sharp. */
  overlayColor?: string
  style?: StyleProp<ViewStyle>
  children?: ReactNode
}

/** Tints whatever lies below it; never takes a touch. */
export function BlurBackdrop({ intensity = 50, overlayColor, style, children }: BlurBackdropProps) {
  const { colors } = useTheme()
  return (
    <View pointerEvents="none" style={[StyleSheet.absoluteFill, style]}>
      {overlayColor ? <BlurLayer intensity={intensity} /> : null}
      <View style={[StyleSheet.absoluteFill, { backgroundColor: overlayColor ?? colors.overlay }]} />
      {children}
    </View>
  )
}
