import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { giveUpNewSession, putAwayNewSession } from '../new-session/creation/session-creations'
import { isExplicitRemoteNotFoundError } from '../new-session/remote-not-found'
import {
  pickWriteFields,
  retryPatchWhileLatest,
  sessionMetaWriteGuard,
  sessionMetaWriteQueue,
  sessionPendingWrites,
  writeGuardFields,
} from '../store/lists/session-meta-writes'
import type { RemoteSession } from '../store/remote-session'
import { resolveSessionWriteDevices, remoteSessionStore as store } from '../store/remote-session-store'

/** Runs one change of a list exactly once, inside the list's own motion where it has one. */
export type ListChange = (step: () => void) => void

export interface SessionPatchRequest {
  session: RemoteSession
  patch: SessionPatch
  invoke: DeviceInvoke
  preferredRpcDeviceId?: string | null
  /** Asks whether to go on; the session is out of the lists meanwhile. */
  preflight?: (isLatest: () => boolean) => Promise<boolean>
  beforeOptimistic?: () => void
  /** The computer has no such session any more, and neither have the phone's lists. */
  onGone?: () => void
  animateListChange?: ListChange
}

type Guard = { isLatest(): boolean }

/**
 * Changes a session's status, title or pin: at once on the phone, then at its computer. A newer change of the same
 * fields makes an older one silent, whatever its answer.
 */
export async function patchSession(request: SessionPatchRequest): Promise<void> {
  const { session, patch, preflight } = request
  const leaves = patch.status === 'deleted' || patch.status === 'archived'
  if (leaves && (await giveUpNewSession(session.id))) return
  const devices = resolveSessionWriteDevices(session.id, session, request.preferredRpcDeviceId)
  if (!devices) throw new WordedError(i18n.t('devices.list.error.sessionDeviceNotFound'))
  const fields = Object.keys(patch)
  const change = listChange(request.animateListChange)
  const release = sessionPendingWrites.track(session.id, fields)
  let endPreview: (() => void) | null = null
  try {
    let guard: Guard = preflight
      ? sessionMetaWriteGuard.begin(session.id, ['archive-preflight'], ['status'])
      : sessionMetaWriteGuard.begin(session.id, writeGuardFields(patch))
    if (preflight) {
      await change(() => {
        if (guard.isLatest()) endPreview = store.beginSessionListRemovalPreview(session.id)
      })
      const agreed = guard.isLatest() && (await preflight(guard.isLatest))
      if (!guard.isLatest()) return
      if (!agreed) {
        release()
        store.requestReseed(devices.shardId)
        return
      }
      guard = sessionMetaWriteGuard.begin(session.id, writeGuardFields(patch))
    }
    await write(request, { ...devices, fields, guard, change, release })
  } finally {
    release()
    if (endPreview) await change(endPreview)
  }
}

interface Write {
  rpcDeviceId: string
  shardId: string
  fields: string[]
  guard: Guard
  change: (step: () => void) => Promise<void>
  release: () => void
}

async function write(request: SessionPatchRequest, to: Write): Promise<void> {
  const { session, patch, invoke, beforeOptimistic, onGone } = request
  const { rpcDeviceId, shardId, fields, guard, change, release } = to
  const { id } = session
  const previous = store.getSession(id) ?? session
  const updatedAt = () => store.getSession(id)?.updatedAt ?? null
  const apply = (next: SessionPatch) => void store.applySessionPatch(shardId, id, next)
  const movesRow = 'status' in patch || 'pinnedAt' in patch
  if (!guard.isLatest()) return
  beforeOptimistic?.()
  if (movesRow) await change(() => apply(patch))
  else apply(patch)
  try {
    const answer = await sessionMetaWriteQueue.enqueue(id, fields, () =>
      retryPatchWhileLatest(guard.isLatest, (assertStillLatest) =>
        invoke<SessionRecord | null>(rpcDeviceId, 'local-db:sessions:patch-meta', [id, patch], {
          preSend: assertStillLatest,
        }),
      ),
    )
    await noteLeft(id, patch.status)
    if (!answer || !guard.isLatest()) return
    apply(pickWriteFields(answer, fields, updatedAt()))
    if (sessionPendingWrites.consumeMaskedPush(id, fields)) store.requestReseed(shardId)
  } catch (error) {
    const reseed = () => void store.requestReseed(shardId)
    if (!guard.isLatest()) {
      reseed()
      throw error
    }
    if (fields.includes('status') && isExplicitRemoteNotFoundError(error)) {
      await noteLeft(id, 'deleted')
      apply({ status: 'deleted' })
      onGone?.()
      reseed()
      return
    }
    // What is put back must not be taken for the value that was on its way.
    release()
    const undo = () => {
      if (fields.includes('status')) store.upsertDeviceSession(shardId, shownDeviceName(shardId, session), previous)
      // A computer may leave out what is not set; it must go all the same.
      else apply(Object.fromEntries(fields.map((field) => [field, previous[field] ?? null])))
    }
    if (movesRow) await change(undo)
    else undo()
    reseed()
    throw error
  }
}

/** What could not be written down only brings the task back. */
async function noteLeft(sessionId: string, status: SessionPatch['status']): Promise<void> {
  if (status === 'archived' || status === 'deleted') await putAwayNewSession(sessionId, status).catch(() => undefined)
}

function shownDeviceName(shardId: string, session: RemoteSession): string {
  const listed = store.getSessions().find((row) => row.deviceLinkDeviceId === shardId)
  return listed?.deviceLinkDeviceName || session.deviceLinkDeviceName || shardId
}

/** A step of a list, awaited until the list has taken it. */
function listChange(animate?: ListChange): (step: () => void) => Promise<void> {
  return (step) =>
    new Promise((resolve, reject) => {
      const run = () => {
        try {
          step()
          resolve()
        } catch (error) {
          reject(error)
        }
      }
      if (animate) animate(run)
      else run()
    })
}
