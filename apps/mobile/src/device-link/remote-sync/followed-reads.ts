import { type Clock, systemClock } from '@/lib/clock'
import { createRemoteReadRecovery } from './read-recovery'
import { createRemoteSyncCoordinator, type RemoteSyncRun } from './sync-coordinator'

/** Reads that go on only while somebody follows them: one at a time, and again by themselves after failures that heal. */
export function createFollowedReads(
  read: (run: RemoteSyncRun) => Promise<unknown>,
  isOnline: () => boolean,
  clock: Clock = systemClock,
) {
  const coordinator = createRemoteSyncCoordinator(read)
  let recovery: ReturnType<typeof createRemoteReadRecovery> | null = null
  const request = async (reason: string): Promise<void> => {
    if (recovery) await coordinator.request({ reason }).catch(() => undefined)
  }
  return {
    isFollowed: () => recovery !== null,
    /** Never fails, and reads nothing while nobody follows. */
    request,
    /** Until the returned function is called. */
    follow(): () => void {
      const mine = createRemoteReadRecovery(
        () => void request('retry'),
        () => recovery === mine && isOnline(),
        clock,
      )
      recovery = mine
      coordinator.setContext(mine)
      return () => {
        mine.dispose()
        if (recovery !== mine) return
        recovery = null
        coordinator.setContext(null)
      }
    },
    /** A read has ended with these failures. */
    settle(failures: readonly unknown[]): void {
      for (const failure of failures) recovery?.failed(failure)
      if (failures.length === 0) recovery?.succeeded()
    },
  }
}
