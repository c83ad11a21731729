import { useIsFocused } from 'expo-router'
import { useRoute } from 'expo-router/react-navigation'
import {
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useId,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { StyleSheet, View } from 'react-native'
import { log } from '@/lib/log'
import { useScreenScope } from '../navigation/screen-scope'
import type { ViewRef } from '../view-ref'
import { PaneViewportProvider, usePaneViewport } from '../window/pane-viewport'
import { DrawerPullArea, useDrawerPull } from './drawer/drawer-pull'
import { isSameFrame, measureWithin, type PaneFrame } from './measure-within'
import { BesideDivider } from './pane-divider'
import { useDividerDrag } from './panes-context'
import { useResidentHomeListContextBridge } from './resident-home-list'
import type { MessageHistoryEntry } from './retained-views'

export interface MessageHistories {
  /** The origin of all frames. */
  host: RefObject<ViewRef | null>
  publish(entry: MessageHistoryEntry): void
  release(owner: string): void
  setOverlay(id: string, content: ReactNode): void
  /** The main task of the side chat in front: it stays in view behind it. */
  isSideChatParent(params: object | undefined): boolean
}

export const MessageHistoriesContext = createContext<MessageHistories | null>(null)

function useMessageHistories(): MessageHistories {
  const histories = useContext(MessageHistoriesContext)
  if (!histories) throw new Error('RecentMessageHistoriesProvider is missing')
  return histories
}

export const MessageHistoryActive = createContext(true)
export const MessageHistoryPositioning = createContext(true)
/** False in a conversation that is kept mounted behind the one in front. */
export const useMessageHistoryActive = (): boolean => useContext(MessageHistoryActive)
export const useMessageHistoryPositioning = (): boolean => useContext(MessageHistoryPositioning)

interface HistoriesProps {
  /** Names the conversation; see `recentTaskKey`. */
  activeKey: string
  children: ReactNode
  topInset?: number
  bottomInset?: number
  interactive?: boolean
  ready?: boolean
}

/**
 * The place of a conversation's messages in its screen. They are drawn above the stack and stay there for a while, so
 * that coming back finds them as they were. What they read from a context of the screen must be provided inside.
 */
export function RecentMessageHistories(props: HistoriesProps) {
  const { activeKey, children, topInset = 0, bottomInset = 0, interactive = true, ready = true } = props
  const { host, publish, release } = useMessageHistories()
  const owner = useId()
  const focused = useIsFocused()
  const inScreen = useScreenScope()
  const viewport = usePaneViewport()
  const pull = useDrawerPull()
  const dividerDrag = useDividerDrag()
  const place = useRef<ViewRef>(null)
  const [frame, setFrame] = useState<PaneFrame | null>(null)

  const measure = useCallback(() => {
    const measured = measureWithin(place.current, host.current)
    if (measured) setFrame((current) => (isSameFrame(current, measured) ? current : measured))
  }, [host])
  // biome-ignore lint/correctness/useExhaustiveDependencies: coming to the front or another pane may have moved it
  useLayoutEffect(measure, [measure, focused, viewport.width, viewport.height])

  const content = useMemo(
    () =>
      inScreen(
        <PaneViewportProvider viewport={viewport}>
          <BesideDivider drag={dividerDrag}>
            {pull ? <DrawerPullArea pull={pull}>{children}</DrawerPullArea> : children}
          </BesideDivider>
        </PaneViewportProvider>,
      ),
    [inScreen, viewport, dividerDrag, pull, children],
  )
  useLayoutEffect(() => {
    if (!frame) return
    publish({ key: activeKey, owner, frame, focused, ready, topInset, bottomInset, interactive, children: content })
  }, [publish, activeKey, owner, frame, focused, ready, topInset, bottomInset, interactive, content])
  useEffect(() => () => release(owner), [release, owner])

  useEffect(() => {
    const [hostRef, sessionRef] = (JSON.parse(activeKey) as string[]).map((id) => id.slice(0, 8))
    const state = { owner, focused, ready, interactive, topInset, bottomInset, measured: frame !== null, ...frame }
    log('debug', 'recovery', 'message history surface', { hostRef, sessionRef, ...state })
  }, [activeKey, owner, focused, ready, interactive, topInset, bottomInset, frame])

  return <View ref={place} onLayout={measure} pointerEvents="none" style={styles.fill} />
}

/** Draws what belongs above the messages, which themselves lie above the screen. */
export function MessageHistoryOverlay({ children, enabled = true }: { children: ReactNode; enabled?: boolean }) {
  return enabled ? <LiftedOverlay>{children}</LiftedOverlay> : children
}

function LiftedOverlay({ children }: { children: ReactNode }) {
  const { setOverlay, isSideChatParent } = useMessageHistories()
  const id = useId()
  const focused = useIsFocused()
  const inScreen = useScreenScope()
  const shown = isSideChatParent(useRoute().params) || focused
  const content = useResidentHomeListContextBridge(children)
  useLayoutEffect(() => {
    if (!shown) return
    setOverlay(
      id,
      inScreen(
        <View aria-hidden={!focused} pointerEvents={focused ? 'box-none' : 'none'} style={StyleSheet.absoluteFill}>
          {content}
        </View>,
      ),
    )
  }, [setOverlay, id, shown, focused, inScreen, content])
  useLayoutEffect(() => {
    if (shown) return () => setOverlay(id, null)
  }, [setOverlay, id, shown])
  return null
}

const styles = StyleSheet.create({ fill: { flex: 1 } })
