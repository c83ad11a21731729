import type { ComponentProps } from 'react'
import { ScreenHeader } from './screen-header'

type SimpleStackHeaderProps = Omit<ComponentProps<typeof ScreenHeader>, 'density' | 'eyebrow'>

/** Screens draw their own header; the navigator's stays hidden. */
export const usesNativeStackHeader = () => false

/** The header of a pushed screen. It stands first in a safe area with the edges below. */
export function SimpleStackHeader(props: SimpleStackHeaderProps) {
  return <ScreenHeader {...props} />
}

/** No choice of edges: the safe area keeps all of them free. */
export const simpleScreenSafeAreaEdges = () => undefined
export const simpleScrollScreenSafeAreaEdges = () => undefined
/** What the scroll view of such a screen takes besides. */
export const simpleScrollInsetProps = {}
