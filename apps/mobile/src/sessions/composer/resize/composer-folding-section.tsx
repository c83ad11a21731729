import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import Animated, { type SharedValue, useAnimatedStyle } from 'react-native-reanimated'

interface ComposerFoldingSectionProps {
  /** From 0, unfolded, to 1, gone. */
  progress?: SharedValue<number>
  onNaturalHeight?: (height: number) => void
  children: ReactNode
}

/** A part of the composer that folds away while the composer closes. */
export function ComposerFoldingSection({ progress, onNaturalHeight, children }: ComposerFoldingSectionProps) {
  const [natural, setNatural] = useState<number | null>(null)
  const folded = useAnimatedStyle(() => {
    const folding = progress?.get() ?? 0
    return {
      height: folding > 0 && natural !== null ? natural * (1 - folding) : 'auto',
      opacity: 1 - folding,
    }
  }, [natural])
  const measure = (height: number) => {
    // What is laid out while it folds is no measure of the whole.
    if (natural !== null && (progress?.get() ?? 0) > 0) return
    setNatural(height)
    onNaturalHeight?.(height)
  }
  return (
    <Animated.View style={[{ overflow: 'hidden', flexShrink: 0 }, folded]}>
      <View onLayout={({ nativeEvent }) => measure(nativeEvent.layout.height)}>{children}</View>
    </Animated.View>
  )
}
