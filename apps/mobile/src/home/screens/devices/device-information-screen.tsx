/*
 * Looks one computer up in the manager's list and shows its fields and the actions open to it. The
 * content component calls the manager hook and hands the result down, so the rows that open rename
 * or delete share its state with the dialogs. Opening tasks or the remote desktop depends on
 * canOpen, and asking for access again on the access_revoked state. The retry row keeps its own
 * dialog and progress state.
 */
import { useLocalSearchParams, useRouter } from 'expo-router'
import { useState } from 'react'
import { ScrollView } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { type DeviceListItem, toDeviceListItem } from '@/device-link/devices/device-list-items'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { platformLabel } from '@/labels/computers/device-display-name'
import { readNumber, readTrimmed } from '@/lib/read-record'
import { verticalScrollStyle } from '@/platform/touch/vertical-scroll'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import { useRetryDeviceAccess } from '../connection/retry-device-access'
import { RevokedAccessTip } from '../connection/revoked-access-tip'
import { RemoteDesktopButton } from '../header/remote-desktop-button'
import { useMinuteNow } from '../list/minute-clock'
import { DeviceManagementDialogs } from './device-management-dialogs'
import { deviceScreenContent } from './device-screen-content'
import { DeviceScreenFrame } from './device-screen-frame'
import { type DeviceManager, useDeviceManagement } from './use-device-management'
import { useSignedInKey } from './use-signed-in-key'

/** What is known of one computer, and what can be done with it. */
export function DeviceInformationScreen() {
  const { deviceId = '' } = useLocalSearchParams<{ deviceId: string }>()
  // A new signed-in key or id remounts the content, so state held by its hooks does not carry over
  // to another computer.
  return <DeviceInformationContent key={`${useSignedInKey()}:${deviceId}`} deviceId={deviceId} />
}

function DeviceInformationContent({ deviceId }: { deviceId: string }) {
  const { t } = useTranslation()
  const router = useRouter()
  const now = useMinuteNow()
  const revoked = useRevokedDevices()
  const manager = useDeviceManagement()
  // Undefined while the list has not brought the device, and when the id is not in it; the title
  // then falls back to a general one.
  const device = manager.devices.find((listed) => listed.deviceId === deviceId)
  const item = device && toDeviceListItem(device, now, revoked)
  // Absence counts as not found only once loading is over without an error. The dialogs sit
  // outside the details, so they stay mounted when a deletion takes the device off the list and
  // the details with it; onDeleted then leaves the screen.
  return (
    <DeviceScreenFrame
      title={device?.name ?? t('devices.management.details')}
      manager={manager}
      isEmpty={!device}
      testID="deviceInformation"
      button={
        item?.canOpen ? (
          <RemoteDesktopButton
            computers={[{ deviceId, label: item.device.name }]}
            testID="deviceInformation.remoteDesktop"
          />
        ) : null
      }
    >
      {!device && !manager.loading && !manager.error ? (
        <MainWindowEmptyState title={t('devices.management.notFound')} />
      ) : null}
      {item ? <DeviceDetails item={item} manager={manager} /> : null}
      <DeviceManagementDialogs manager={manager} onDeleted={() => goBackGuarded(router)} />
    </DeviceScreenFrame>
  )
}

