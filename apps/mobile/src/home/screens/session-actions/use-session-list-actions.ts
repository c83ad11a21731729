/*
 * Holds the state and handlers behind a list's swipes, options sheet and rename dialog. Both
 * swipes and sheet actions end in runSessionListAction, which writes through patchSession and
 * reports failures; archive adds a schedule check and an undo offer on the way. Sheet actions that
 * may ask a question are parked in a ref and run only when the sheet reports that it has closed,
 * so handleSessionSheetClosed must be wired to it.
 */
import { useCallback, useMemo, useRef, useState } from 'react'
import type { SessionPatch } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { WordedError } from '@/lib/coded-error'
import { readText } from '@/lib/read-record'
import { showAlert } from '@/platform/device/alerts'
import { confirmArchiveWithSchedules, loadActiveBoundScheduleNames } from '@/sessions/session-actions/bound-schedules'
import { markSessionRead } from '@/sessions/session-actions/mark-session-read'
import {
  type ListChange,
  type SessionPatchRequest,
  patchSession as writePatch,
} from '@/sessions/session-actions/patch-session'
import {
  createSwipeRowRegistry,
  type SessionRowAction,
  statusToggleAction,
  swipeActionPatch,
} from '@/sessions/store/lists/session-row-actions'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { resolveSessionWriteDevices, remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { archiveUndo, clearArchiveUndo, showTaskArchiveUndo } from '@/ui/archive-undo/archive-undo-notice'
import { showConfirm } from '@/ui/sheets/confirm'
import type { SessionSwipeControls } from '../swipe/swipeable-session-row'

interface Options {
  animateListChange?: ListChange
  preferredRpcDeviceId?: string
}

/** What a list offers for each of its tasks: by a swipe, in a sheet, and in the dialogs behind it. */
export function useSessionListActions({ animateListChange, preferredRpcDeviceId }: Options = {}) {
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const [actionSheetSession, setActionSheetSession] = useState<RemoteSession | null>(null)
  const [renameSessionTarget, setRenameSessionTarget] = useState<RemoteSession | null>(null)
  const [renameSessionDraft, setRenameSessionDraft] = useState('')
  // Passing the function itself lets React call it once, so the same registry serves for as long
  // as the hook is mounted.
  const [swipeRegistry] = useState(createSwipeRowRegistry)
  // A ref, because parking an action needs no render and the closed handler must read the newest
  // value.
  const afterSheet = useRef<(() => void) | null>(null)
  const alertFailure = useCallback(
    (error: unknown, title = 'session.menu.changeFailed') =>
      showAlert({ title: t(title), message: humanizeRemoteError(error) }),
    [t],
  )
  const titleOf = useCallback(
    ({ title }: RemoteSession) => projectDraftSessionTitle(title, t('session.menu.unnamedTitle')),
    [t],
  )

  // All the writes of this hook that change a session's fields pass here, so they share the same
  // device preference and list animation. The optional steps are used by archive alone.
  const patchSession = useCallback(
    (
      session: RemoteSession,
      patch: SessionPatch,
      steps?: Pick<SessionPatchRequest, 'preflight' | 'beforeOptimistic' | 'onGone'>,
    ) => writePatch({ session, patch, invoke, ...steps, preferredRpcDeviceId, animateListChange }),
    [invoke, preferredRpcDeviceId, animateListChange],
  )

  /** Back where it was, with its pin. */
  const undoArchive = useCallback(
    (session: RemoteSession) => {
      // session is the object from before the archive, so its pinnedAt is the old one. A task that
      // had no pin gets an explicit null.
      const patch: SessionPatch = { status: 'active', pinnedAt: session.pinnedAt ?? null }
      const shardId = resolveSessionWriteDevices(session.id, session, preferredRpcDeviceId)?.shardId
      // Puts the task back in the local store before the device has answered. Without a known
      // shard this step is skipped, but the patch is still tried.
      if (shardId) store.upsertDeviceSession(shardId, session.deviceLinkDeviceName ?? '', { ...session, ...patch })
      void patchSession(session, patch).catch(alertFailure)
    },
    [patchSession, preferredRpcDeviceId, alertFailure],
  )

  // Archives with a question about bound schedules first, and an offer to undo. The offer is
  // withdrawn if the write fails or the session turns out to be gone.
  const archive = useCallback(
    async (session: RemoteSession) => {
      const deviceId = resolveSessionWriteDevices(session.id, session, preferredRpcDeviceId)?.rpcDeviceId
      const preflight = async (isLatest: () => boolean) => {
        const source = readText(session.source)
        const names = deviceId
          ? await loadActiveBoundScheduleNames({ deviceId, invoke, sessionId: session.id, source })
          : []
        // Loading the names takes time, so isLatest is asked afterwards: a request that has been
        // overtaken opens no dialog.
        return isLatest() && confirmArchiveWithSchedules(t, names)
      }
      let noticeId: number | undefined
      const beforeOptimistic = () => {
        showTaskArchiveUndo(titleOf(session), () => undoArchive(session))
        // The id is read right after showing, so that withdrawing later clears this notice and not
        // one for another task.
        noticeId = archiveUndo.notice.get()?.id
      }
      const withdrawOffer = () => {
        // Still undefined if the write ended before any notice was shown; then there is nothing to
        // clear.
        if (noticeId !== undefined) clearArchiveUndo(noticeId)
      }
      try {
        await patchSession(session, swipeActionPatch('archive'), { preflight, beforeOptimistic, onGone: withdrawOffer })
      } catch (error) {
        withdrawOffer()
        // Thrown on so that runSessionListAction can close the row and show the alert.
        throw error
      }
    },
    [patchSession, preferredRpcDeviceId, invoke, t, titleOf, undoArchive],
  )

  const runSessionListAction = useCallback(
    (session: RemoteSession, action: SessionRowAction) => {
      const run = action === 'archive' ? archive(session) : patchSession(session, swipeActionPatch(action))
      // Catches failures of both paths. The row left open by a swipe is closed before the alert
      // appears.
      run.catch((error) => {
        swipeRegistry.closeOpenRow()
        alertFailure(error)
      })
    },
    [archive, patchSession, swipeRegistry, alertFailure],
  )

  const runSessionMenuAction = useCallback(
    async (session: RemoteSession, action: SessionRowAction) => {
      // Rename writes nothing yet: it fills the draft and opens the dialog, and
      // confirmRenameSession does the rest.
      if (action === 'rename') {
        setRenameSessionDraft(titleOf(session))
        setRenameSessionTarget(session)
        return
      }
      const title = titleOf(session).trim() || t('devices.list.untitled')
      // Only delete asks here. Archive has its own question in its preflight, and the others go on
      // at once.
      const goesOn =
        action !== 'delete' ||
        (await showConfirm({
          title: t('devices.list.alert.deleteTitle'),
          message: t('devices.list.alert.deleteMessage', { title }),
          cancelLabel: t('devices.common.cancel'),
          confirmLabel: t('devices.common.delete'),
          destructive: true,
          cancelable: true,
        }))
      if (goesOn) runSessionListAction(session, action)
    },
    [runSessionListAction, titleOf, t],
  )

  /** Whatever asks a question of its own waits until the sheet is gone. */
  const handleSessionSheetAction = useCallback(
    (action: SessionRowAction) => {
      // This closes the sheet, but actionSheetSession still holds the task in this call, so the
      // next lines can use it.
      setActionSheetSession(null)
      if (!actionSheetSession) return
      const run = () => void runSessionMenuAction(actionSheetSession, action)
      // These three can open a dialog, so they wait for handleSessionSheetClosed. Pin, unpin and
      // restore run right away while the sheet closes.
      if (action === 'rename' || action === 'delete' || action === 'archive') afterSheet.current = run
      else run()
    },
    [actionSheetSession, runSessionMenuAction],
  )
  const handleSessionSheetClosed = useCallback(() => {
    const run = afterSheet.current
    // Emptied before running, so a later close can't repeat the action. Closing without a choice
    // finds null and does nothing.
    afterSheet.current = null
    run?.()
  }, [])

  const confirmRenameSession = useCallback(() => {
    const title = renameSessionDraft.trim()
    // A title of nothing but spaces is ignored and the dialog stays open.
    if (!renameSessionTarget || !title) return
    setRenameSessionTarget(null)
    if (title === (renameSessionTarget.title ?? '') || title === titleOf(renameSessionTarget)) return
    patchSession(renameSessionTarget, { title }).catch((error) =>
      alertFailure(error, 'devices.list.alert.renameFailed'),
    )
  }, [renameSessionDraft, renameSessionTarget, titleOf, patchSession, alertFailure])

  const sessionSwipeControls = useMemo(
    (): SessionSwipeControls => ({
      registry: swipeRegistry,
      onTogglePin: (session) => runSessionListAction(session, session.pinnedAt ? 'unpin' : 'pin'),
      // The same swipe serves both ways: the session's status decides which action is run.
      onArchive: (session) => runSessionListAction(session, statusToggleAction(session.status).action),
      onShowOptions: setActionSheetSession,
      onMarkRead(session) {
        // Marking as read needs a device to call. If none is found, an alert with its own wording
        // is shown instead.
        const devices = resolveSessionWriteDevices(session.id, session, preferredRpcDeviceId)
        if (devices) void markSessionRead(session, devices.rpcDeviceId, invoke).catch(alertFailure)
        else alertFailure(new WordedError(t('devices.list.error.sessionDeviceNotFound')))
      },
    }),
    [swipeRegistry, runSessionListAction, preferredRpcDeviceId, invoke, alertFailure, t],
  )

  return {
    ...{ patchSession, sessionSwipeControls, swipeRegistry },
    ...{ actionSheetSession, setActionSheetSession, handleSessionSheetAction, handleSessionSheetClosed },
    ...{ renameSessionTarget, renameSessionDraft, setRenameSessionDraft, confirmRenameSession },
    // Leaves the draft as it is; the next rename overwrites it before the dialog opens.
    closeRenameSession: () => setRenameSessionTarget(null),
  }
}
export type SessionListActions = ReturnType<typeof useSessionListActions>
