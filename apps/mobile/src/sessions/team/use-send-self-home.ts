/*
 * Sends the worker session on screen out of its team, working through the computer of its lead. It
 * first asks the worker's own computer who leads it, then looks for the worker in the list of that
 * lead; if either step finds nothing, `archive` takes over. Otherwise it asks for consent, leaves
 * the screen and only then sends the request.
 */
import { useRouter } from 'expo-router'
import { parseBrumeTeamWorkers, readBrumeTeamLeadSessionId } from 'tamber-shared/team/team'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { showConfirm } from '@/ui/sheets/confirm'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { describeBrumeError } from './actions/team-errors'
import { createTeamHost } from './actions/team-host'
import { sendWorkerHome } from './archive-worker'
import { leadDeviceIdOf } from './use-open-team-worker'

/** Takes the shown worker out of its team. `archive` serves one whose lead this computer doesn't know. */
export function useSendSelfHome(archive: () => void) {
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, session, transport } = screen
  const leadDeviceId = leadDeviceIdOf(screen)
  const leadTransport = useMobileTamberTransport(leadDeviceId)
  const { invoke } = useDeviceLinkOperations()
  const router = useRouter()
  return async () => {
    const { sessionId } = place
    // A failed lookup counts as no answer, just as a failed list below counts as an empty one, so
    // both end in `archive` instead of an error.
    const answer = await transport.brume.getTeamByWorkerSession(sessionId).catch(() => null)
    const leadSessionId = readBrumeTeamLeadSessionId(answer)
    const listed = leadSessionId && (await leadTransport.brume.listWorkers(leadSessionId).catch(() => []))
    // A worker on another computer is listed under its lead's id for it, while this screen knows
    // the remote id, so either may match.
    const worker = parseBrumeTeamWorkers(listed).find(
      (other) => other.sessionId === sessionId || other.executionDevice?.remoteSessionId === sessionId,
    )
    if (!leadSessionId || !worker) return archive()
    const agreed = await showConfirm({
      title: t('session.collab.archiveTitle', { name: readText(session?.title) ?? worker.role }),
      message: t('session.collab.archiveBody'),
      confirmLabel: t('session.collab.archive'),
      cancelLabel: t('session.common.cancel'),
      ...{ destructive: true, cancelable: true },
    })
    if (!agreed) return
    // The screen is left before the request is done, which is why a failure is told in an alert.
    goBackGuarded(router)
    const host = createTeamHost(leadDeviceId, leadTransport, invoke)
    await sendWorkerHome({ host, leadSessionId, leadDeviceId, worker }).catch((error) =>
      showAlert({
        title: t('session.menu.changeFailed'),
        message: describeBrumeError(error, 'session.collab.errors.archiveFailed'),
      }),
    )
  }
}
