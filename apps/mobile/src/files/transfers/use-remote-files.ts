/*
 * Binds the place of a task to the transport, the link opener and the signed-in fetch, and builds
 * the file access from them.
 */
import { useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { createMediaObjects } from '@/device-link/media/media-objects'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { createRemoteFiles, type RemoteFilePlace, type RemoteFiles } from './remote-files'

/** The files of the computer on which a task runs. */
export function useRemoteFiles({ deviceId, sessionId, workdir, remoteHostId }: RemoteFilePlace): RemoteFiles {
  const transport = useMobileTamberTransport(deviceId)
  const { openLink } = useDeviceLinkOperations()
  const { apiFetch } = useAuth()
  // The fields are listed one by one because a caller may pass a new object at each render; the
  // result stays the same until one of them changes.
  return useMemo(() => {
    const place = { deviceId, sessionId, workdir, remoteHostId }
    return createRemoteFiles({ ...place, transport, openLink, objects: createMediaObjects(apiFetch) })
  }, [deviceId, sessionId, workdir, remoteHostId, transport, openLink, apiFetch])
}
