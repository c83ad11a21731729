import { useEffect, useRef } from 'react'
import { isMobileAuthOwnerCurrent, mobileAuthOwner } from '@/auth/auth-owner'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useDeviceLinkState,
} from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { sessionCreations } from '../creation/session-creations'
import { worktreeLedger } from './worktree-ledger'
import { isExactRemoteSessionClaimed, recoverPendingPrecreatedWorktrees } from './worktree-recovery'

/** Until it is known whether a session was made, its worktree waits: so long until the next look. */
const DEFERRED_MS = 5_000

/**
 * Takes back worktrees whose sessions were never made: after the start, on a new connection, on coming back, and when a
 * computer does.
 */
export function PrecreatedWorktreeRecoveryBridge(): null {
  const owner = useStore(mobileAuthOwner)
  const { status, connectionEpoch } = useDeviceConnection()
  const presenceVersion = useDeviceLinkState((link) => link.presenceVersion)
  const { openLink, invoke } = useDeviceLinkOperations()
  const isActive = useStore(appState) === 'active'
  /** One run at a time. */
  const running = useRef<Promise<void>>(Promise.resolve())

  // biome-ignore lint/correctness/useExhaustiveDependencies: a computer that was away may be there now
  useEffect(() => {
    if (!owner.accountId || status !== 'online' || !isActive) return
    let isLive = true
    let timer: ReturnType<typeof setTimeout> | undefined
    const isCurrent = () => isLive && isMobileAuthOwnerCurrent(owner)
    const run = async () => {
      let isDeferred = false
      await recoverPendingPrecreatedWorktrees(owner.accountId, {
        ledger: worktreeLedger,
        openLink,
        isSessionClaimed: (deviceId, sessionId) =>
          isExactRemoteSessionClaimed(sessionId, (id) => invoke(deviceId, 'local-db:sessions:get', [id])),
        cancelPrecreated: (deviceId, worktree) => invoke(deviceId, 'worktree:cancel-precreated', [worktree]),
        shouldDefer(worktree) {
          const isOpen = sessionCreations.isUndecided(worktree.sessionId)
          isDeferred ||= isOpen
          return isOpen
        },
        isCurrent,
      })
      if (isDeferred && isCurrent()) timer = setTimeout(start, DEFERRED_MS)
    }
    const start = () => {
      running.current = running.current.then(run).catch(() => undefined)
    }
    start()
    return () => {
      isLive = false
      clearTimeout(timer)
    }
  }, [owner, status, connectionEpoch, presenceVersion, isActive, openLink, invoke])
  return null
}
