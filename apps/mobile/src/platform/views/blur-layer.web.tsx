import { StyleSheet, View, type ViewStyle } from 'react-native'

/** Blurs what lies below; the full intensity of 100 spreads a point over 20. */
export function BlurLayer({ intensity }: { intensity: number }) {
  return <View style={[StyleSheet.absoluteFill, { backdropFilter: `blur(${intensity / 5}px)` } as ViewStyle]} />
}
