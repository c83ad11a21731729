import { useLocalSearchParams } from 'expo-router'
import type { ReactNode } from 'react'
import { ConversationPaneLayout } from '@/ui/panes/conversation-pane-layout'
import { useSessionHeaderHeight } from '@/ui/panes/header-height'
import { useAdaptiveWindow } from '@/ui/window/adaptive-window'

/** The panes of a group of companions; a thread of it has no list of its own over it. */
export function BotGroupPaneLayout({ children }: { children: ReactNode }) {
  const { width, height, insets, barEdge } = useAdaptiveWindow()
  const { threadRootId } = useLocalSearchParams()
  const headerHeight = useSessionHeaderHeight(JSON.stringify([width, height, insets, barEdge]))
  return (
    <ConversationPaneLayout drawerAllowed={!threadRootId} headerHeight={headerHeight}>
      {children}
    </ConversationPaneLayout>
  )
}
