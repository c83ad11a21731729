/*
 * Says how far touches count beyond a control's box, per side or alike.
 */
import type { Insets } from 'react-native'

export interface HitAreaProps {
  slop: number | Insets
}
