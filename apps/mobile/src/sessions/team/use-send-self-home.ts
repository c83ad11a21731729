import { useRouter } from 'expo-router'
import { parseBrumeTeamWorkers, readBrumeTeamLeadSessionId } from 'tamber-shared/team/team'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { readText } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { showConfirm } from '@/ui/sheets/confirm'
import { useSessionScreen } from '../session-screen/session-screen-context'
import { describeBrumeError } from './actions/team-errors'
import { createTeamHost } from './actions/team-host'
import { sendWorkerHome } from './archive-worker'

/** Takes the shown worker out of its team. `archive` serves one whose lead this computer doesn't know. */
export function useSendSelfHome(archive: () => void) {
  const { t } = useTranslation()
  const { place, session, transport } = useSessionScreen()
  const { invoke } = useDeviceLinkOperations()
  const router = useRouter()
  return async () => {
    const { deviceId: leadDeviceId, sessionId } = place
    const { getTeamByWorkerSession, listWorkers } = transport.brume
    const leadSessionId = readBrumeTeamLeadSessionId(await getTeamByWorkerSession(sessionId).catch(() => null))
    const team = leadSessionId ? parseBrumeTeamWorkers(await listWorkers(leadSessionId).catch(() => [])) : []
    const worker = team.find((other) => other.sessionId === sessionId)
    if (!leadSessionId || !worker) return archive()
    const agreed = await showConfirm({
      title: t('session.collab.archiveTitle', { name: readText(session?.title) ?? worker.role }),
      message: t('session.collab.archiveBody'),
      confirmLabel: t('session.collab.archive'),
      cancelLabel: t('session.common.cancel'),
      ...{ destructive: true, cancelable: true },
    })
    if (!agreed) return
    goBackGuarded(router)
    const host = createTeamHost(leadDeviceId, transport, invoke)
    await sendWorkerHome({ host, leadSessionId, leadDeviceId, worker }).catch((error) =>
      showAlert({
        title: t('session.menu.changeFailed'),
        message: describeBrumeError(error, 'session.collab.errors.archiveFailed'),
      }),
    )
  }
}
