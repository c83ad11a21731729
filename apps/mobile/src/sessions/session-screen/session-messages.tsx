import { useLocalSearchParams } from 'expo-router'
import { useCallback, useMemo, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useMessageHistoryActive, useMessageHistoryPositioning } from '@/ui/panes/recent-message-histories'
import { buildMobileMessageRenderItems } from '../conversation/mobile-render-items'
import { MessageRenderer } from '../conversation-view/message-renderer'
import { MessagePayloadModal } from '../conversation-view/payload/message-payload-modal'
import type { TextFileReader } from '../conversation-view/payload/use-remote-text-file-preview'
import type { MessageRowActions } from '../conversation-view/row-actions'
import { buildMobileReadableViewportLayout } from '../conversation-view/view-layouts'
import type { PendingSendItem } from '../outbox/pending-send-item'
import { appendPendingSendItems } from '../outbox/pending-send-items'
import type { PendingSendActions } from '../outbox/use-pending-send-actions'
import type { MessagePayload } from '../presentation/message-payload'
import { ChatFilePathContext } from '../rich-text/chat-file-path-context'
import { useRemoteSessionDetail, useRemoteSessionMessages, useSessionRunStatus } from '../store/use-session-store'
import { useConversationFiles } from './use-conversation-files'
import { useOlderMessages } from './use-older-messages'

interface SessionMessagesProps {
  deviceId: string
  sessionId: string
  /** What was sent and is not in the history yet. */
  pending: readonly PendingSendItem[]
  pendingActions: PendingSendActions
}

/** What was said and done in a task. */
export function SessionMessages({ deviceId, sessionId, pending, pendingActions }: SessionMessagesProps) {
  const { messageClientId } = useLocalSearchParams<{ messageClientId?: string }>()
  const messages = useRemoteSessionMessages(sessionId)
  const workingDir = useRemoteSessionDetail(deviceId, sessionId)?.workingDir
  const { isRunning } = useSessionRunStatus(sessionId)
  const older = useOlderMessages(deviceId, sessionId)
  const [payload, setPayload] = useState<MessagePayload | null>(null)
  const [width, setWidth] = useState(0)
  const window = useWindowDimensions()
  const screenWidth = width || window.width
  const { contentWidth } = buildMobileReadableViewportLayout({ screenWidth, screenHeight: window.height })
  const said = useMemo(
    () => buildMobileMessageRenderItems(messages, { isSessionStreaming: isRunning, sessionId }),
    [messages, isRunning, sessionId],
  )
  const items = useMemo(() => appendPendingSendItems(said, pending), [said, pending])
  const { paths, readText, share, onLoadToolInput, onResolveRemoteMedia } = useConversationFiles(
    { deviceId, sessionId, workdir: typeof workingDir === 'string' ? workingDir : '' },
    setPayload,
  )
  const actions = useMemo<MessageRowActions>(
    () => ({
      screenWidth: contentWidth,
      remoteDeviceId: deviceId,
      isSessionStreaming: isRunning,
      tamberTurnRunning: isRunning,
      onOpenPayload: setPayload,
      onLoadToolInput,
      onResolveRemoteMedia,
      pendingSend: pendingActions,
    }),
    [contentWidth, deviceId, isRunning, onLoadToolInput, onResolveRemoteMedia, pendingActions],
  )
  const readFile = useCallback<TextFileReader>(
    async (path) => ({ success: false, ...(await readText(path, { allowFileTransfer: true })) }),
    [readText],
  )
  return (
    <View style={{ flex: 1 }} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
      <ChatFilePathContext value={paths}>
        <MessageRenderer
          items={items}
          actions={actions}
          scrollResetKey={`${deviceId}:${sessionId}`}
          remoteDeviceId={deviceId}
          bottomOverlayHeight={0}
          focusClientId={messageClientId}
          hasOlderMessages={older.hasOlderMessages}
          loadingOlder={older.loadingOlder}
          progressKey={older.progressKey}
          onLoadEarlier={older.loadEarlier}
          isActive={useMessageHistoryActive()}
          mayPosition={useMessageHistoryPositioning()}
        />
      </ChatFilePathContext>
      <MessagePayloadModal
        payload={payload}
        onClose={() => setPayload(null)}
        onReadTextFilePreview={readFile}
        onShareFile={share}
      />
    </View>
  )
}
