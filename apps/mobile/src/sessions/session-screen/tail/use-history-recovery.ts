import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { readName } from '@/lib/read-record'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { canOfferCodexHistoryRecovery } from '../../conversation/errors/agent-error-classes'
import { newSessionRoute } from '../../new-session/new-session-entry'
import { buildSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import { useSessionRunning } from '../../store/use-session-store'
import type { SessionScreenState } from '../session-screen-context'

/**
 * An agent may have lost what it needs to take a broken conversation up again. What was said there can still be read, so
 * that a new task goes on from it. Undefined where that does not help against the error, or is not the user's to do.
 */
export function useHistoryRecovery({ place, session, dress }: SessionScreenState, message: string | null) {
  const { t } = useTranslation()
  const { deviceId, deviceName, sessionId } = place
  const running = useSessionRunning(sessionId)
  if (!session || dress || isSharedTaskPeer(deviceId)) return undefined
  const [agentKind, remoteHostId, agentDeviceId] = [session.agentKind, session.remoteHostId, session.agentDeviceId].map(
    (value) => readName(value),
  )
  if (!canOfferCodexHistoryRecovery({ agentKind, remoteHostId, agentDeviceId, running, message })) return undefined
  return () => {
    const draft = t('session.tail.readableHistoryPrompt', { link: buildSessionDeepLinkUrl({ sessionId, deviceId }) })
    const workingDir = readName(session.workingDir) ?? undefined
    pushRoute(newSessionRoute({ deviceId, deviceName, workingDir, draft }))
  }
}
