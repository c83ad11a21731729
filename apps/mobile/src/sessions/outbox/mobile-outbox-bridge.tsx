/*
 * Ties one outbox service to the signed-in account and renders nothing. The service is wakened
 * when the app comes to the foreground and when something about the connections changes. It reads
 * link and auth through a ref, so it works with the newest of both without being created again on
 * each render.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { mobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import type { MediaRequest } from './attachments/attachment-objects'
import { createOutboxService } from './delivery/outbox-service'

/** Delivers what was sent, whichever screen is open. */
export function MobileOutboxBridge() {
  const link = useDeviceLink()
  const auth = useAuth()
  const owner = useStore(mobileAuthOwner)
  const current = useRef({ link, auth })
  current.current = { link, auth }
  const service = useRef<ReturnType<typeof createOutboxService> | null>(null)

  useEffect(() => {
    // Without an account there is no service, and the wake-up below finds null and does nothing.
    if (!owner.accountKey) return
    // The account's own request finds its token by itself, and reaches the peer network's objects too.
    const mediaRequest: MediaRequest = (path, { token: _, ...options }) => current.current.auth.apiFetch(path, options)
    const created = createOutboxService({
      getLink: () => current.current.link,
      getAccessToken: () => current.current.auth.getAccessToken(),
      mediaRequest,
      isForeground: () => appState.get() === 'active',
    })
    service.current = created
    const unsubscribe = appState.subscribe(() => {
      if (appState.get() === 'active') created.wake()
    })
    // Runs on a change of owner as well as on unmount, so the service of the old account is
    // stopped before the next one is created.
    return () => {
      unsubscribe()
      created.stop()
      service.current = null
    }
  }, [owner])

  const unresponsive = useUnresponsiveDevices()
  const { status, connectionEpoch, presenceVersion, sharedTaskConnection, recoveringDeviceIds } = link
  // These serve as effect dependencies, so their number and order must stay the same between
  // renders.
  const news = [status, connectionEpoch, presenceVersion, sharedTaskConnection, recoveringDeviceIds, unresponsive]
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have brought a computer within reach
  useEffect(() => service.current?.wake(), news)
  return null
}
