import { useEffect, useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { createMediaObjects } from '@/device-link/media/media-objects'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { accountMediaCache } from '@/files/transfers/account-media-cache'
import { createSessionMedia } from '@/sessions/session-screen/files/session-media'

/** Pictures and files that lie on a computer, as something that can be shown. What was seen once comes from the phone. */
export function useComputerMedia(deviceId: string) {
  const { fetchRemoteMedia } = useMobileTamberTransport(deviceId)
  const { apiFetch } = useAuth()
  const media = useMemo(
    () =>
      createSessionMedia({
        ...{ deviceId, fetchRemoteMedia, objects: createMediaObjects(apiFetch) },
        openCache: () => accountMediaCache(getMobileAuthOwner().accountKey),
      }),
    [deviceId, fetchRemoteMedia, apiFetch],
  )
  useEffect(() => media.release, [media])
  return media.resolve
}
