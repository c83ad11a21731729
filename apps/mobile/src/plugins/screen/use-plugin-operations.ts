/*
 * Gives the plugins screen its install and uninstall actions, both carried out by the controller
 * in the caller's `management` and both silent without one. Install first reads the item's details
 * anew and goes on only when the release is still the one on screen; uninstall asks the user
 * first. A shared ref says whether the screen is active, so that work finishing late neither
 * starts a change nor shows an alert.
 */
import { useCallback, useEffect, useRef } from 'react'
import { type MarketItem, marketItemMatchesPlugin } from 'tamber-shared/plugin-records/management'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { showConfirm } from '@/ui/sheets/confirm'
import { createPluginManagementClient, pluginManagementErrorCode } from '../management/management-client'
import type { PluginManagement } from '../management/use-plugin-management'
import { managementReason } from './management/management-outcome'

interface Wanted {
  deviceId: string
  management: PluginManagement | undefined
}

/** Installs, updates and removes, each after what the user saw is found unchanged. */
export function usePluginOperations(isActive: boolean) {
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const latest = useRef(isActive)
  // Written at each render, so the callbacks read the present value without being made anew
  // whenever `isActive` changes.
  latest.current = isActive
  useEffect(
    () => () => {
      // No render follows an unmount, so the ref must be lowered by hand for calls still under
      // way.
      latest.current = false
    },
    [],
  )

  const install = useCallback(
    async ({ deviceId, management }: Wanted, item: MarketItem) => {
      const controller = management?.controller
      const owner = getMobileAuthOwner()
      // The owner is taken before the first wait: after a change of account, the answer belongs to
      // the former one and is dropped.
      const isCurrent = () => latest.current && isMobileAuthOwnerCurrent(owner)
      if (!controller) return
      // Undefined when nothing installed matches; a first install and an update then take the same
      // path.
      const installed = controller.getState().snapshot?.wisps.find((plugin) => marketItemMatchesPlugin(item, plugin))
      const client = createPluginManagementClient({ invoke, deviceId, isCurrent })
      try {
        const detail = await client.detail(item.pluginId)
        if (!isCurrent()) return
        // Seen `r1` and read `r1`: it installs. Seen `r1` but read `r2`: the list is refreshed and
        // the user told. The `await` also brings a failed install to the `catch` below.
        if (detail.releaseId === item.releaseId) return await controller.install(detail, installed)
        await controller.refresh()
        if (isCurrent()) showAlert({ title: t('plugins.management.releaseChanged') })
      } catch (error) {
        void controller.refresh()
        if (!isCurrent()) return
        const reason = managementReason(pluginManagementErrorCode(error), t)
        showAlert({ title: t('plugins.management.state.readFailed'), message: reason })
      }
    },
    [invoke, t],
  )

  const uninstall = useCallback(
    async ({ management }: Wanted, row: RemoteCollectionRow) => {
      const controller = management?.controller
      const find = () =>
        controller?.getState().snapshot?.wisps.find(({ instanceKey }) => instanceKey === row.item.ref.id)
      const installed = find()
      if (!controller || !installed) return
      const agreed = await showConfirm({
        title: t('plugins.management.uninstallTitle', { name: installed.manifest.name }),
        message: t('plugins.management.uninstallBody', { device: row.host.deviceName }),
        cancelLabel: t('plugins.cancel'),
        confirmLabel: t('plugins.management.uninstall'),
        ...{ destructive: true, cancelable: true },
      })
      if (agreed && latest.current) await controller.uninstall(installed)
    },
    [t],
  )
  return { install, uninstall }
}
