/*
 * Sets an archived session back to active after something was sent in it, first in the local store
 * and then on the device that takes its writes. Calls for one session run one after another, so a
 * second call checks the status that the first one left behind. The status write shares its guard,
 * its pending mark and its queue with other metadata writes, and an answer that is no longer the
 * latest is not applied. Errors end here: the store is put right and a fresh list requested.
 */
import type { SessionPatch } from 'tamber-shared/records'
import { isSharedTaskPeer } from '@/device-link/client/scoped-peers'
import type { DeviceInvokeOptions } from '@/device-link/provider/device-link-types'
import { createSerialQueue } from '@/lib/serial-queue'
import { isExplicitRemoteNotFoundError } from '../new-session/remote-not-found'
import type { RemoteSession } from '../store/remote-session'
import { remoteSessionStore, resolveSessionWriteDevices } from '../store/remote-session-store'
import {
  pickWriteFields,
  retryPatchWhileLatest,
  sessionMetaWriteGuard,
  sessionMetaWriteQueue,
  sessionPendingWrites,
} from '../store/session-meta-writes'

export type UnarchiveInvoke = (
  deviceId: string,
  channel: string,
  args: unknown[],
  options?: DeviceInvokeOptions,
) => Promise<unknown>

/**
 * One queue per session; `users` counts the calls running or waiting in it, so that the entry can
 * go with the last of them.
 */
const chains = new Map<string, { run: ReturnType<typeof createSerialQueue>; users: number }>()
const FIELDS = ['status']

/** Conversations of bots and teams come and go with those, not with what is written in them. */
const isHostManagedSession = ({ source }: RemoteSession): boolean => source === 'bot' || source === 'bot-group'

/** Who writes in an archived session takes it up again. Never fails: the input itself is on its way already. */
export async function unarchiveSessionAfterSend(
  sessionId: string,
  deviceId: string,
  invoke: UnarchiveInvoke,
  readSession?: () => Promise<RemoteSession | null>,
): Promise<void> {
  const chain = chains.get(sessionId) ?? { run: createSerialQueue(), users: 0 }
  chains.set(sessionId, chain)
  // No await stands between the lookup and this count, so two sends at the same moment share one
  // chain.
  chain.users += 1
  try {
    await chain.run(() => unarchive(sessionId, deviceId, invoke, readSession))
  } catch {
    // The list of sessions is read again; what it says holds.
  } finally {
    chain.users -= 1
    if (chain.users === 0) chains.delete(sessionId)
  }
}

async function unarchive(
  sessionId: string,
  deviceId: string,
  invoke: UnarchiveInvoke,
  readSession?: () => Promise<RemoteSession | null>,
): Promise<void> {
  const store = remoteSessionStore
  const known = store.getSession(sessionId)
  // A failed read counts as no session, and the status check below then ends the call.
  const session = known ?? (await readSession?.().catch(() => null))
  if (session?.status !== 'archived' || session.brumeRole === 'worker') return
  if (isHostManagedSession(session) || isSharedTaskPeer(deviceId)) return
  const { rpcDeviceId, shardId } = resolveSessionWriteDevices(sessionId, session, deviceId) ?? {
    rpcDeviceId: deviceId,
    shardId: deviceId,
  }
  // Begun before the local patch, so that a newer status write made during the request can be
  // noticed.
  const guard = sessionMetaWriteGuard.begin(sessionId, FIELDS)
  const endPending = sessionPendingWrites.track(sessionId, FIELDS)
  try {
    if (known) store.applySessionPatch(shardId, sessionId, { status: 'active' })
    const answer = await sessionMetaWriteQueue.enqueue(sessionId, FIELDS, () =>
      retryPatchWhileLatest<SessionPatch | null>(guard.isLatest, async (preSend) => {
        const args = [sessionId, { status: 'active' }]
        return (await invoke(rpcDeviceId, 'local-db:sessions:patch-meta', args, { preSend })) as SessionPatch | null
      }),
    )
    // The store stays as it is when there is no answer or a newer write has taken over.
    if (!answer || !guard.isLatest()) return
    const patch = pickWriteFields(answer, FIELDS, store.getSession(sessionId)?.updatedAt)
    // Ended before the answer is applied; the `finally` block calls it again, so it has to bear a
    // second call.
    endPending()
    store.applySessionPatch(shardId, sessionId, patch)
    // A session the store did not know was not patched up front, so the list is asked for again.
    if (!known || sessionPendingWrites.consumeMaskedPush(sessionId, FIELDS)) store.requestReseed(shardId)
  } catch (error) {
    if (known && guard.isLatest()) {
      if (isExplicitRemoteNotFoundError(error)) store.applySessionPatch(shardId, sessionId, { status: 'deleted' })
      else {
        endPending()
        const name = store.getSessions().find(({ deviceLinkDeviceId }) => deviceLinkDeviceId === shardId)
        // Puts back the whole session as it was before the local patch, under the device name now
        // in use if one is listed.
        store.upsertDeviceSession(shardId, name?.deviceLinkDeviceName ?? known.deviceLinkDeviceName ?? shardId, known)
      }
    }
    store.requestReseed(shardId)
  } finally {
    endPending()
  }
}
