import { Stack } from 'expo-router'
import { createContext, type ReactNode, useContext, useMemo } from 'react'
import { StyleSheet, View } from 'react-native'
import { ConnectionNoticesCovered } from '@/ui/notices/connection-notice'
import { useAsFrontScreen } from '../navigation/front-screen'
import { useAdaptiveWindow } from '../window/adaptive-window'
import { PaneViewportProvider } from '../window/pane-viewport'
import { sharedStatusRowDrawerTop, sharedStatusRowTrailingReserve } from '../window/window-geometry'
import { DrawerPullArea, DrawerPullContext } from './drawer/drawer-pull'
import { SessionListDrawer } from './drawer/session-list-drawer'
import { useConversationTaskDrawer } from './drawer/use-conversation-task-drawer'
import { buildWideSessionNavLayout } from './pane-layout'
import { useSessionPaneLayout, useSessionSidebarWidthPreference } from './panes-context'
import { MessageHistoryOverlay } from './recent-message-histories'
import { useResidentHomeList } from './resident-home-list'

interface LayoutProps {
  children: ReactNode
  currentSessionId?: string
  /** False where the list must not come over the conversation, as on a thread of one. */
  drawerAllowed?: boolean
  /** The height of the navigator's own header, where the screen shows that. */
  headerHeight?: number
  /** The conversation keeps its messages above the stack, so the drawer must stand above them. */
  aboveMessages?: boolean
  /** Turns the screen to what was chosen in the list; true when it could. */
  turnTo?: Parameters<typeof useAsFrontScreen>[0]
}

const OpenTaskList = createContext<(() => void) | undefined>(undefined)
/** Opens the list of tasks over the conversation; undefined where it stands beside it, or has no room. */
export const useOpenTaskList = (): (() => void) | undefined => useContext(OpenTaskList)

/** Shares the window between a conversation and the task list: two panes, or a drawer that the finger pulls in. */
export function ConversationPaneLayout(props: LayoutProps) {
  const { children, currentSessionId = '', drawerAllowed = true, headerHeight = 0, aboveMessages = false } = props
  useAsFrontScreen(props.turnTo)
  const { persistent, sidebarWidth, detail } = useSessionPaneLayout()
  const preference = useSessionSidebarWidthPreference()
  const window = useAdaptiveWindow()
  const resident = useResidentHomeList(true)
  const wide = buildWideSessionNavLayout({
    windowWidth: window.width,
    preferredWidth: preference.width,
    trailingReserve: sharedStatusRowTrailingReserve(window, headerHeight),
  })
  const drawer = useConversationTaskDrawer({
    enabled: wide.enabled && drawerAllowed,
    persistent,
    width: wide.drawerWidth,
  })
  const { sessionListDrawerOverlayMounted: mounted, sessionListDrawerFloating: floating } = drawer
  const viewport = useMemo(
    () => ({ x: detail.x, y: detail.y, width: detail.width, height: window.height }),
    [detail.x, detail.y, detail.width, window.height],
  )
  // The navigator draws the screen again for every new record of options.
  const options = useMemo(() => ({ gestureEnabled: !floating && !mounted }), [floating, mounted])
  const margins = persistent && {
    marginLeft: detail.x,
    marginRight: Math.max(0, window.width - detail.x - detail.width),
  }
  // Two lists in one place: the home list stays where it is, and only where there is none a column of its own stands in.
  const column = persistent && !(resident.enabled && resident.mounted)
  const list = {
    currentSessionId,
    motion: drawer.sessionListDrawerMotion,
    onClose: drawer.closeSessionListDrawer,
    onClosed: drawer.handleSessionListDrawerClosed,
    runNavigation: drawer.queueDrawerNavigation,
  }
  return (
    <View style={styles.fill}>
      {drawerAllowed ? <Stack.Screen options={options} /> : null}
      <DrawerPullArea pull={drawer.sessionListDrawerPullGesture}>
        <View style={[styles.fill, margins]}>
          <PaneViewportProvider viewport={viewport}>
            <DrawerPullContext.Provider value={drawer.sessionListDrawerPullGesture}>
              <OpenTaskList.Provider value={floating ? drawer.openSessionListDrawer : undefined}>
                <ConnectionNoticesCovered value={mounted}>{children}</ConnectionNoticesCovered>
              </OpenTaskList.Provider>
            </DrawerPullContext.Provider>
          </PaneViewportProvider>
        </View>
      </DrawerPullArea>
      {column ? <SessionListDrawer {...list} persistent open width={sidebarWidth} /> : null}
      {mounted ? (
        <MessageHistoryOverlay enabled={aboveMessages}>
          <SessionListDrawer
            {...list}
            persistent={false}
            open={drawer.sessionListDrawerOpen}
            width={drawer.sessionListDrawerWidth}
            topInset={sharedStatusRowDrawerTop(headerHeight, window.insets.top)}
            resize={wide.resizeBounds ? { bounds: wide.resizeBounds, onResize: preference.setWidth } : undefined}
          />
        </MessageHistoryOverlay>
      ) : null}
    </View>
  )
}

const styles = StyleSheet.create({ fill: { flex: 1 } })
