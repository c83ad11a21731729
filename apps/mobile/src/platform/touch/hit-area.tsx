import type { ReactNode } from 'react'
import type { HitAreaProps } from './hit-area-types'

/** The system extends a control's touch area by itself. */
export function HitArea(_props: HitAreaProps): ReactNode {
  return null
}
