/*
 * Binds one CompanionCreation to a mounted component, loads its form whenever the sheet is visible
 * and the computer within reach, and returns it with its current state.
 */
import { useEffect, useRef, useState } from 'react'
import { COMPANION_CREATE_REF } from 'tamber-shared/remote-resources'
import { useIsDeviceWithinReach } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { usePageRequests } from '../profile/use-page-requests'
import { CompanionCreation } from './companion-creation'
import { keptCreation } from './kept-creation'

interface Place extends RemoteResourceTarget {
  collectionId: string
  visible: boolean
}

/** The form for a new companion on one computer, and its making. */
export function useCompanionCreation({ deviceId, deviceName, collectionId, visible }: Place) {
  const isOnline = useIsDeviceWithinReach(deviceId)
  const requests = usePageRequests({ deviceId, deviceName, collectionId, companion: COMPANION_CREATE_REF })
  const latest = useRef(requests)
  // Renewed on every render, so the ports below, which are built once, still reach the current
  // requests.
  latest.current = requests
  const [creation] = useState(() => {
    const { id } = COMPANION_CREATE_REF
    return new CompanionCreation({
      load: () => latest.current.read(id),
      run: (actionId, input) => latest.current.run(id, actionId, input),
      fits: (actionId, input) => latest.current.fits(id, actionId, input),
      isOnline: () => latest.current.isOnline(),
      kept: keptCreation(deviceId, collectionId),
    })
  })
  useEffect(() => {
    // A reload during a submit would start a new read, while the submit still guards its answer
    // with the earlier one.
    if (!visible || !isOnline || creation.state.get().isBusy) return
    // Restoring comes first so that the reload keeps the values of an open request; true leaves an
    // earlier failure on display.
    void creation.restore().then(() => creation.reload(true))
  }, [creation, visible, isOnline])
  return { creation, isOnline, ...useStore(creation.state) }
}
