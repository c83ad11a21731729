/*
 * Turns a link into a session on a computer and draws its conversation, its waiting requests and
 * its composer. The outer component settles which computer is meant and stands the access gates
 * around the content, which is therefore drawn inside them. The content then builds one shared
 * state and gives it to the parts below through a context; the composer and the sends are worked
 * out beside it and passed on as props. Low windows, searching and selecting hide pieces of the
 * foot without unmounting them. While there are no messages, a separate overlay decides between a
 * word about emptiness and a sign of syncing.
 */
import { useLocalSearchParams } from 'expo-router'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { StyleSheet, TextInput, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useStore } from '@/lib/use-store'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { useMobileKeyboardState } from '@/ui/keyboard/keyboard-state'
import { EdgeFade } from '@/ui/motion/edge-fade'
import { drawerConversationTarget, switchDrawerSessionInPlace } from '@/ui/navigation/drawer-conversation'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import type { Destination } from '@/ui/navigation/task-list-destinations'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { ConversationPaneLayout } from '@/ui/panes/conversation-pane-layout'
import { RecentMessageHistories } from '@/ui/panes/recent-message-histories'
import { buildComposerTouchLayout } from '../composer/composer-layout'
import { ComposerKeyboardAvoidingView } from '../composer/dock/composer-frame'
import { EmptyMessages } from '../conversation-view/list/empty-messages'
import { useReadableWidth } from '../conversation-view/use-readable-width'
import { readableColumn } from '../conversation-view/view-layouts'
import { useFailedCreationReturnToEdit } from '../new-session/creation/use-failed-creation-return'
import { PendingRequests } from '../requests/pending-requests'
import { ResourceBackedSession } from '../resource-sessions/backed-session'
import { SessionResourceCards } from '../resource-sessions/session-resource-cards'
import { useShareSelectionActive } from '../share-image/selection/use-share-selection'
import { JoinedTaskGate } from '../shared-tasks/access/joined-task-gate'
import { rememberRecentTask } from '../store/lists/recent-tasks'
import { useSessionDeviceId } from '../store/use-session-store'
import { ComposerActivityStatus } from './activity/composer-activity-status'
import { ReadScheduleRuns } from './activity/read-schedule-runs'
import { useTaskAutoArchive } from './auto-archive/use-task-auto-archive'
import { SessionComposer } from './composer/session-composer'
import { useSessionComposer } from './composer/use-session-composer'
import { ZephynMakeSessionGate } from './entry/session-entry-gate'
import { SessionTransientNotice } from './notices/session-transient-notice'
import { SessionPromptRecommendation } from './recommendation/session-prompt-recommendation'
import { SessionHeader } from './session-header'
import { SessionMessages } from './session-messages'
import type { SessionPlace } from './session-place'
import { SessionScreenContext, type SessionScreenState, useSessionScreenState } from './session-screen-context'
import { SessionSheets } from './session-sheets'
import { SessionShareSelection } from './share-image/session-share-selection'
import { SideChatTaskBoundary } from './side-chats/side-chat-task-boundary'
import { SessionConnectionBanner } from './sync/session-connection-banner'
import { SessionSyncPlaceholder } from './sync/session-sync-placeholder'
import { SessionQueueNotice } from './tail/session-queue-notice'
import { SessionTail } from './tail/session-tail'
import { useSessionSends } from './use-session-sends'

/** One task, which the list beside it can turn into another one. */
export function SessionScreen() {
  const params = useLocalSearchParams<{ sessionId: string; deviceId: string; deviceName?: string }>()
  const { sessionId = '', deviceName = '' } = params
  // Not every link names the computer.
  const listedDeviceId = useSessionDeviceId(sessionId)
  // The link's own id wins, and an empty one counts as missing, which is why this is || and not
  // ??. A link without an id, for a session that the store lists on 'desk', gives 'desk'.
  const deviceId = params.deviceId || listedDeviceId || ''
  const { initialized } = useAuth()
  // The callback keeps its identity while its values stay the same. A computer that is found
  // later, or an account that becomes ready, makes a new one, so that the task can still be
  // remembered with the right id.
  useFocusEffect(
    useCallback(() => {
      // What is recent belongs to the account, so it must be known first.
      if (initialized) rememberRecentTask({ params: { deviceId, deviceName, sessionId } })
    }, [initialized, deviceId, deviceName, sessionId]),
  )
  // The key is made of the session and its computer. When the list puts another task in place, a
  // new key remounts everything below the gate: stores, open sheet and timers start afresh instead
  // of passing from one task to the next. The pane layout stands outside the key and stays
  // mounted.
  return (
    <ConversationPaneLayout currentSessionId={sessionId} aboveMessages turnTo={turnToSession}>
      <JoinedTaskGate key={recentTaskKey({ sessionId, deviceId })} {...{ sessionId, deviceId }}>
        <ZephynMakeSessionGate {...{ sessionId, deviceId }} ownsSessionSubscription>
          <SideChatTaskBoundary {...{ sessionId, deviceId }}>
            <SessionScreenContent {...{ sessionId, deviceId, deviceName }} />
          </SideChatTaskBoundary>
        </ZephynMakeSessionGate>
      </JoinedTaskGate>
    </ConversationPaneLayout>
  )
}

