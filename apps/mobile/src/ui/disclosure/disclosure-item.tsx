import type { ReactNode } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'
import Animated, { FadeIn, FadeOut, LinearTransition } from 'react-native-reanimated'
import { useDisclosureDuration } from './disclosure-scope'

interface DisclosureItemProps {
  children: ReactNode
  /** Fades out when it is taken away. */
  exit?: boolean
  /** Inside another item, which already moves it. */
  nested?: boolean
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** A row or group that makes room for its neighbours smoothly. */
export function DisclosureItem({ children, exit = false, nested = false, style, testID }: DisclosureItemProps) {
  const duration = useDisclosureDuration()
  const moving = duration > 0
  return (
    <Animated.View
      layout={moving && !nested ? LinearTransition.duration(duration) : undefined}
      entering={moving && exit ? FadeIn.duration(duration) : undefined}
      exiting={moving && exit ? FadeOut.duration(duration) : undefined}
      style={style}
      testID={testID}
    >
      {children}
    </Animated.View>
  )
}
