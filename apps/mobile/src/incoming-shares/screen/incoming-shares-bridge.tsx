import { useRouter, useSegments } from 'expo-router'
import { useEffect, useRef } from 'react'
import { SHARE_INTAKE_PATH } from 'tamber-shared/links'
import { useAuth } from '@/auth/auth-context'
import { receiveIncomingShares } from '@/incoming-shares/receive-shares'
import { useIncomingShareBatch } from '@/incoming-shares/share-batches'
import { cleanupExpiredIncomingShares } from '@/incoming-shares/share-files'
import { appState } from '@/platform/device/app-state'

/** Takes in what other apps share, and asks once for each share where it is to go. */
export function IncomingShareBridge(): null {
  const { initialized, isAuthenticated } = useAuth()
  const batch = useIncomingShareBatch()
  const router = useRouter()
  const segments = useSegments()
  const offered = useRef<string | null>(null)
  useEffect(() => {
    void receiveIncomingShares().then(() => cleanupExpiredIncomingShares())
    return appState.subscribe(() => {
      if (appState.get() === 'active') void receiveIncomingShares()
    })
  }, [])
  // The device keeps one share at a time: the next may wait behind the one that was just taken.
  const id = batch?.id ?? null
  useEffect(() => {
    if (id === null) void receiveIncomingShares()
  }, [id])

  const isSigningIn = (segments[0] as string | undefined) === '(auth)'
  const isThere = segments.join('/') === SHARE_INTAKE_PATH.slice(1)
  const isOpen = batch !== null && batch.destination === undefined
  useEffect(() => {
    // A share that came back from its destination is offered anew.
    if (!isOpen) offered.current = null
    else if (initialized && isAuthenticated && !isSigningIn && offered.current !== id) {
      offered.current = id
      if (!isThere) router.push(SHARE_INTAKE_PATH)
    }
  }, [isOpen, id, initialized, isAuthenticated, isSigningIn, isThere, router])
  return null
}
