/*
 * Turns the route into a group screen and holds the state its parts share. The route parameters
 * become a place, the place opens a chat, and once that chat is ready the conversation puts one
 * record into the context for header, messages, composer and sheets. Chat and group travel in that
 * record as stores, so it can stay the same object while their contents change. Locating a
 * message, opening a thread and sending all pass through here, because this is where the handle of
 * the list and the navigation are.
 */
import { useLocalSearchParams, useNavigation } from 'expo-router'
import { useCallback, useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import type { BotGroupChatData, BotGroupMember, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { createStore } from '@/lib/store'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { buildComposerTouchLayout } from '@/sessions/composer/composer-layout'
import { ComposerKeyboardAvoidingView } from '@/sessions/composer/dock/composer-frame'
import type { MessageListHandle } from '@/sessions/conversation-view/message-renderer'
import { buildMobileReadableViewportLayout, readableColumn } from '@/sessions/conversation-view/view-layouts'
import { useShareSelectionActive } from '@/sessions/share-image/selection/use-share-selection'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { EdgeFade } from '@/ui/motion/edge-fade'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { usePaneViewport } from '@/ui/window/pane-viewport'
import { BotGroupMentionIdentity } from '../cards/mention-identity'
import { BotGroupComposer } from '../composer/bot-group-composer'
import { BotGroupPaneLayout } from '../conversation/bot-group-pane-layout'
import type { BotGroupMentionContext } from '../conversation/group-mentions'
import { groupIdentities } from '../faces/group-identities'
import { useBotGroupChat } from '../group-chat/use-bot-group-chat'
import type { MissedMention } from '../mask/mask-records'
import { GroupMaskCatchupSheet, GroupMaskSettingsSheet, GroupMaskStatus } from '../mask/mask-sheets'
import { useGroupPersonalMask } from '../mask/use-group-personal-mask'
import type { BotGroupChat } from '../server-group/bot-group-chat'
import { GroupSheets } from '../settings/group-sheets'
import { TopicShare } from '../share-topic/topic-share'
import { GroupHeader } from './group-header'
import { GroupMessages } from './group-messages'
import { botGroupRouteKey, groupRouteParam } from './group-route'
import {
  type GroupPlace,
  GroupScreenContext,
  type GroupScreenState,
  useFollowable,
  useGroupScreen,
} from './group-screen-context'
import { GroupNotThere } from './not-there'
import { UnsupportedRemoteThread } from './unsupported-thread'
import { useBackToGroup } from './use-back-to-group'
import { useGroupActions } from './use-group-actions'

/** A group of people and bots, or one thread of it. Another group or account is another screen. */
export function BotGroupChatRoute() {
  const params = useLocalSearchParams()
  const { accountGeneration } = useAuth()
  // The computer's name and the message id stay out of the key below. A renamed computer or
  // another message to show therefore updates the open screen, while another computer, group or
  // thread mounts a new one.
  const place = {
    deviceId: groupRouteParam(params.deviceId),
    deviceName: groupRouteParam(params.deviceName),
    groupId: groupRouteParam(params.groupId),
    threadRootId: groupRouteParam(params.threadRootId),
  }
  return (
    <BotGroupPaneLayout>
      <BotGroupChatScreen
        key={`${accountGeneration}:${botGroupRouteKey(place)}`}
        {...place}
        messageId={groupRouteParam(params.messageId)}
      />
    </BotGroupPaneLayout>
  )
}

export function BotGroupChatScreen({ messageId, ...given }: GroupPlace & { messageId: string }) {
  const { deviceId, deviceName, groupId, threadRootId } = given
  // The route builds a new object at each drawing. Taking it apart and memoizing it by its four
  // texts keeps one place as long as they are equal; the shared record depends on that identity.
  const place = useMemo(
    () => ({ deviceId, deviceName, groupId, threadRootId }),
    [deviceId, deviceName, groupId, threadRootId],
  )
  // Only the chat service keeps threads.
  if (threadRootId && deviceId) return <UnsupportedRemoteThread place={place} />
  return <BotGroupChatContent place={place} messageId={messageId} />
}

function BotGroupChatContent({ place, messageId }: { place: GroupPlace; messageId: string }) {
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const back = useGuardedBack()
  const navigation = useNavigation()
  /** After something that took its time: the user may be elsewhere by now. */
  const leave = () => {
    // The back button calls back directly. This check is for leaving after a finished action,
    // where going back without it could close a screen the user has opened in the meantime.
    if (navigation.isFocused()) back()
  }
  // An empty thread id stands for the whole group in a place, but the chat expects undefined
  // there.
  const chat = useBotGroupChat(place.deviceId, place.groupId, place.threadRootId || undefined)
  const { state } = chat
  return (
    <ComposerKeyboardAvoidingView style={[styles.screen, { paddingTop: insets.top }]} testID="botGroup.screen">
      {state.kind === 'ready' ? (
        <GroupConversation {...{ chat, place, messageId }} group={state.group} onBack={back} onLeave={leave} />
      ) : (
        <GroupNotThere {...{ chat, place }} onBack={back} />
      )}
    </ComposerKeyboardAvoidingView>
  )
}

interface ConversationProps {
  chat: BotGroupChat
  /**
   * The group out of the chat's ready state. It is handed over separately, so that nothing below
   * has to check the state again.
   */
  group: BotGroupChatData
  place: GroupPlace
  messageId: string
  onBack(): void
  /** The group is no longer the user's, or they took it off their list. */
  onLeave(): void
}

function GroupConversation({ chat, group, place, messageId, onBack, onLeave }: ConversationProps) {
  const styles = useThemedStyles(createStyles)
  const insets = useSafeAreaInsets()
  const { width, height } = usePaneViewport()
  const { contentWidth } = buildMobileReadableViewportLayout({ screenWidth: width, screenHeight: height })
  const { composerPaddingHorizontal } = buildComposerTouchLayout({ screenWidth: width })
  // Reaches into the list for two movements that are not state: showing a row and going to the
  // end.
  const list = useRef<MessageListHandle>(null)
  // An empty message id from the route becomes null, which means that no message is sought.
  const [focusId, setFocusId] = useState<string | null>(messageId || null)
  const [askedId, setAskedId] = useState(messageId)
  // Compares with the id of the last drawing and sets state while drawing, so the new focus is
  // there before anything is shown. Going from "m1" to "m2" moves the focus once; askedId is then
  // equal and the condition no longer holds.
  if (askedId !== messageId) {
    // The way back from a thread may lead to another message of a group that is open already.
    setAskedId(messageId)
    // A route without a message leaves the present focus alone instead of clearing it.
    if (messageId) setFocusId(messageId)
  }
  // Quote and sharing flag are stores made once, not plain state. Setting them draws only the
  // parts that follow them and leaves the shared record as it is.
  const [quoted] = useState(() => createStore<BotGroupMessage | null>(null))
  const [isSharing] = useState(() => createStore(false))
  // The member whose card is open after a mention was pressed; null closes it.
  const [called, setCalled] = useState<BotGroupMember | null>(null)
  const [showsSettings, setShowsSettings] = useState(false)
  const [showsMask, setShowsMask] = useState(false)
  // Holds the chat of the latest drawing in a store that itself never changes. Callbacks that read
  // it with get() find the current functions without being made anew.
  const chatStore = useFollowable(chat)
  const actions = useGroupActions({
    chat: chatStore,
    quoted,
    isInThread: place.threadRootId !== '',
    leaveScreen: onLeave,
  })
  const screen = useScreenState({
    ...{ place, quoted, isSharing, actions, chat: chatStore, group: useFollowable(group), members: group.members },
    ...{ serverBacked: group.serverBacked === true, showMember: setCalled },
    locate: (id) => {
      // For a message that is not loaded yet this is what counts: the list receives the id and
      // reads back until the row exists. Setting the id that is already set changes nothing, and
      // then only the direct call to showRow moves the list.
      setFocusId(id)
      // Somebody may have scrolled on since they were led there.
      list.current?.showRow(id)
    },
  })
  // Goes to the end only after sending has succeeded. A failure leaves the list where it is and
  // passes on to the composer, which called this.
  const send: typeof actions.send = async (input) => {
    await actions.send(input)
    list.current?.toEnd()
  }
  // While messages are ticked the composer is hidden but stays mounted, so what it holds in its
  // own state is still there afterwards.
  const isTicking = useShareSelectionActive(screen.shareScope)
  return (
    <GroupScreenContext value={screen}>
      <GroupHeader onBack={onBack} onOpenSettings={() => setShowsSettings(true)} />
      <View style={{ flex: 1 }}>
        <GroupMessages ref={list} actions={actions} focusId={focusId} />
        <EdgeFade />
      </View>
      <View
        style={[
          readableColumn(contentWidth),
          { paddingHorizontal: composerPaddingHorizontal, paddingBottom: insets.bottom + spacing.sm },
        ]}
      >
        {actions.error ? (
          <ErrorNotice
            message={actions.error}
            onDismiss={() => actions.setError(null)}
            style={styles.error}
            testID="botGroup.error"
          />
        ) : null}
        <PersonalMask showsSettings={showsMask} onCloseSettings={() => setShowsMask(false)} />
        <TopicShare />
        <View style={isTicking && { display: 'none' }}>
          <BotGroupComposer onSend={send} />
        </View>
      </View>
      <BotGroupMentionIdentity member={called} deviceId={place.deviceId} onClose={() => setCalled(null)} />
      <GroupSheets
        visible={showsSettings}
        onClose={() => setShowsSettings(false)}
        onHide={actions.removeFromList}
        leaveScreen={onLeave}
        onMask={() => setShowsMask(true)}
      />
    </GroupScreenContext>
  )
}

/** The companion that answers for the user here. */
function PersonalMask({ showsSettings, onCloseSettings }: { showsSettings: boolean; onCloseSettings(): void }) {
  const { locate, openThread } = useGroupScreen()
  // Read once here and given to the status line and both sheets, so that all three show the same
  // mask.
  const mask = useGroupPersonalMask()
  const [isOpen, setOpen] = useState(false)
  // Closes the sheet first, as the message would otherwise appear behind it. A mention in a thread
  // needs another screen, whereas one in the main talk only needs the list to move.
  const find = ({ messageId, threadRootId }: MissedMention) => {
    setOpen(false)
    if (threadRootId) openThread(threadRootId, messageId)
    else locate(messageId)
  }
  return (
    <>
      <GroupMaskStatus mask={mask} onPress={() => setOpen(true)} />
      <MountOnFirstOpen open={isOpen}>
        {() => <GroupMaskCatchupSheet mask={mask} visible={isOpen} onClose={() => setOpen(false)} onLocate={find} />}
      </MountOnFirstOpen>
      <MountOnFirstOpen open={showsSettings}>
        {() => <GroupMaskSettingsSheet mask={mask} visible={showsSettings} onClose={onCloseSettings} />}
      </MountOnFirstOpen>
    </>
  )
}

/**
 * Takes over the parts that go into the shared record unchanged, and adds what the rest of the
 * record is worked out from.
 */
interface StateOptions extends Pick<GroupScreenState, 'place' | 'quoted' | 'isSharing' | 'chat' | 'group' | 'locate'> {
  actions: ReturnType<typeof useGroupActions>
  members: readonly BotGroupMember[]
  serverBacked: boolean
  showMember(member: BotGroupMember): void
}

/** What the rows share; another record only when somebody came, left or is called otherwise. */
function useScreenState(options: StateOptions): GroupScreenState {
  const { place, quoted, isSharing, chat, group, members, serverBacked, actions } = options
  const { t } = useTranslation()
  const push = useGuardedPush()
  const backToGroup = useBackToGroup()
  // The conversation writes this function anew at each drawing, and the memo below depends on it.
  // Both callbacks therefore go through useSteadyCallback before they enter the record.
  const locate = useSteadyCallback(options.locate)
  const showMember = useSteadyCallback((botId: string) => {
    // Searches the members of today by id, not the copy inside the record. Somebody who has left
    // in the meantime is not found, and the press does nothing.
    const member = members.find((one) => one.botId === botId)
    if (member) options.showMember(member)
  })
  const { deviceId, deviceName, groupId, threadRootId } = place
  const openThread = useCallback(
    (rootId: string, messageId?: string) => {
      // Empty ids are left out instead of being sent as empty texts. From thread t1, a call with
      // "" and "m5" gives the group and "m5" but no threadRootId. That call tries the way back
      // first, and pushes a new screen only if backToGroup reports that it did not go.
      const params = {
        groupId,
        deviceId,
        deviceName,
        ...(rootId && { threadRootId: rootId }),
        ...(messageId && { messageId }),
      }
      // From a thread the way to the group leads back, not deeper.
      if (threadRootId && !rootId && backToGroup(params)) return
      push({ pathname: '/companions/groups/[groupId]', params })
    },
    [push, backToGroup, groupId, deviceId, deviceName, threadRootId],
  )
  // Compares the members by what they say. A new array with the same contents gives the same text,
  // so the record and the rows that read it are left alone; a changed name gives another text and
  // a new record.
  const membersText = JSON.stringify(members)
  const { report, planCommand, runPlanCommand } = actions
  return useMemo(() => {
    // Read back from the text, not taken from the members outside, so that what is used here and
    // what the memo depends on cannot drift apart.
    const known = JSON.parse(membersText) as BotGroupMember[]
    const allLabels = [t('groupChat.composer.everyone')]
    const allBotsLabels = [t('groupChat.composer.allBots')]
    // The labels are a flat list of all names that may be called: three places per member, then
    // the two group calls. A member with only the name "Ada" gives "Ada", "", "", so whoever uses
    // the labels has to expect empty ones.
    const mentionContext: BotGroupMentionContext = {
      ...{ members: known, serverBacked, allLabels, allBotsLabels },
      labels: [
        ...known.flatMap(({ name, nickname, displayName }) => [name, nickname ?? '', displayName ?? '']),
        ...allLabels,
        ...allBotsLabels,
      ],
      // Passes on only the id, because the member known here may be older than the one the screen
      // has now.
      onPress: (member) => showMember(member.botId),
    }
    return {
      ...{ place, quoted, isSharing, chat, group, mentionContext, locate, openThread },
      ...{ report, planCommand, runPlanCommand },
      shareScope: `group:${botGroupRouteKey(place)}`,
      identityFor: groupIdentities(known),
    }
  }, [
    membersText,
    serverBacked,
    t,
    place,
    quoted,
    isSharing,
    chat,
    group,
    locate,
    showMember,
    openThread,
    report,
    planCommand,
    runPlanCommand,
  ])
}

const createStyles = (colors: Palette) =>
  ({ screen: { flex: 1, backgroundColor: colors.surface }, error: { marginBottom: spacing.sm } }) as const
