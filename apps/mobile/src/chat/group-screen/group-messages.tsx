/*
 * Shows the messages of one lane, which is the whole group or a single thread, in the general
 * message list. Stored and pending messages become timeline rows, followed by a row for a waiting
 * plan and one for work in progress. Two effects run beside the drawing: one loads older pages
 * while a wanted message is missing, the other reports messages as read once the end is visible.
 * Both take the newest chat functions from the chat store at the moment they call them.
 */
import { useIsFocused } from 'expo-router'
import { type Ref, useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useAuth } from '@/auth/auth-context'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { markRemoteResourceRead } from '@/resources/remote-resource-snapshot'
import type { MessageRenderItem } from '@/sessions/conversation/items/render-items'
import { type MessageListHandle, MessageRenderer } from '@/sessions/conversation-view/message-renderer'
import { useReadableWidth } from '@/sessions/conversation-view/use-readable-width'
import { messageReadingPosition } from '@/sessions/store/messages/reading-positions'
import { isBotGroupCapabilityNoticeCode } from '../cards/notices'
import { botGroupPlanFollowUp } from '../plans/plan-rules'
import { BotGroupWorkArea, shownSpeakers } from '../work/work-area'
import { useGroup, useGroupChat, useGroupScreen } from './group-screen-context'
import { createRowCache, groupTimeline, readableMessageIds } from './timeline'
import { PlanFollowUp, TimelineRow } from './timeline-row'
import type { GroupActions } from './use-group-actions'

interface MessagesProps {
  actions: GroupActions
  /** The message to bring before the reader. */
  focusId: string | null
  ref?: Ref<MessageListHandle>
}

/** The talk of the group in the same list as every conversation. */
export function GroupMessages({ actions, focusId, ref }: MessagesProps) {
  const { place } = useGroupScreen()
  const { contentWidth, onLayout } = useReadableWidth()
  const items = useTimelineItems(actions)
  const loadOlder = useGroupChat((chat) => chat.loadOlder)
  const loadingOlder = useGroupChat((chat) => chat.loadingOlder)
  // Rows carry the message id as their key. Until the wanted row exists the search gets the id and
  // the list gets null; once it is there, the two change places.
  const isFocusThere = items.some(({ key }) => key === focusId)
  useSearchBack(isFocusThere ? null : focusId)
  const isRunning = useGroup(({ round }) => round.status === 'running')
  const [isEndShown, setEndShown] = useState(false)
  useReadMarks(isEndShown)
  const { deviceId, groupId, threadRootId } = place
  // Names the lane for the scroll reset. Group g1 on computer d1 gives "group:d1:g1:", while
  // thread t1 of the chat service gives "group::g1:t1". The empty parts stay in, so that a missing
  // computer cannot be mistaken for a missing thread.
  const scope = ['group', deviceId, groupId, threadRootId].join(':')
  const position = useMemo(
    () => messageReadingPosition(`group:${deviceId}`, `${groupId}:${threadRootId}`),
    [deviceId, groupId, threadRootId],
  )
  return (
    <View style={{ flex: 1 }} onLayout={onLayout}>
      <MessageRenderer
        ref={ref}
        actions={useMemo(
          () => ({ screenWidth: contentWidth, remoteDeviceId: deviceId, isSessionStreaming: isRunning }),
          [contentWidth, deviceId, isRunning],
        )}
        bottomOverlayHeight={0}
        hasOlderMessages={loadOlder !== undefined}
        items={items}
        loadingOlder={loadingOlder}
        onEndShown={setEndShown}
        onLoadEarlier={loadOlder}
        position={position}
        progressKey={items[0]?.key ?? null}
        remoteDeviceId={deviceId}
        scrollResetKey={scope}
        shownItemKey={isFocusThere ? focusId : null}
      />
    </View>
  )
}

/** So many pages back a message is looked for that somebody wants to see. */
const SEARCHED_PAGES = 20

/** Reads further back until the message is there. */
function useSearchBack(missingId: string | null): void {
  const { chat } = useGroupScreen()
  // The cleanup ends a running search when the id changes, when the message turns up, or when the
  // list goes away. A page already asked for still arrives; only the next turn of the loop is
  // stopped.
  useEffect(() => {
    let isOver = false
    const search = async () => {
      for (let page = 0; page < SEARCHED_PAGES && !isOver; page++) {
        // Read anew for every page, because each drawing of the screen puts a new chat into the
        // store. A missing loadOlder means there is nothing further back, and the search ends
        // before its limit of 20 pages.
        const { loadOlder } = chat.get()
        if (!loadOlder) return
        await loadOlder()
      }
    }
    // A page that fails to load ends the search quietly, and the reader stays where they are.
    if (missingId) search().catch(() => undefined)
    return () => {
      isOver = true
    }
  }, [missingId, chat])
}

