/*
 * Draws the history of a session with the pending inputs added to it, and connects its rows to
 * what can be done with them. Hooks supply data and handlers, which come together in `items` and
 * `actions`; `draw` hands both to the MessageRenderer, directly or from within a `dress`. `said`
 * is the history alone, and focus and progress go by it, while `items` also holds what is pending.
 * A file path set as chipTarget goes to the menu sheet, and payloads open in the viewer; both are
 * drawn beside the list.
 */
import { useLocalSearchParams } from 'expo-router'
import { useMemo, useState } from 'react'
import { Keyboard, View } from 'react-native'
import { shareRemoteFile } from '@/files/transfers/share-remote-file'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import { useStore } from '@/lib/use-store'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { useMessageHistoryActive, useMessageHistoryPositioning } from '@/ui/panes/recent-message-histories'
import { collectMobileMessageGalleryImages } from '../conversation/messages/gallery-images'
import { MessageRenderer } from '../conversation-view/message-renderer'
import { usePayloadViewer } from '../conversation-view/payload/use-payload-viewer'
import type { MessageRowActions } from '../conversation-view/row-actions'
import { useReadableWidth } from '../conversation-view/use-readable-width'
import type { PendingSendItem } from '../outbox/pending/pending-send-item'
import { appendPendingSendItems } from '../outbox/pending/pending-send-items'
import type { PendingSendActions } from '../outbox/pending/use-pending-send-actions'
import { ChatFilePathContext, type ChatPathTarget } from '../rich-text/links/chat-file-path-context'
import { shareSelectionStore } from '../share-image/selection/share-selection'
import { messageReadingPosition } from '../store/messages/reading-positions'
import { useSessionInputProjection } from '../store/use-session-store'
import { useOpenTeamWorker } from '../team/use-open-team-worker'
import { MessageTextActions } from './composer/message-text-actions'
import { useMessageHandlers } from './composer/use-message-handlers'
import type { SessionComposerState } from './composer/use-session-composer'
import { ChatFileChipMenuSheet } from './files/chat-file-chip-menu-sheet'
import { mentionChatPath } from './files/mention-path'
import { useCopyMessageLink } from './links/use-copy-message-link'
import { useMessageOrigins } from './links/use-message-origins'
import { useSessionLinks } from './links/use-session-links'
import type { SessionScreenState } from './session-screen-context'
import { useConnectionBannerHeight } from './sync/session-connection-banner'
import { useMessageFocus } from './sync/use-message-focus'
import { useErrorDiagnosis } from './tail/use-error-diagnosis'
import { useConversationFiles } from './use-conversation-files'
import { useSessionConversation } from './use-session-conversation'

interface SessionMessagesProps {
  /** Handed in: the conversation is drawn above the screen, where the screen's context does not reach. */
  screen: SessionScreenState
  /** What was sent and is not in the history yet. */
  pending: readonly PendingSendItem[]
  pendingActions: PendingSendActions
  composer: SessionComposerState
}

