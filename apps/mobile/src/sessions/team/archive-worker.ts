/*
 * Archives a team worker in two halves: the local session list shows the result before the request
 * goes out, and the answer then confirms or undoes it. sendWorkerHome begins the optimistic
 * change, awaits archiveBrumeWorker and hands the outcome to the function it got back.
 */
import type { BrumeTeamWorker } from 'tamber-shared/team/team'
import { sessionMetaWriteGuard, sessionPendingWrites, writeGuardFields } from '../store/lists/session-meta-writes'
import { resolveSessionWriteDevices, remoteSessionStore as store } from '../store/remote-session-store'
import { archiveBrumeWorker } from './actions/team-actions'
import type { TeamHost } from './actions/team-host'

/** Shows the worker's session as archived at once. The returned function is told whether its computer agreed. */
export function beginOptimisticWorkerArchive(sessionId: string, deviceId: string): (succeeded: boolean) => void {
  // Read before the patch below, because this is the state that a refusal puts back.
  const session = store.getSession(sessionId) ?? null
  const devices = resolveSessionWriteDevices(sessionId, session, deviceId)
  const guard = sessionMetaWriteGuard.begin(sessionId, writeGuardFields({ status: 'archived' }))
  const release = sessionPendingWrites.track(sessionId, ['status'])
  if (devices) store.applySessionPatch(devices.shardId, sessionId, { status: 'archived' })
  return (succeeded) => {
    release()
    if (!devices) return
    const { shardId } = devices
    // A newer write to the same session may have begun while the request was under way; putting
    // the old session back would then overwrite it.
    if (!succeeded && session && guard.isLatest()) {
      const listed = store.getSessions().find(({ deviceLinkDeviceId }) => deviceLinkDeviceId === shardId)
      const name = listed?.deviceLinkDeviceName || session.deviceLinkDeviceName || shardId
      store.upsertDeviceSession(shardId, name, session)
    }
    // Asked for after success as well as refusal, so the list ends on what the computer itself
    // reports.
    store.requestReseed(shardId)
  }
}

interface Archiving {
  host: TeamHost
  leadSessionId: string
  leadDeviceId: string
  worker: Pick<BrumeTeamWorker, 'workerId' | 'sessionId' | 'executionDevice'>
}
/** Sends one worker home. Where its computer refuses, everything is as before. */
export async function sendWorkerHome({ host, leadSessionId, leadDeviceId, worker }: Archiving): Promise<void> {
  const { workerId, sessionId, executionDevice } = worker
  const finish = beginOptimisticWorkerArchive(sessionId, executionDevice?.deviceId ?? leadDeviceId)
  try {
    await archiveBrumeWorker(host, leadSessionId, workerId)
    finish(true)
  } catch (error) {
    finish(false)
    // Thrown on after the rollback, so that the caller still learns why it failed.
    throw error
  }
}