/** Rows keep their identity while they say the same: one that arrives costs only itself. */
function useTimelineItems(actions: GroupActions): readonly MessageRenderItem[] {
  const { place, group } = useGroupScreen()
  const data = useStore(group)
  const pending = useGroupChat((chat) => chat.pending)
  // Made once per mounted list through the state initializer. A cache made at each drawing would
  // forget its rows and build every element again.
  const [cached] = useState(() =>
    createRowCache((row): MessageRenderItem => ({ type: 'drawn', key: row.key, row: <TimelineRow row={row} /> })),
  )
  const { threadRootId } = place
  const said = useMemo(() => cached(groupTimeline(data, pending, threadRootId)), [cached, data, pending, threadRootId])
  // The last plan in the list that still has a follow-up, and only in the main lane. Its id is
  // part of the row key, so another plan gets a row of its own.
  const waitingPlanId = threadRootId ? undefined : data.plans?.findLast((plan) => botGroupPlanFollowUp(plan))?.id
  // Only whether anybody is shown as working matters to the list; who it is, the Work row finds
  // out for itself.
  const isWorking = !threadRootId && shownSpeakers(data).length > 0
  // biome-ignore lint/correctness/useExhaustiveDependencies: what can be done stays the same, only its state changes
  return useMemo(() => {
    const followUp = waitingPlanId && <PlanFollowUp planId={waitingPlanId} />
    return [
      ...said,
      ...(followUp
        ? [{ type: 'drawn', key: `follow-up:${waitingPlanId}`, row: followUp, isAside: true } as const]
        : []),
      ...(isWorking ? [{ type: 'drawn', key: 'work', row: <Work actions={actions} />, isAside: true } as const] : []),
    ]
  }, [said, waitingPlanId, isWorking, actions.isStopping])
}

/**
 * Follows the group and the connection by itself, since the memoized list that holds it does not
 * depend on them directly. Only the actions come from outside, which is why a change of isStopping
 * has to rebuild the list.
 */
function Work({ actions }: { actions: GroupActions }) {
  const { place, group, identityFor } = useGroupScreen()
  const online = useGroupChat((chat) => chat.online)
  return (
    <BotGroupWorkArea
      group={useStore(group)}
      deviceId={place.deviceId}
      {...{ online, identityFor }}
      onStop={(scope) => void actions.stop(scope)}
      stopping={actions.isStopping}
      onError={actions.setError}
    />
  )
}

/** Who has the newest message before them has read it all. */
function useReadMarks(isEndShown: boolean): void {
  const { place, group, chat } = useGroupScreen()
  const { user } = useAuth()
  const userId = user?.id ?? ''
  const data = useStore(group)
  const isActive = useStore(appState) === 'active'
  // All three must hold: this screen is in front, the app is active, and the end of the list is
  // visible.
  const isReading = useIsFocused() && isActive && isEndShown
  // A computer that was away has not heard of it: it is told again.
  const isHeard = useGroupChat(({ server, online }) => server || online)
  const told = useRef('')
  const tell = useCallback(() => {
    const ids = readableMessageIds(data, place.threadRootId, isBotGroupCapabilityNoticeCode)
    const newest = ids.at(-1)
    // The connection is part of the news. Message m7 seen while the computer is away is noted as
    // "m7:false"; when it comes back the text becomes "m7:true" and the same message is reported
    // once more.
    const news = `${newest}:${isHeard}`
    if (!newest || told.current === news) return
    told.current = news
    const { server, markRead } = chat.get()
    if (!server) {
      const seen = new Set(ids)
      // The time of the newest readable message, so readable ones made at 100 and 250 give 250.
      // The leading 0 covers the case where none match; Math.max without arguments would give
      // -Infinity.
      const at = Math.max(0, ...data.messages.filter(({ id }) => seen.has(id)).map(({ createdAt }) => createdAt))
      if (at > 0) void markRemoteResourceRead(userId, place.deviceId, place.groupId, at)
    }
    void markRead(ids)
  }, [data, place, chat, userId, isHeard])
  // Since tell is a new function whenever the group data changes, this also runs for messages that
  // arrive while somebody is reading. The noted news keeps it from reporting the same state twice.
  useEffect(() => {
    if (isReading) tell()
  }, [isReading, tell])
}
