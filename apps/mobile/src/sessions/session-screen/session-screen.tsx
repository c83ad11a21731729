import { useFocusEffect, useLocalSearchParams, useRouter } from 'expo-router'
import { useCallback } from 'react'
import { KeyboardAvoidingView, StyleSheet, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useAuth } from '@/auth/auth-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { ConversationPaneLayout, useOpenTaskList } from '@/home/panes/conversation-pane-layout'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { ErrorNotice } from '@/ui/error-notice'
import { drawerConversationTarget, switchDrawerSessionInPlace } from '@/ui/navigation/drawer-conversation'
import type { ScreenNavigation } from '@/ui/navigation/front-screen'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { recentTaskKey } from '@/ui/navigation/recent-task-key'
import type { Destination } from '@/ui/navigation/task-list-destinations'
import { RecentMessageHistories } from '@/ui/panes/recent-message-histories'
import { Spinner } from '@/ui/spinner'
import { Text } from '@/ui/text'
import { ComposerBar } from '../composer/composer-bar'
import { PermissionCard } from '../conversation-view/permission-card'
import { InlineQueueSection } from '../outbox/inline-queue-section'
import { rememberRecentTask } from '../store/recent-tasks'
import {
  useRemoteSessionDetail,
  useRemoteSessionMessages,
  useSessionInputProjection,
  useSessionPendingInteractions,
  useSessionRunStatus,
} from '../store/use-session-store'
import { useSessionDetailSync } from './session-detail-sync'
import { SessionHeader } from './session-header'
import { SessionMessages } from './session-messages'
import { useSessionSends } from './use-session-sends'

/** One task, which the list beside it can turn into another one. */
export function SessionScreen() {
  const params = useLocalSearchParams<{ sessionId: string; deviceId: string; deviceName?: string }>()
  const { sessionId = '', deviceId = '', deviceName = '' } = params
  const { initialized } = useAuth()
  useFocusEffect(
    useCallback(() => {
      // What is recent belongs to the account, so it must be known first.
      if (initialized) rememberRecentTask({ params: { deviceId, deviceName, sessionId } })
    }, [initialized, deviceId, deviceName, sessionId]),
  )
  return (
    <ConversationPaneLayout currentSessionId={sessionId} aboveMessages turnTo={turnToSession}>
      <SessionScreenContent
        key={recentTaskKey(params)}
        sessionId={sessionId}
        deviceId={deviceId}
        deviceName={deviceName}
      />
    </ConversationPaneLayout>
  )
}

function turnToSession(destination: Destination, navigation: ScreenNavigation): boolean {
  const target = drawerConversationTarget(destination)
  if (target) switchDrawerSessionInPlace(navigation, target)
  return target !== null
}

interface SessionProps {
  sessionId: string
  deviceId: string
  deviceName: string
}

/** What was said, what waits for an answer, and where to write. */
function SessionScreenContent({ sessionId, deviceId, deviceName }: SessionProps) {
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
  const openTaskList = useOpenTaskList()

  const sends = useSessionSends({ deviceId, deviceName, sessionId, session, transport })
  const ready = messages.length > 0 || sends.items.length > 0 || sync === 'ready'
  const place = [projectOf(session?.workingDir), session?.deviceLinkDeviceName ?? deviceName]
    .filter(Boolean)
    .join(' · ')
  return (
    <KeyboardAvoidingView
      behavior="padding"
      style={[styles.screen, { paddingTop: insets.top }]}
      testID="session.screen"
    >
      <SessionHeader
        title={session?.title ?? ''}
        subtitle={place}
        onBack={() => goBackGuarded(router)}
        onOpenTaskList={openTaskList}
      />
      <View style={styles.conversation}>
        <RecentMessageHistories activeKey={recentTaskKey({ deviceId, sessionId })} ready={ready}>
          <SessionMessages
            deviceId={deviceId}
            sessionId={sessionId}
            pending={sends.items}
            pendingActions={sends.actions}
          />
        </RecentMessageHistories>
        {ready ? null : (
          <View style={[StyleSheet.absoluteFill, styles.waiting]}>
            <Text style={styles.waitingText}>
              {t(sync === 'failed' ? 'session.entry.failed' : 'session.entry.loading')}
            </Text>
            {sync === 'loading' ? <Spinner /> : null}
          </View>
        )}
      </View>
      <InlineQueueSection
        projection={useSessionInputProjection(sessionId)}
        sessionSource={typeof session?.source === 'string' ? session.source : null}
        busy={sends.isQueueBusy}
        onResume={sends.queue.resume}
        onRetryError={sends.queue.retryError}
        onClearError={sends.queue.clearError}
        onCancelUsageLimitWait={sends.queue.cancelUsageWait}
      />
      {sends.error ? <ErrorNotice message={sends.error} style={styles.notice} /> : null}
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
          onSend={sends.send}
          onStop={() => void sends.queue.stop()}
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
    conversation: { flex: 1 },
    notice: { marginHorizontal: spacing.lg, marginBottom: spacing.sm },
    waiting: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center', gap: spacing.md },
    waitingText: { ...textStyles.body, color: colors.textSecondary },
  }) as const
