/*
 * Holds the message views that are published through its context and draws them in a layer above
 * the stack, so they stay mounted while the screens below change. Publishing, releasing and
 * setting overlays all write to state here; each render prunes the views to the recent tasks, and
 * the route decides which of the rest are focused or visible. RetainedView puts each one at the
 * frame its entry reports and passes its focus on to subscriptions, animations and touches.
 */
import { useGlobalSearchParams, useSegments } from 'expo-router'
import { memo, type ReactNode, useCallback, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import { StyleSheet, View } from 'react-native'
import { hiddenContentStyle } from '@/platform/views/hidden-content'
import { getRecentTasks, subscribeRecentTasks } from '@/sessions/store/lists/recent-tasks'
import { RemoteSessionStoreSubscriptionGate } from '@/sessions/store/subscription-gate'
import { useTheme } from '@/theme/theme-provider'
import { AnimationVisibilityProvider } from '@/ui/motion/looping-animation'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import {
  type MessageHistories,
  MessageHistoriesContext,
  MessageHistoryActive,
  MessageHistoryPositioning,
} from '@/ui/panes/recent-message-histories'
import {
  type MessageHistoryEntry,
  pruneViews,
  publishView,
  type RetainedViews,
  releaseViews,
  visiblePart,
} from '@/ui/panes/retained-views'
import type { ViewRef } from '@/ui/view-ref'

const NONE: RetainedViews = new Map()

/** Keeps the messages of the conversations opened last mounted above the stack, and shows those of the one in front. */
export function RecentMessageHistoriesProvider({ children }: { children: ReactNode }) {
  const host = useRef<ViewRef>(null)
  const [published, setPublished] = useState(NONE)
  const [overlays, setOverlays] = useState<ReadonlyMap<string, ReactNode>>(new Map())
  const recent = useSyncExternalStore(subscribeRecentTasks, getRecentTasks, getRecentTasks)
  const keys = useMemo(() => new Set(recent.map(({ params }) => recentTaskKey(params))), [recent])
  const views = useMemo(() => pruneViews(published, keys), [published, keys])
  // Setting state while rendering makes React run this component again before its children. The
  // repetition ends only if pruneViews returns the very map it was given when there is nothing to
  // drop.
  if (views !== published) setPublished(views)

  const [group, route] = useSegments() as string[]
  const onSessionRoute = group === 'sessions' && route === '[sessionId]'
  const params = useGlobalSearchParams()
  const { sideChat, sideChatParentId: sessionId, deviceId } = params
  // A side chat names its parent in the route: sideChat '1' with sideChatParentId 's1' gives the
  // key of session 's1' on the same device. Any other sideChat value, or no parent id, gives null.
  const parentKey = sideChat === '1' && sessionId ? recentTaskKey({ deviceId, sessionId }) : null

  const isSideChatParent = useCallback(
    (screen: object | undefined) => parentKey !== null && recentTaskKey(screen) === parentKey,
    [parentKey],
  )
  // The setters use updater functions, so several publications in one batch build on each other.
  // The value changes only with parentKey, so publishing a view does not by itself render the
  // readers of this context again.
  const value = useMemo<MessageHistories>(
    () => ({
      host,
      publish: (entry) => setPublished((current) => publishView(current, entry)),
      release: (owner) => setPublished((current) => releaseViews(current, owner)),
      setOverlay: (id, content) =>
        setOverlays((current) => {
          // The map is copied because React compares state by identity and would miss a change
          // made in place. Null content removes an overlay; setting an id that exists keeps its
          // place in the order.
          const next = new Map(current)
          if (content === null) next.delete(id)
          else next.set(id, content)
          return next
        }),
      isSideChatParent,
    }),
    [isSideChatParent],
  )
  return (
    <MessageHistoriesContext.Provider value={value}>
      <View ref={host} style={styles.fill}>
        {children}
        {[...views.values()].map((view) => (
          <RetainedView
            key={view.key}
            view={view}
            focused={onSessionRoute && view.focused}
            visible={onSessionRoute && (view.focused || view.key === parentKey)}
          />
        ))}
        {onSessionRoute
          ? [...overlays].map(([id, content]) => (
              <View key={id} pointerEvents="box-none" style={[StyleSheet.absoluteFill, styles.overlay]}>
                {content}
              </View>
            ))
          : null}
      </View>
    </MessageHistoriesContext.Provider>
  )
}

interface RetainedViewProps {
  view: MessageHistoryEntry
  focused: boolean
  /**
   * Also true for the parent of an open side chat, which stays drawn but is not focused and takes
   * no touches.
   */
  visible: boolean
}

/**
 * With memo, a change to one entry leaves the other views undrawn as long as their entries and
 * flags are the same.
 */
const RetainedView = memo(function RetainedView({ view, focused, visible }: RetainedViewProps) {
  const { colors } = useTheme()
  // Focus alone is not enough: the messages count as active only once their entry is ready as
  // well.
  const active = focused && view.ready
  // The outer box is cut to the visible part while the inner one keeps the full frame and is
  // shifted to match. With the frame's top at 100 and the clip's at 160, the margin is -60: the
  // messages stay where they were and their first 60 points are cut off.
  const clip = visiblePart(view)
  const { width, height } = view.frame
  return (
    <View
      aria-hidden={!focused}
      pointerEvents={focused && view.interactive ? 'auto' : 'none'}
      style={[styles.view, { backgroundColor: colors.surface }, clip, !visible && hiddenContentStyle]}
    >
      <View style={{ width, height, marginTop: view.frame.top - clip.top }}>
        <RemoteSessionStoreSubscriptionGate enabled={focused}>
          <AnimationVisibilityProvider visible={focused}>
            <MessageHistoryPositioning.Provider value={active}>
              <MessageHistoryActive.Provider value={active}>{view.children}</MessageHistoryActive.Provider>
            </MessageHistoryPositioning.Provider>
          </AnimationVisibilityProvider>
        </RemoteSessionStoreSubscriptionGate>
      </View>
    </View>
  )
})

/**
 * Overlays at 40 lie above the retained views at 1, so they are not covered by the messages.
 */
const styles = StyleSheet.create({
  fill: { flex: 1 },
  view: { position: 'absolute', zIndex: 1, overflow: 'hidden' },
  overlay: { zIndex: 40 },
})
