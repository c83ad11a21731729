import { useEffect, useState } from 'react'
import { parseRemoteActionInvokeRequest } from 'tamber-shared/remote-resource-requests'
import { COMPANION_CREATE_REF } from 'tamber-shared/remote-resources'
import {
  useDeviceLinkOperations,
  useIsDeviceWithinReach,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { describeClient, invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { loadCompanionProfile } from '../profile/load-companion-profile'
import { CompanionCreation } from './companion-creation'
import { keptCreation } from './kept-creation'

interface Place extends RemoteResourceTarget {
  collectionId: string
  visible: boolean
}

/** The form for a new companion on one computer, and its making. */
export function useCompanionCreation({ deviceId, deviceName, collectionId, visible }: Place) {
  const { language } = useTranslation()
  const { invoke, openLink } = useDeviceLinkOperations()
  const link = useLatestDeviceLink()
  const isOnline = useIsDeviceWithinReach(deviceId)
  const [creation] = useState(() => {
    const resourceRef = { ...COMPANION_CREATE_REF, collectionId }
    const actionOf = (actionId: string, input: object) => ({ collectionId, actionId, resourceRef, input })
    return new CompanionCreation({
      async load() {
        await openLink(deviceId)
        return loadCompanionProfile(invoke, deviceId, resourceRef, language)
      },
      run: (actionId, input) =>
        invokeRemoteResourceAction(invoke, { deviceId, deviceName }, actionOf(actionId, input), language),
      fits: (actionId, input) =>
        parseRemoteActionInvokeRequest({ client: describeClient(language), ...actionOf(actionId, input) }) !== null,
      isOnline() {
        const { getConnectionState, getPresenceAvailability } = link()
        return getConnectionState(deviceId).status === 'online' && getPresenceAvailability(deviceId) !== false
      },
      kept: keptCreation(deviceId, collectionId),
    })
  })
  useEffect(() => {
    if (!visible || !isOnline || creation.state.get().isBusy) return
    void creation.restore().then(() => creation.reload(true))
  }, [creation, visible, isOnline])
  return { creation, isOnline, ...useStore(creation.state) }
}
