import { useEffect } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { MOBILE_HOME_ALL_DEVICES } from '../../data/list/home-device-filters'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { buildHomeScopePullDownActions, parseHomeScopePullDownAction } from '../../data/menus/home-scope-menu'
import { setHomeSyncScope } from '../../data/sync/home-sync'
import type { HomeView } from './home-view'

/** Which computers the home is about, with the menu in which that is chosen. */
export function useHomeScope({ change, preferences, hydrated }: HomeView, home: MobileHomePresentation) {
  const { t } = useTranslation()
  const { selectedDevice, statusFilter } = preferences
  const { selectedDeviceId, deviceFilters } = home
  useEffect(() => {
    if (hydrated) setHomeSyncScope({ deviceId: selectedDeviceId, status: statusFilter })
  }, [hydrated, selectedDeviceId, statusFilter])

  // A computer that is gone, or another account's, must not keep the home empty.
  const isLost = hydrated && selectedDevice !== null && selectedDeviceId === null
  useEffect(() => {
    if (isLost) change({ selectedDevice: null })
  }, [isLost, change])

  const allLabel = t('devices.presentation.home.allComputers')
  const chosen = deviceFilters.find(({ deviceId }) => deviceId === selectedDeviceId && deviceId !== null)
  return {
    title: selectedDeviceId ? (chosen?.label ?? selectedDevice?.name ?? allLabel) : allLabel,
    actions: buildHomeScopePullDownActions(deviceFilters, allLabel),
    onAction(id: string) {
      const action = parseHomeScopePullDownAction(id)
      if (action.kind !== 'select') return
      const filter = deviceFilters.find((one) => one.id === action.filterId)
      const isAll = action.filterId === MOBILE_HOME_ALL_DEVICES || !filter?.deviceId
      change({ selectedDevice: isAll ? null : { deviceId: filter.deviceId ?? '', name: filter.label } })
    },
  }
}
