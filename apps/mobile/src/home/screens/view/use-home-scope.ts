/*
 * Ties the choice of a computer to the home's sync, its title and its menu. `selectedDevice` in
 * the preferences is what was chosen, while `selectedDeviceId` in `home` is what that choice comes
 * to among the computers at hand; a difference between them shows that the choice is lost. Picking
 * from the menu either opens a collection or goes through `change`, and a new choice then returns
 * by way of the preferences.
 */
import { useEffect } from 'react'
import { BOT_GROUP_REMOTE_COLLECTION_ID } from '@/chat/bot-group-collection'
import { useTranslation } from '@/i18n/use-translation'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { MOBILE_HOME_ALL_DEVICES } from '../../data/list/home-device-filters'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import {
  buildHomeScopePullDownActions,
  homeScopeCollections,
  openHomeRemoteCollection,
  parseHomeScopePullDownAction,
} from '../../data/menus/home-scope-menu'
import { useHomeRoster } from '../../data/roster/home-roster'
import { TEAMMATE_COLLECTION_ID } from '../../data/roster/teammate-roster'
import { setHomeSyncScope } from '../../data/sync/home-sync'
import type { HomeView } from './home-view'

/** Which computers the home is about, with the menu in which that is chosen. */
export function useHomeScope({ change, preferences, hydrated }: HomeView, home: MobileHomePresentation) {
  const { t } = useTranslation()
  const { selectedDevice, statusFilter } = preferences
  const { selectedDeviceId, deviceFilters } = home
  useEffect(() => {
    // Until hydration ends the preferences may still be defaults, and the sync would be set to a
    // scope that the user didn't choose.
    if (hydrated) setHomeSyncScope({ deviceId: selectedDeviceId, status: statusFilter })
  }, [hydrated, selectedDeviceId, statusFilter])

  // A computer that is gone, or another account's, must not keep the home empty.
  const isLost = hydrated && selectedDevice !== null && selectedDeviceId === null
  // Setting null makes `isLost` false in the next render, so this doesn't repeat. `change` also
  // saves it, so the lost computer isn't chosen again at the next start.
  useEffect(() => {
    if (isLost) change({ selectedDevice: null })
  }, [isLost, change])

  // Teammates and their groups stand on the home itself.
  const listed = useHomeRoster()?.roster.home ?? []
  const collections = homeScopeCollections(listed, TEAMMATE_COLLECTION_ID).filter(
    ({ id }) => id !== BOT_GROUP_REMOTE_COLLECTION_ID,
  )
  const navigate = useGuardedPush()
  const allLabel = t('devices.presentation.home.allComputers')
  // A filter's `deviceId` can be null, and so can the selection. Without the second condition the
  // two nulls would match and count as a chosen computer.
  const chosen = deviceFilters.find(({ deviceId }) => deviceId === selectedDeviceId && deviceId !== null)
  // The title prefers the filter's label, then the name saved with the choice, and last the label
  // for all computers.
  return {
    title: selectedDeviceId ? (chosen?.label ?? selectedDevice?.name ?? allLabel) : allLabel,
    actions: buildHomeScopePullDownActions(deviceFilters, allLabel, collections),
    onAction(id: string) {
      const action = parseHomeScopePullDownAction(id)
      if (action.kind === 'collection') {
        const collection = collections.find((one) => one.id === action.collectionId)
        // The id is looked up in the present list, so a collection that is no longer there opens
        // nothing.
        if (collection) openHomeRemoteCollection(collection, navigate)
        return
      }
      const filter = deviceFilters.find((one) => one.id === action.filterId)
      // An id that fits no filter, or a filter without a device, counts as all computers, so no
      // choice without a device is saved.
      const isAll = action.filterId === MOBILE_HOME_ALL_DEVICES || !filter?.deviceId
      // The label is saved as the name, which the title above falls back on when the filter list
      // lacks that computer.
      change({ selectedDevice: isAll ? null : { deviceId: filter.deviceId ?? '', name: filter.label } })
    },
  }
}
