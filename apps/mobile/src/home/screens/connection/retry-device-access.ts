/*
 * Opens a link to each given computer and then makes one call over it, all computers at once. One
 * success is enough to refresh the home and return true; if none gets through, the first refusal
 * is shown and the result is false.
 */
import { useCallback } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showAlert } from '@/platform/device/alerts'
import { refreshHome } from '../../data/sync/home-sync'

/** Knocks at computers that took the phone's access away; whoever lets it in again is back in the list. */
export function useRetryDeviceAccess(): (deviceIds: readonly string[]) => Promise<boolean> {
  const { openLink, invoke } = useDeviceLinkOperations()
  const { t } = useTranslation()
  return useCallback(
    async (deviceIds) => {
      // With allSettled one refusal does not hide the others' results.
      const attempts = await Promise.allSettled(
        deviceIds.map(async (deviceId) => {
          await openLink(deviceId)
          await invoke(deviceId, 'tamber:list-active', [{ summary: true, snapshotVersion: 2 }])
        }),
      )
      // First in the order of the ids, not in time. An empty id list has no refusal and returns
      // false without an alert.
      const refusal = attempts.find((attempt) => attempt.status === 'rejected')
      if (attempts.some((attempt) => attempt.status === 'fulfilled')) {
        await refreshHome()
        return true
      }
      if (refusal) showAlert({ title: t('devices.list.revoked.title'), message: humanizeRemoteError(refusal.reason) })
      return false
    },
    [openLink, invoke, t],
  )
}
