/*
 * Turns the reason why the home has no usable computer into the guide's context. The reason
 * selects the synced devices in the matching state; their ids and names go to the guide, and the
 * same ids feed its retry. Refreshing is passed straight through.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { homeSyncState } from '../../data/sync/home-sync-state'
import { RemoteAccessGuide, type RemoteAccessGuideContext } from './remote-access-guide'
import { useRetryDeviceAccess } from './retry-device-access'

/**
 * Has no firstRun key, so that reason must be sorted out before the lookup.
 */
const STATES = { offline: 'offline', remoteDisabled: 'remote_disabled', accessRevoked: 'access_revoked' }

interface GuideProps {
  home: Pick<MobileHomePresentation, 'emptyNoDevice' | 'emptyTitle' | 'emptyCopy'>
  onRefresh(): Promise<void>
}

/** Stands in for the home's list while there is no computer whose tasks it could show. */
export function HomeRemoteAccessGuide({ home, onRefresh }: GuideProps) {
  const { t } = useTranslation()
  const items = useStore(homeSyncState, ({ devices }) => devices)
  const retryAccess = useRetryDeviceAccess()
  const reason = home.emptyNoDevice?.reason ?? 'firstRun'
  // A list that is not there yet counts as no devices.
  const concerned = reason === 'firstRun' ? [] : (items ?? []).filter(({ state }) => state === STATES[reason])
  // Only offline rows carry a detail beside the name.
  const devices: RemoteAccessGuideContext['devices'] = concerned.map(({ device, statusDetail }) => ({
    ...{ deviceId: device.deviceId, name: device.name, statusDetail: reason === 'offline' ? statusDetail : undefined },
  }))
  return (
    <RemoteAccessGuide
      context={{ reason, devices }}
      title={home.emptyTitle}
      copy={reason === 'firstRun' ? t('home.empty.firstCopy') : home.emptyCopy}
      onRecheck={onRefresh}
      onRetryAccess={() => retryAccess(devices.map(({ deviceId }) => deviceId))}
      testID="home.remoteGuide"
    />
  )
}
