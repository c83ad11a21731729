import { useNavigation, useRouter } from 'expo-router'
import { useCallback } from 'react'
import type { SessionPatch } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { readText } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { confirmArchiveWithSchedules, loadActiveBoundScheduleNames } from '../../session-actions/bound-schedules'
import { patchSession } from '../../session-actions/patch-session'
import { remoteSessionStore } from '../../store/remote-session-store'
import { useSessionScreen } from '../session-screen-context'
import { isSideChat } from '../side-chats/main-task'

/** Changes the session's name, pin and place. A session that goes away takes the reader back to where they came from. */
export function useSessionMeta() {
  const { place, session } = useSessionScreen()
  const { deviceId, sessionId } = place
  const { invoke } = useDeviceLinkOperations()
  const { t } = useTranslation()
  const router = useRouter()
  const navigation = useNavigation()
  return useCallback(
    async (patch: SessionPatch) => {
      if (!session || !deviceId) return
      const leaves = patch.status === 'archived' || patch.status === 'deleted'
      const source = readText(session.source)
      const agreesToArchive = async (isLatest: () => boolean) => {
        const names = await loadActiveBoundScheduleNames({ deviceId, invoke, sessionId, source })
        return isLatest() && confirmArchiveWithSchedules(t, names)
      }
      try {
        await patchSession({
          ...{ session, patch, invoke, preferredRpcDeviceId: deviceId },
          preflight: patch.status === 'archived' ? agreesToArchive : undefined,
          // The screen of a side chat leaves by itself when the side chat does.
          beforeOptimistic: leaves && !isSideChat(session) ? () => goBackGuarded(router) : undefined,
        })
        // It could not be restored because its computer has it no more.
        const isGone = patch.status === 'active' && !remoteSessionStore.getSession(sessionId)
        if (isGone && navigation.isFocused()) goBackGuarded(router)
      } catch (error) {
        showAlert({ title: t('session.menu.changeFailed'), message: humanizeRemoteError(error) })
      }
    },
    [session, deviceId, sessionId, invoke, t, router, navigation],
  )
}
