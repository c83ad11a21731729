/*
 * Puts together the screen that lists the account's computers. The manager hook supplies devices
 * and actions, the devices become rows, and the list sends taps and swipes back to navigation or
 * to the manager. The dialogs read the same manager object, so a rename or removal begun in a row
 * is carried on there. While a reading fails or is under way, the frame reports it and the empty
 * state is held back.
 */
import { useMemo } from 'react'
import { toDeviceListItems } from '@/device-link/devices/device-list-items'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { useMinuteNow } from '../list/minute-clock'
import { DeviceManagementDialogs } from './device-management-dialogs'
import { DeviceManagementList } from './device-management-list'
import { DeviceScreenFrame } from './device-screen-frame'
import { useDeviceManagement } from './use-device-management'
import { usePullUntilLoaded } from './use-pull-until-loaded'
import { useSignedInKey } from './use-signed-in-key'

/** The computers of the account. */
export function DeviceManagementScreen() {
  // A change of key mounts the content afresh. The manager remembers the account owner of its
  // first render, so it has to start over when another account signs in.
  return <DeviceManagementContent key={useSignedInKey()} />
}

function DeviceManagementContent() {
  const { t } = useTranslation()
  const push = useGuardedPush()
  const now = useMinuteNow()
  const revoked = useRevokedDevices()
  const manager = useDeviceManagement()
  const { devices, loading, error } = manager
  // Rows depend on the time as well as on the devices, so they are built again when the minute
  // clock moves on, without a new reading.
  const rows = useMemo(() => toDeviceListItems(devices, now, revoked), [devices, now, revoked])
  // The manager's refresh returns nothing, but the list awaits a promise; the hook makes one out
  // of refresh and the loading flag.
  const pull = usePullUntilLoaded(loading, manager.refresh)
  return (
    <DeviceScreenFrame
      title={t('devices.management.title')}
      manager={manager}
      isEmpty={rows.length === 0}
      testID="deviceManagement"
    >
      {!loading && !error && rows.length === 0 ? (
        <MainWindowEmptyState
          title={t('devices.presentation.deviceList.emptyTitle')}
          copy={t('devices.presentation.deviceList.emptyCopy')}
        />
      ) : null}
      <DeviceManagementList
        rows={rows}
        busy={loading || manager.renameSaving || manager.deleteSaving}
        onOpen={({ deviceId }) => push({ pathname: '/devices/manage/[deviceId]', params: { deviceId } })}
        onRename={manager.openRename}
        onDelete={manager.openDelete}
        onRefresh={pull}
      />
      <DeviceManagementDialogs manager={manager} />
    </DeviceScreenFrame>
  )
}
