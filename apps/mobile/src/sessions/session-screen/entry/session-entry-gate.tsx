/*
 * Stands between a route and its session: children are drawn once the session's source is known,
 * and until then a status page with a way back takes their place, offering a retry when it is not
 * loading. The device comes from the route or, failing that, from the session store, and the entry
 * lookup depends on it. A screen that owns the subscription may pass earlier, for a session that
 * is being created or is remembered, and it gives the subscription up when it goes.
 */
import { Redirect, useRouter } from 'expo-router'
import { type ReactNode, useEffect } from 'react'
import { ScrollView, StyleSheet } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { Spinner } from '@/ui/notices/spinner'
import { useNewSessionCreationTask } from '../../new-session/creation/use-creation-task'
import { remoteSessionStore } from '../../store/remote-session-store'
import { sessionTopicOwner, sessionTopics } from '../session-place'
import { useSessionEntry } from './use-session-entry'

interface GateProps {
  sessionId: string
  deviceId?: string
  children: ReactNode
  /** The subscription of the session ends with this screen. */
  ownsSessionSubscription?: boolean
}

/** Lets a screen see a session only once it is known that the phone may show it. */
export function ZephynMakeSessionGate({ sessionId, children, ownsSessionSubscription = false, ...route }: GateProps) {
  const deviceId = route.deviceId || remoteSessionStore.getSessionDeviceId(sessionId) || ''
  const { t } = useTranslation()
  // Without a creation task the left side is undefined, which never equals deviceId, a string even
  // when no device is found.
  const creationPending = useNewSessionCreationTask(sessionId)?.deviceId === deviceId
  const { source, status, isRemembered, retry } = useSessionEntry(deviceId, sessionId, creationPending)
  // A hook must not be called conditionally, so an empty device id is how a screen that does not
  // own the subscription opts out.
  useReleasedSubscription(ownsSessionSubscription ? deviceId : '', sessionId)

  if (!ZEPHYN_MAKE_ENABLED && isZephynMakeSource(source)) return <Redirect href="/" />
  // Any source other than undefined counts as known. With the source still undefined, a remembered
  // session shows the status page when ownsSessionSubscription is false, and its children when it
  // is true.
  if (source !== undefined || (ownsSessionSubscription && (creationPending || isRemembered))) return children
  return (
    <SessionEntryStatus
      title={t('session.entry.title')}
      copy={t(`session.entry.${status}`)}
      loading={status === 'loading'}
    >
      {status === 'loading' ? null : (
        <MainWindowActionButton
          action={{ label: t('session.entry.retry'), tone: 'primary', onPress: retry, testID: 'session.entryRetry' }}
          numberOfLines={0}
        />
      )}
    </SessionEntryStatus>
  )
}

function useReleasedSubscription(deviceId: string, sessionId: string): void {
  const { unsubscribe } = useDeviceLink()
  useEffect(() => {
    if (!deviceId || !sessionId) return
    // Nothing happens on mount; the cleanup releases the topics of the ids it closed over, so
    // moving from session A to session B unsubscribes A. A rejected unsubscribe is swallowed.
    return () =>
      void unsubscribe(sessionTopicOwner(sessionId), deviceId, sessionTopics(sessionId)).catch(() => undefined)
  }, [deviceId, sessionId, unsubscribe])
}

interface StatusProps {
  title: string
  copy: string
  loading: boolean
  /** Stands before the way back. */
  children?: ReactNode
}

export function SessionEntryStatus({ title, copy, loading, children }: StatusProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { top, bottom } = useSafeAreaInsets()
  const router = useRouter()
  const back = { label: t('session.entry.back'), testID: 'session.entryBack', onPress: () => goBackGuarded(router) }
  return (
    <ScrollView
      style={{ flex: 1, backgroundColor: colors.surface }}
      contentContainerStyle={[styles.content, { paddingTop: top, paddingBottom: bottom }]}
    >
      <MainWindowEmptyState centered title={title} copy={copy} style={styles.card} testID="session.entryStatus">
        {loading ? <Spinner /> : null}
        {children}
        <MainWindowActionButton action={back} numberOfLines={0} />
      </MainWindowEmptyState>
    </ScrollView>
  )
}

const styles = StyleSheet.create({
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', paddingHorizontal: spacing.lg },
  card: { alignSelf: 'stretch', gap: spacing.md },
})
