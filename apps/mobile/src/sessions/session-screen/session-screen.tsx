import { useLocalSearchParams, useRouter } from 'expo-router'
import { useCallback, useMemo } from 'react'
import { FlatList, KeyboardAvoidingView, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { awaitComputer } from '@/device-link/provider/await-computer'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { Spinner } from '@/ui/spinner'
import { Text } from '@/ui/text'
import { ComposerBar } from '../composer/composer-bar'
import { buildQueuedTextMessage } from '../composer/queued-text-message'
import { MessageTextRow } from '../conversation-view/message-text-row'
import { PermissionCard } from '../conversation-view/permission-card'
import { messageKey } from '../store/message-identity'
import { remoteSessionStore } from '../store/remote-session-store'
import {
  useRemoteSessionDetail,
  useRemoteSessionMessages,
  useSessionPendingInteractions,
  useSessionRunStatus,
} from '../store/use-session-store'
import { useSessionDetailSync } from './session-detail-sync'
import { SessionHeader } from './session-header'

/** One task: what was said, what waits for an answer, and where to write. */
export function SessionScreen() {
  const params = useLocalSearchParams<{ sessionId: string; deviceId: string; deviceName?: string }>()
  const { sessionId = '', deviceId = '', deviceName = '' } = params
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const router = useRouter()
  const insets = useSafeAreaInsets()
  const transport = useMobileTamberTransport(deviceId)
  const sync = useSessionDetailSync(deviceId, deviceName, sessionId)
  const session = useRemoteSessionDetail(deviceId, sessionId)
  const messages = useRemoteSessionMessages(sessionId)
  const { isRunning } = useSessionRunStatus(sessionId)
  const [interaction] = useSessionPendingInteractions(sessionId)
  const newestFirst = useMemo(() => [...messages].reverse(), [messages])

  const send = useCallback(
    async (text: string) => {
      if (!session) return false
      const message = buildQueuedTextMessage(session, text)
      remoteSessionStore.mergeMessages(sessionId, [{ ...message.chatMessage, sessionId }])
      try {
        const sendAtMs = Date.now()
        // The host takes each client id once, so asking again after a break never sends twice.
        await awaitComputer(() => transport.input.enqueue(sessionId, message, { sendAtMs }))
        return true
      } catch {
        remoteSessionStore.removeMessages(sessionId, [message.clientId])
        return false
      }
    },
    [session, sessionId, transport],
  )
  const place = [projectOf(session?.workingDir), session?.deviceLinkDeviceName ?? deviceName]
    .filter(Boolean)
    .join(' · ')
  return (
    <KeyboardAvoidingView
      behavior="padding"
      style={[styles.screen, { paddingTop: insets.top }]}
      testID="session.screen"
    >
      <SessionHeader title={session?.title ?? ''} subtitle={place} onBack={() => goBackGuarded(router)} />
      {messages.length === 0 && sync !== 'ready' ? (
        <View style={styles.waiting}>
          <Text style={styles.waitingText}>
            {t(sync === 'failed' ? 'session.entry.failed' : 'session.entry.loading')}
          </Text>
          {sync === 'loading' ? <Spinner /> : null}
        </View>
      ) : (
        <FlatList
          inverted
          data={newestFirst}
          keyExtractor={messageKey}
          renderItem={({ item }) => <MessageTextRow message={item} />}
          contentContainerStyle={styles.messages}
          testID="session.messages"
        />
      )}
      {interaction ? (
        <PermissionCard
          key={interaction.request.requestId}
          deviceId={deviceId}
          sessionId={sessionId}
          interaction={interaction}
        />
      ) : null}
      <View style={{ paddingBottom: insets.bottom + spacing.sm }}>
        <ComposerBar
          placeholder={t(interaction ? 'composer.placeholder.instead' : 'composer.placeholder.add')}
          disabled={!session}
          running={isRunning}
          onSend={send}
          onStop={() => void transport.input.stop(sessionId).catch(() => undefined)}
        />
      </View>
    </KeyboardAvoidingView>
  )
}

function projectOf(workingDir: unknown): string {
  return typeof workingDir === 'string' ? (workingDir.split(/[/\\]/).filter(Boolean).at(-1) ?? '') : ''
}

const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    messages: { paddingVertical: spacing.md },
    waiting: { flex: 1, flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.md },
    waitingText: { ...textStyles.body, color: colors.textSecondary },
  }) as const