/** What was said and done in a task. */
export function SessionMessages({ screen, pending, pendingActions, composer }: SessionMessagesProps) {
  const { place, transport, dress, session, sync, older, errorLine, notice, shownItem } = screen
  const { deviceId, sessionId } = place
  // The conversation learns only whether something is pending; the pending inputs themselves are
  // added further down.
  const { items: said, view, hasOlder, isLoadingOlder, isRunning } = useSessionConversation(screen, pending.length > 0)
  const route = useLocalSearchParams<{ focusClientId?: string; focusRequestKey?: string }>()
  // Searches the history without the pending inputs, and gets a way to request a sync and to
  // report an error.
  const focusClientId = useMessageFocus(
    place,
    { clientId: route.focusClientId, key: route.focusRequestKey },
    { items: said, view, requestSync: sync.request, onError: errorLine.set },
  )
  // Asked for once per computer and session, so renders in between hand the same position to the
  // list.
  const position = useMemo(() => messageReadingPosition(deviceId, sessionId), [deviceId, sessionId])
  const openSessionLink = useSessionLinks(screen)
  const copyMessageLink = useCopyMessageLink(screen)
  const origins = useMessageOrigins(openSessionLink)
  const openTeamWorker = useOpenTeamWorker(screen)
  const { continuationTurnClientId, continuationInFlightProjectionCapability } = useSessionInputProjection(sessionId)
  const shownItemKey = useStore(shownItem)
  const [chipTarget, setChipTarget] = useState<ChatPathTarget | null>(null)
  const { contentWidth, onLayout } = useReadableWidth()
  // Stays the same array while history and pending inputs do, so a render for another reason, such
  // as an opened menu, gives the list no new items.
  const items = useMemo(() => appendPendingSendItems(said, pending), [said, pending])
  // Whatever is not a string becomes the empty string, so the hooks below can count on text.
  const workdir = typeof session?.workingDir === 'string' ? session.workingDir : ''
  const { paths, readFile, fileOf, onLoadToolInput, onResolveRemoteMedia } = useConversationFiles(
    { deviceId, sessionId, workdir },
    setChipTarget,
  )
  const remoteHostId = paths?.remoteHostId
  // The pictures are collected when the viewer asks and not on each render. It looks through
  // `items`, so pending inputs are included.
  const galleryOf = useSteadyCallback(() =>
    collectMobileMessageGalleryImages(items, { workdir, remoteHostId, sessionId }),
  )
  const viewer = usePayloadViewer({ fileOf, galleryOf, onReadTextFilePreview: readFile, onResolveRemoteMedia })
  // Taken out of the viewer so that the memo of `actions` depends on this function alone and not
  // on the viewer object.
  const openPayload = viewer.open
  const diagnose = useErrorDiagnosis(screen)
  const { draft } = composer
  // Reads the draft at the moment of the tap, so text that has changed since the last render is
  // kept.
  const addToMessage = (target: ChatPathTarget) => draft.edit(mentionChatPath(draft.current(), target))
  const messageHandlers = useMessageHandlers(screen, composer)
  const shareSelectionBusy = useStore(screen.isSharing)
  // Memoized because the whole list receives this object, and a new one on every render would look
  // like a change to all of it. Whatever is read inside has to stand in the dependencies too, or
  // rows go on using an old value. The message handlers are spread last and so replace an earlier
  // entry of the same name. For a shared task peer onOpenTeamWorker is left undefined.
  const actions = useMemo<MessageRowActions>(
    () => ({
      screenWidth: contentWidth,
      remoteDeviceId: deviceId,
      isSessionStreaming: isRunning,
      tamberTurnRunning: isRunning,
      continuationTurnClientId: continuationTurnClientId ?? undefined,
      continuationInFlightProjectionCapability,
      ...origins,
      onOpenTeamWorker: isSharedTaskPeer(deviceId) ? undefined : openTeamWorker,
      onOpenPayload: openPayload,
      onOpenSessionLink: openSessionLink,
      onCopyMessageLink: copyMessageLink,
      onLoadToolInput,
      onResolveRemoteMedia,
      onRetryImageDelivery: transport.retryImageDelivery,
      pendingSend: pendingActions,
      onDiagnoseError: diagnose,
      // The selection starts with the message it was called from and is filed under the session
      // id. That is the same id as shareSelectionScope, and the one by which SessionHeader learns
      // that it has to change its buttons.
      onEnterShareSelection: (clientId) => {
        Keyboard.dismiss()
        shareSelectionStore.enter(sessionId, clientId)
      },
      shareSelectionScope: sessionId,
      shareSelectionBusy,
      ...messageHandlers,
    }),
    [
      contentWidth,
      deviceId,
      sessionId,
      shareSelectionBusy,
      isRunning,
      continuationTurnClientId,
      continuationInFlightProjectionCapability,
      origins,
      onLoadToolInput,
      onResolveRemoteMedia,
      openPayload,
      openTeamWorker,
      openSessionLink,
      copyMessageLink,
      pendingActions,
      diagnose,
      messageHandlers,
      transport.retryImageDelivery,
    ],
  )
  // These hooks are called here and not inside `draw`, because a dress decides whether and how
  // often it calls that function, and hooks need a fixed order.
  const isActive = useMessageHistoryActive()
  const mayPosition = useMessageHistoryPositioning()
  const topOverlayHeight = useConnectionBannerHeight(screen)
  // A function, so that a dress can pass other items or actions while position, focus and loading
  // stay as they are. The scrollResetKey joins both ids: computer d1 and session s1 give d1:s1, so
  // a change of either one resets. progressKey is the key of the first history item, or null while
  // the history is empty; pending inputs have no part in it.
  const draw = (shown: typeof items, rowActions: MessageRowActions) => (
    <MessageRenderer
      items={shown}
      actions={rowActions}
      scrollResetKey={`${deviceId}:${sessionId}`}
      position={position}
      remoteDeviceId={deviceId}
      topOverlayHeight={topOverlayHeight}
      bottomOverlayHeight={0}
      focusClientId={focusClientId}
      shownItemKey={shownItemKey}
      hasOlderMessages={hasOlder}
      loadingOlder={isLoadingOlder}
      progressKey={said[0]?.key ?? null}
      onLoadEarlier={older.loadEarlier}
      isActive={isActive}
      mayPosition={mayPosition}
    />
  )
  // The outer view is the one that gets measured: its layout leads to contentWidth, which the rows
  // receive as screenWidth. The menu sheet stands outside the path context and is therefore given
  // its handlers directly. While there are no `paths`, opening from the sheet does nothing.
  return (
    <View style={{ flex: 1 }} onLayout={onLayout}>
      <ChatFilePathContext value={paths}>
        <MessageTextActions screen={screen} composer={composer}>
          {dress ? (
            <dress.Messages {...{ screen, said, items, hasOlder, actions }}>{draw}</dress.Messages>
          ) : (
            draw(items, actions)
          )}
        </MessageTextActions>
      </ChatFilePathContext>
      <ChatFileChipMenuSheet
        target={chipTarget}
        onClose={() => setChipTarget(null)}
        onOpen={(target) => paths?.onOpenPath(target)}
        onShowFolder={(relPath) =>
          pushRoute({ pathname: '/files/[sessionId]', params: { sessionId, deviceId, relPath } })
        }
        onShare={(path) => shareRemoteFile(fileOf(path))}
        onAddToMessage={addToMessage}
        notice={notice}
      />
      {viewer.host}
    </View>
  )
}
