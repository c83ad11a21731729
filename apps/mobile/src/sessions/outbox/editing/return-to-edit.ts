/*
 * Takes a failed session creation back to its draft. A task that is ready already is reported at
 * once, or after its follow-ups are merged; otherwise it is prepared and the draft is kept either
 * through stashDraft or in its outbox record. The target given to onReady says which:
 * editSessionId for memory, recoverySessionId for the outbox. The account, the task and the
 * caller's condition are checked again after the waits, as each can change meanwhile.
 */
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { i18n } from '@/i18n/i18n'
import {
  beginNewSessionReturnToEdit,
  getNewSessionCreationTask,
  markNewSessionDurableEditReady,
  mergeNewSessionEditFollowUps,
  prepareNewSessionCreationForEdit,
  stashNewSessionDraftForEdit,
} from '../../new-session/creation-tasks'
import { getCurrentMobileOutboxRecords, mobileDurableOutbox } from '../records/mobile-outbox'

/** Where the draft of a failed creation is found again: in memory, or in the outbox. */
export type ReturnToEditTarget = { deviceId: string; deviceName: string } & (
  | { editSessionId: string }
  | { recoverySessionId: string }
)

export interface ReturnToEditOptions {
  sessionId: string
  deviceId: string
  /**
   * Once the draft is being prepared, a false here no longer stops it from being kept; it only
   * stops onReady.
   */
  isCurrent: () => boolean
  onReady: (target: ReturnToEditTarget) => void | Promise<void>
  getToken: () => Promise<string | null>
  stashDraft?: typeof stashNewSessionDraftForEdit
}

/** Gives back what the user wrote for a session that could not be created, with all that was sent behind it. */
export async function returnNewSessionToEdit(options: ReturnToEditOptions): Promise<void> {
  const { sessionId, deviceId, onReady, getToken, stashDraft = stashNewSessionDraftForEdit } = options
  const owner = getMobileAuthOwner()
  const task = getNewSessionCreationTask(sessionId)
  const isCurrent = () => isMobileAuthOwnerCurrent(owner) && options.isCurrent()
  // Compares the object itself, so another task under the same session id does not pass.
  const isSameTask = () => getNewSessionCreationTask(sessionId) === task
  if (task?.deviceId !== deviceId || !isCurrent()) return

  if (task.readyForEdit && !task.returningToEdit) {
    const { deviceName } = task
    if (task.readyForEdit === 'memory') return void (await onReady({ deviceId, deviceName, editSessionId: sessionId }))
    await mergeNewSessionEditFollowUps(sessionId, deviceId, getToken)
    if (!isCurrent() || getNewSessionCreationTask(sessionId)?.deviceId !== deviceId) return
    return void (await onReady({ deviceId, deviceName, recoverySessionId: sessionId }))
  }

  // Without a release function the return has not begun and nothing needs ending. Otherwise the
  // finally block ends it, on early returns and errors too.
  const endReturning = beginNewSessionReturnToEdit(sessionId)
  if (!endReturning) return
  try {
    const prepared = await prepareNewSessionCreationForEdit(sessionId)
    if (!prepared || !isMobileAuthOwnerCurrent(owner) || !isSameTask()) return
    const { deviceName } = prepared
    const record = getCurrentMobileOutboxRecords().find(
      (candidate) =>
        candidate.accountId === owner.accountKey &&
        candidate.deviceId === deviceId &&
        candidate.item.sessionId === sessionId &&
        candidate.creation,
    )
    // No outbox record holds this creation, so the prepared draft goes to stashDraft.
    if (!record?.creation) {
      stashDraft(prepared)
      if (isCurrent()) await onReady({ deviceId, deviceName, editSessionId: sessionId })
      return
    }
    // The record is suspended, failed and ready for editing in one update, before the follow-ups
    // are merged. The task is marked ready only after both, so an error in between leaves it
    // unmarked.
    await mobileDurableOutbox.update(record, {
      suspended: true,
      state: 'failed',
      error: prepared.error ?? record.error ?? i18n.t('session.screen.firstMessageNotSent'),
      creation: { ...record.creation, editReady: true },
    })
    await mergeNewSessionEditFollowUps(sessionId, deviceId, getToken)
    if (!isMobileAuthOwnerCurrent(owner) || !isSameTask()) return
    markNewSessionDurableEditReady(sessionId, deviceId)
    if (isCurrent()) await onReady({ deviceId, deviceName, recoverySessionId: sessionId })
  } finally {
    endReturning()
  }
}