/**
 * The answer tells the layout whether the destination was a conversation: true after the switch,
 * false when there is no target, and then the navigation has not been touched. Being outside the
 * component, it is the same function at each draw.
 */
function turnToSession(destination: Destination, navigation: ScreenNavigation): boolean {
  const target = drawerConversationTarget(destination)
  if (target) switchDrawerSessionInPlace(navigation, target)
  return target !== null
}

/**
 * Height in points that must be left above the keyboard for the notices to stay. A window of 390
 * with a keyboard of 200 leaves 190 and counts as low; one of 844 with a keyboard of 336 leaves
 * 508 and does not.
 */
const LOWEST_WITH_NOTICES = 320

/** What was said, what waits for an answer, and where to write. */
function SessionScreenContent({ sessionId, deviceId, deviceName }: SessionPlace) {
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const window = useWindowDimensions()
  const { width, contentWidth, onLayout } = useReadableWidth()
  const { composerPaddingHorizontal } = buildComposerTouchLayout({ screenWidth: width })
  const column = readableColumn(contentWidth)
  // Above its keyboard, a lying phone has room for what is written in alone: the composer, which is a page, or an answer.
  const keyboard = useMobileKeyboardState()
  const isLow = keyboard.visible && window.height - keyboard.height < LOWEST_WITH_NOTICES
  const isSelecting = useShareSelectionActive(sessionId)
  // The composer is a page and not a native field, so a focused TextInput in a low window is taken
  // for an answer to a request. Then the requests keep the room and the composer goes; with no
  // such focus it is the other way round. In a window that is not low both are shown.
  const isAnswering = isLow && TextInput.State.currentlyFocusedInput() !== null
  // The shared state is memoized on this object. Without the memo each draw would make a new
  // place, hence a new context value, and all readers of the context would draw again.
  const place = useMemo(() => ({ sessionId, deviceId, deviceName }), [sessionId, deviceId, deviceName])
  const screen = useSessionScreenState(place)
  // The dress brings components, not elements. Their identity has to last between draws, since
  // React remounts what stands under a component type that has changed. Null means that the task's
  // own header, activity and requests are used.
  const { dress } = screen
  // Picks out a boolean, so that a change from the menu to the model sheet leaves it false.
  // Reading the whole sheet here would tie the entire screen to each sheet that opens.
  const isSearching = useStore(screen.sheet, (open) => open?.kind === 'search')
  const composer = useSessionComposer(screen)
  useFailedCreationReturnToEdit(sessionId, composer.isSending)
  // The composer comes before the sends, because they need its way to begin editing a queued
  // message and the id of the one being edited. That id is null while nothing is edited.
  const { queueEdit } = composer
  const editingClientId = queueEdit.edit?.message.clientId ?? null
  const sends = useSessionSends({ ...screen, beginQueueEdit: queueEdit.begin, editingClientId })
  // Shared by the foot and the share selection, which keep the same edges when selecting takes the
  // foot away. The bottom inset is added here, so neither needs to allow for it again.
  const footPadding = { paddingHorizontal: composerPaddingHorizontal, paddingBottom: insets.bottom + spacing.sm }
  return (
    <SessionScreenContext value={screen}>
      <ComposerKeyboardAvoidingView style={[styles.screen, { paddingTop: insets.top }]} testID="session.screen">
        {dress ? <dress.Header /> : <SessionHeader />}
        <SessionConnectionBanner />
        <View style={styles.conversation} onLayout={onLayout}>
          {/* Mounted at once: what the phone has kept of a conversation is read there. */}
          <RecentMessageHistories activeKey={recentTaskKey(place)}>
            <SessionMessages screen={screen} pending={sends.items} pendingActions={sends.actions} composer={composer} />
            <NothingToShow screen={screen} hasPending={sends.items.length > 0} />
            <EdgeFade />
            <SessionScreenContext value={screen}>
              <SessionTransientNotice />
            </SessionScreenContext>
          </RecentMessageHistories>
        </View>
        <View style={[column, styles.foot, footPadding, isSelecting && styles.away, isSearching && styles.covered]}>
          {/* Hidden, not gone: they remember what the user has put away, and what is on its way. */}
          <View style={isLow && styles.away}>
            <SessionTail />
            {dress ? (
              <dress.Activity isAwaited={sends.isAgentAwaited} />
            ) : (
              <ComposerActivityStatus
                deviceId={deviceId}
                sessionId={sessionId}
                isAwaited={sends.isAgentAwaited}
                sending={sends.sending}
              />
            )}
            <SessionQueueNotice queue={sends.queue} busy={sends.isQueueBusy} />
            <SessionResourceCards />
          </View>
          <View style={isLow && !isAnswering ? styles.away : styles.requests}>
            {dress ? <dress.Requests {...place} /> : <PendingRequests deviceId={deviceId} sessionId={sessionId} />}
          </View>
          <View style={isLow && styles.away}>
            <SessionPromptRecommendation composer={composer} />
          </View>
          <View style={isAnswering && styles.away}>
            <SessionComposer composer={composer} onStop={sends.queue.stop} />
          </View>
        </View>
        <SessionShareSelection style={[column, footPadding]} />
        <SessionSheets />
        <TaskAutoArchive />
        <ResourceBackedSession />
        <ReadScheduleRuns />
      </ComposerKeyboardAvoidingView>
    </SessionScreenContext>
  )
}

