import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionInputProjection, useSessionPendingInteractions } from '../../store/use-session-store'
import { useSessionScreen } from '../session-screen-context'
import { useIsComputerAway } from '../sync/use-is-computer-away'
import { type SessionOverview, summarizeSessionOverview } from './session-overview'

/** The overview of the open task as it stands now. */
export function useSessionOverview(session: RemoteSession): SessionOverview {
  const { t } = useTranslation()
  const { place, sheet, conversation } = useSessionScreen()
  const isAway = useIsComputerAway(place.deviceId)
  const { queuePaused, pendingQueue } = useSessionInputProjection(place.sessionId)
  const pendingCount = useSessionPendingInteractions(place.sessionId).length
  const searchOpen = useStore(sheet, (open) => open?.kind === 'search')
  // One says as much as many: the header need not draw again with every message.
  const shownCount = useStore(conversation, (shown) => Math.min(1, shown?.items.length ?? 0))
  return summarizeSessionOverview({
    session,
    remoteUnavailableReason: isAway ? t('session.presentation.overview.offline') : null,
    ...{ pendingCount, queuePaused, searchOpen },
    queueCount: pendingQueue.length,
    // The queue stands above the composer; there is nothing to open.
    ...{ queueAvailable: false, queueOpen: false },
    messageCount: shownCount,
  })
}
