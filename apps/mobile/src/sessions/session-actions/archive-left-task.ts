/*
 * Archives a session by itself once a row of checks agrees, and offers to undo it. Local
 * conditions are tested again around each question to the computer, since the answers take time
 * and the user may come back meanwhile. The checks turn a failed question to the computer into a
 * refusal. After the patch the store is asked once more before the undo notice appears, and the
 * undo sends a second patch that restores status and pin.
 */
import type { SessionPatch } from 'tamber-shared/records'
import { isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { i18n } from '@/i18n/i18n'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { asRecord, readText } from '@/lib/read-record'
import { readRemoteResourceBlock } from '@/resources/read-remote-resource'
import { showTaskArchiveUndo } from '@/ui/archive-undo/archive-undo-notice'
import { composerContents } from '../composer/attachments/composer-contents'
import { readComposerDocumentDraft, readComposerDraft } from '../composer/drafts/mobile-composer-drafts'
import type { RemoteSession } from '../store/remote-session'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { loadConfirmedActiveBoundScheduleNames } from './bound-schedules'
import { patchSession } from './patch-session'
import { taskAutoArchive } from './task-auto-archive'

const CARD_ACTIONS = 'plugin-card-actions'

export interface LeftTask {
  session: RemoteSession
  deviceId: string
  invoke: DeviceInvoke
  /** The cards that asked for it. */
  cards: readonly string[]
  owner: MobileAuthOwner
}

/** Archives a task that its user has left, after making sure that nothing is lost by it. Any doubt leaves it alone. */
export async function autoArchiveLeftTask(task: LeftTask): Promise<void> {
  const { session, owner, invoke, deviceId } = task
  // True only while the same user is signed in, the coordinator is not at work on this session,
  // and the session is still active and not running. It reads the current state on each call and
  // must not be cached.
  const isAllowed = () =>
    isMobileAuthOwnerCurrent(owner) &&
    taskAutoArchive.getState(session.id) === 'inactive' &&
    store.getSession(session.id)?.status === 'active' &&
    !store.isSessionRunning(session.id)
  // One after another, so the first refusal spares the remaining questions.
  for (const agrees of [hostStillAllows, isFreeOfSchedules, hasNoDraft, isWorktreeClean])
    if (!isAllowed() || !(await agrees(task))) return
  // The last check was awaited too, so the state may have changed since the loop looked.
  if (!isAllowed()) return

  // Taken right before the patch: this record holds the pin that the undo gives back, and it may
  // be newer than the one the task came with.
  const archived = store.getSession(session.id) ?? session
  let isGone = false
  const onGone = () => {
    isGone = true
  }
  const patch = (record: RemoteSession, change: SessionPatch) =>
    patchSession({ session: record, patch: change, invoke, preferredRpcDeviceId: deviceId, onGone })
  try {
    await patch(archived, { status: 'archived' })
  } catch {
    return
  }
  // No undo is offered if the session is gone, if it still or again counts as active, or if
  // another user has signed in.
  if (isGone || store.getSession(session.id)?.status === 'active' || !isMobileAuthOwnerCurrent(owner)) return
  const title = projectDraftSessionTitle(session.title, i18n.t('session.menu.unnamedTitle')).trim()
  showTaskArchiveUndo(title || i18n.t('devices.list.untitled'), () => {
    // The notice can be pressed much later, when another user may be signed in.
    if (!isMobileAuthOwnerCurrent(owner)) return
    const back: SessionPatch = { status: 'active', pinnedAt: archived.pinnedAt ?? null }
    // The kept record still says active, so its status is corrected first: the patch has to start
    // from an archived session.
    void patch({ ...archived, status: 'archived' }, back).catch(() => undefined)
  })
}

/**
 * One card that still asks for it is enough, and the rest are then not read. A card that cannot be
 * read counts as not asking, and an empty list of cards gives false.
 */
async function hostStillAllows({ invoke, deviceId, session, cards }: LeftTask): Promise<boolean> {
  for (const cardId of cards) {
    const ref = { collectionId: 'plugin-results', kind: 'card', id: JSON.stringify([session.id, cardId]) }
    const target = { deviceId, deviceName: deviceId }
    const data = await readRemoteResourceBlock(invoke, target, ref, CARD_ACTIONS, i18n.language).catch(() => null)
    // Only a real true counts, not some other truthy value from the computer.
    if (asRecord(data?.taskArchive)?.auto === true) return true
  }
  return false
}

async function isFreeOfSchedules({ invoke, deviceId, session }: LeftTask): Promise<boolean> {
  const lookup = { deviceId, invoke, sessionId: session.id, source: readText(session.source) }
  const names = await loadConfirmedActiveBoundScheduleNames(lookup).catch(() => null)
  // Null means that the schedules are unknown. It has no length, so the comparison fails and the
  // task stays.
  return names?.length === 0
}

async function hasNoDraft({ session }: LeftTask): Promise<boolean> {
  const text = await readComposerDraft(session.id).catch(() => 'unreadable')
  const document = await readComposerDocumentDraft(session.id).catch(() => null)
  return !text?.trim() && !document && composerContents(session.id).contents.get().attachments.length === 0
}

async function isWorktreeClean({ invoke, deviceId, session }: LeftTask): Promise<boolean> {
  const preview = await invoke(deviceId, 'worktree:removal-preview', [session.id]).catch(() => null)
  const answer = asRecord(preview)
  // Without a worktree there is nothing to lose. With one, dirty has to be exactly false; {
  // hasWorktree: true } alone keeps the task where it is.
  return answer !== null && (answer.hasWorktree !== true || answer.dirty === false)
}
