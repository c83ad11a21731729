import { createContext, type ReactNode, useContext, useMemo } from 'react'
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
  /** Below the card, whether it is open or not. */
  footer?: ReactNode
  screenWidth: number
  testID?: string
  children: (layout: MessageHierarchyLayout) => ReactNode
}

const InsideCard = createContext(false)

/**
 * The frame of cards about agents that work together. What an agent hands on hangs within its card without a frame of
 * its own: a few frames in each other would leave no room for words.
 */
export function CollabCardShell({ screenWidth, children, ...panel }: CollabCardShellProps) {
  const layout = useMemo(() => buildMessageHierarchyLayout({ screenWidth, summaryCount: 0 }), [screenWidth])
  const isInside = useContext(InsideCard)
  return (
    <FoldablePanel {...panel} layout={layout} variant={isInside ? 'plain' : 'card'}>
      <InsideCard value={true}>
        <Rail layout={layout}>{children(layout)}</Rail>
      </InsideCard>
    </FoldablePanel>
  )
}