function DeviceDetails({ item, manager }: { item: DeviceListItem; manager: DeviceManager }) {
  const { t } = useTranslation()
  const { bottom } = useSafeAreaInsets()
  const push = useGuardedPush()
  const { device, canOpen } = item
  // Locks rename and delete while the list loads or either change is being saved, so one does not
  // start during the other.
  const isBusy = manager.loading || manager.renameSaving || manager.deleteSaving
  // A field's key serves three times: cpu is the React key, the end of the label's translation key
  // and the end of the test id. The bottom inset is added to the padding so the last row can
  // scroll clear of it.
  return (
    <ScrollView
      style={[verticalScrollStyle, { flex: 1 }]}
      contentContainerStyle={[deviceScreenContent, { paddingBottom: bottom + deviceScreenContent.gap }]}
    >
      <SettingsGroup>
        {deviceFields(item, t).map(([key, value]) => (
          <InfoRow
            key={key}
            label={t(`devices.management.fields.${key}`)}
            value={value}
            testID={`deviceInformation.field.${key}`}
          />
        ))}
      </SettingsGroup>
      <SettingsGroup>
        {item.state === 'access_revoked' ? <RetryAccessRow device={device} /> : null}
        {canOpen ? (
          <ActionInfoRow
            label={t('devices.list.menu.showDeviceTasks')}
            onPress={() =>
              push({ pathname: '/devices/[deviceId]', params: { deviceId: device.deviceId, name: device.name } })
            }
            testID="deviceInformation.tasks"
          />
        ) : null}
        {canOpen ? (
          <ActionInfoRow
            label={t('remoteDesktop.title')}
            onPress={() =>
              push({
                pathname: '/devices/desktop/[deviceId]',
                params: { deviceId: device.deviceId, deviceName: device.name },
              })
            }
            testID="deviceInformation.remoteDesktopRow"
          />
        ) : null}
        <ActionInfoRow
          chevron={false}
          disabled={isBusy}
          label={t('devices.list.menu.renameDevice')}
          onPress={() => manager.openRename(device)}
          testID="deviceInformation.rename"
        />
        <ActionInfoRow
          destructive
          chevron={false}
          disabled={isBusy}
          label={t('devices.management.deleteDevice')}
          onPress={() => manager.openDelete(device)}
          testID="deviceInformation.delete"
        />
      </SettingsGroup>
    </ScrollView>
  )
}

/** The computer took the phone's access away: says so, and knocks again. */
function RetryAccessRow({ device: { deviceId, name } }: Pick<DeviceListItem, 'device'>) {
  const { t } = useTranslation()
  const retryAccess = useRetryDeviceAccess()
  // While false, the tip gets null for its name and stays hidden.
  const [isOpen, setOpen] = useState(false)
  const [retrying, setRetrying] = useState(false)
  const retry = async () => {
    setRetrying(true)
    // The hook shows a refusal itself and resolves to false, so the tip stays open for another
    // try; true closes it.
    const isBack = await retryAccess([deviceId])
    setRetrying(false)
    if (isBack) setOpen(false)
  }
  return (
    <>
      <ActionInfoRow
        label={t('deviceLink.retryAccess')}
        onPress={() => setOpen(true)}
        testID="deviceInformation.retryAccess"
      />
      <RevokedAccessTip
        deviceName={isOpen ? name : null}
        retrying={retrying}
        onRetry={() => void retry()}
        onClose={() => setOpen(false)}
      />
    </>
  )
}

/**
 * Lets the plain function below take t as an argument without calling the hook.
 */
type Translate = ReturnType<typeof useTranslation>['t']

/**
 * Gives the same ten fields in the same order for each computer, with the unknown label for
 * details that are absent; name and id go in as they are.
 */
function deviceFields(item: DeviceListItem, t: Translate): [key: string, value: string][] {
  const { device, state, statusLabel, statusDetail } = item
  const { deviceInfo: info, platform } = device
  const missing = t('devices.management.unknown')
  // The status detail fills this field only in the offline state. A computer that is not online
  // but has the state access_revoked gets the unknown label.
  const lastSeen = () => (state === 'offline' ? statusDetail : missing)
  // The memory number is tested for truth, so 16 gives 16 GB while 0 counts as missing. An online
  // computer shows that it is online now, without asking lastSeen.
  return [
    ['name', device.name],
    ['status', statusLabel || missing],
    ['platform', platform ? platformLabel(platform) : missing],
    ['model', readTrimmed(info?.modelLabel) ?? missing],
    ['systemVersion', readTrimmed(info?.osVersion) ?? missing],
    ['appVersion', device.appVersion || missing],
    ['cpu', readTrimmed(info?.cpuLabel) ?? missing],
    ['memory', readNumber(info?.memoryGb) ? `${info?.memoryGb} GB` : missing],
    ['lastSeen', device.online ? t('devices.management.currentlyOnline') : lastSeen()],
    ['deviceId', device.deviceId],
  ]
}
