import type { ReactNode } from 'react'

/** Android would have to draw the whole window a second time for every frame; the tint above does without. */
export function BlurLayer(_props: { intensity: number }): ReactNode {
  return null
}
