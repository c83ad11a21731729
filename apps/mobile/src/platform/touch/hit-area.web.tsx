import { View } from 'react-native'
import type { HitAreaProps } from './hit-area-types'

/** A browser knows no touch area beyond a control's box, so an invisible child reaches out on its behalf. */
export function HitArea({ slop }: HitAreaProps) {
  const {
    top = 0,
    right = 0,
    bottom = 0,
    left = 0,
  } = typeof slop === 'number' ? { top: slop, right: slop, bottom: slop, left: slop } : slop
  return <View style={{ position: 'absolute', top: -top, right: -right, bottom: -bottom, left: -left }} />
}
