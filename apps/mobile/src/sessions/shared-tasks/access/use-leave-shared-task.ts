import { useCallback, useEffect, useRef, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { markDeviceAccessRevoked } from '@/device-link/provider/access-revocation'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { useTranslation } from '@/i18n/use-translation'
import { sharedTaskErrorKey } from '@/invitations/shared-task-errors'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { forgetSharedTaskPeer } from '../forget-shared-task'
import { notifySharedTaskMembershipChanged } from '../membership-notice'
import { useSharedTaskApi } from '../use-shared-task-api'
import { useSharedTaskConfirmation } from './use-shared-task-confirmation'

interface LeaveOptions {
  /** Of the screen: for a joined task, its narrow computer. */
  deviceId: string | null
  enabled: boolean
  onLeft(): void
  /** With the sentence for the user. */
  onError(message: string): void
}

/** The question that comes before a guest leaves a shared task. */
export const leaveConfirmation = (t: (key: string) => string) => ({
  title: t('sharedTask.leaveTitle'),
  message: t('sharedTask.leaveBody'),
  cancelLabel: t('sharedTask.leaveKeep'),
  confirmLabel: t('sharedTask.leave'),
  ...{ destructive: true, cancelable: true },
})

/** Ends the user's part in the shared task on screen. */
export function useLeaveSharedTask({ deviceId, enabled, ...callbacks }: LeaveOptions) {
  const { t } = useTranslation()
  const api = useSharedTaskApi()
  const link = useDeviceLinkOperations()
  const { confirm, dialog } = useSharedTaskConfirmation()
  const [busy, setBusy] = useState(false)
  const attempt = useRef<object | null>(null)
  const latest = useRef(callbacks)
  latest.current = callbacks

  const abandon = useCallback(() => {
    attempt.current = null
    setBusy(false)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another task is not the one that was asked about
  useEffect(() => abandon, [deviceId, enabled, abandon])
  useFocusEffect(useCallback(() => abandon, [abandon]))

  async function leave(): Promise<void> {
    const peer = parseSharedTaskPeer(deviceId)
    if (!enabled || !deviceId || peer?.role !== 'host' || attempt.current || revokedDevicesStore.has(deviceId)) return
    const owner = getMobileAuthOwner()
    const own = {}
    attempt.current = own
    const isCurrent = () => attempt.current === own && isMobileAuthOwnerCurrent(owner)
    try {
      const agreed = await confirm(leaveConfirmation(t))
      if (!agreed || !isCurrent() || revokedDevicesStore.has(deviceId)) return
      setBusy(true)
      await api.leave(peer.sharedTaskId)
      notifySharedTaskMembershipChanged()
      // The computer's own farewell may be here first, and has closed the screen then.
      const hasEnded = revokedDevicesStore.has(deviceId) && isMobileAuthOwnerCurrent(owner)
      if (!isCurrent() && !hasEnded) return
      markDeviceAccessRevoked(deviceId)
      forgetSharedTaskPeer(deviceId, link)
      latest.current.onLeft()
    } catch (error) {
      if (isCurrent()) latest.current.onError(t(sharedTaskErrorKey(error)))
    } finally {
      if (attempt.current === own) abandon()
    }
  }
  return { leave, busy, dialog }
}
