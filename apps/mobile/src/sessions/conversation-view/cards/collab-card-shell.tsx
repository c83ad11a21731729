import { type ReactNode, useMemo } from 'react'
import { buildMessageHierarchyLayout, type MessageHierarchyLayout } from '../view-layouts'
import { FoldablePanel, Rail } from './foldable-panel'

interface CollabCardShellProps {
  blockId?: string
  controlledExpanded?: boolean
  onControlledToggle?: () => void
  leadingIcon: ReactNode
  title: string
  subtitle?: string
  defaultExpanded?: boolean
  screenWidth: number
  testID?: string
  children: (layout: MessageHierarchyLayout) => ReactNode
}

/** The frame of cards about agents that work together. */
export function CollabCardShell({ screenWidth, children, ...panel }: CollabCardShellProps) {
  const layout = useMemo(() => buildMessageHierarchyLayout({ screenWidth, summaryCount: 0 }), [screenWidth])
  return (
    <FoldablePanel {...panel} layout={layout} variant="card">
      <Rail layout={layout}>{children(layout)}</Rail>
    </FoldablePanel>
  )
}