/** Apart, so that what it follows does not draw the screen again. */
function TaskAutoArchive(): null {
  useTaskAutoArchive()
  return null
}

/** What the phone has kept of a conversation is there sooner: nothing flashes up before it. */
const KEPT_COPY_MS = 500

/** Stands in the conversation's place while that is empty. It looks for itself: the screen is not drawn again for it. */
function NothingToShow({ screen, hasPending }: { screen: SessionScreenState; hasPending: boolean }) {
  const { session, sync, conversation } = screen
  // Null, before anything has been shown, and an empty list both count as no items. The result
  // changes only between none and some, not with each message that arrives.
  const hasItems = useStore(conversation, (shown) => !!shown?.items.length)
  const isIncomplete = useStore(conversation, (shown) => shown?.isIncomplete === true)
  const [isLate, setLate] = useState(false)
  // Runs once per mount and is not set back: after half a second the placeholder may appear at
  // once whenever it is needed. Clearing the timer keeps it from setting state after the task has
  // been left.
  useEffect(() => {
    const timer = setTimeout(() => setLate(true), KEPT_COPY_MS)
    return () => clearTimeout(timer)
  }, [])
  // A computer that was shut to phones takes its tasks along: nobody knows any more what they hold.
  const isEmpty = session !== null && sync.isHistoryLoaded && !isIncomplete
  // Items or pending messages hide this, unless the conversation is incomplete. With the history
  // loaded and nothing in it, the empty view comes without delay. Everything else waits for the
  // timer: an incomplete conversation gives null at 200 ms and the loading placeholder after 500
  // ms, and so does a session that the phone does not know yet, whose placeholder loads only while
  // a sync runs.
  if ((!isIncomplete && (hasItems || hasPending)) || !(isEmpty || isLate)) return null
  // Lies over the whole conversation, and box-none lets touches beside its content through to the
  // messages below.
  return (
    <View
      pointerEvents="box-none"
      style={[StyleSheet.absoluteFill, { alignItems: 'center', justifyContent: 'center' }]}
    >
      {isEmpty ? (
        <EmptyMessages />
      ) : (
        <SessionSyncPlaceholder
          loading={sync.isSyncing || isIncomplete}
          onSync={() => void sync.request({ reason: 'manual' })}
        />
      )}
    </View>
  )
}

/**
 * React Native views do not shrink by themselves, so both the foot and the requests in it say that
 * they may. The const assertion keeps values such as 'none' literal, as the style types demand.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    conversation: { flex: 1 },
    foot: { flexShrink: 1 },
    // In a low window they give way to the composer.
    requests: { flexShrink: 1 },
    away: { display: 'none' },
    // Its room stays: the messages do not move under the search.
    covered: { opacity: 0 },
  }) as const
