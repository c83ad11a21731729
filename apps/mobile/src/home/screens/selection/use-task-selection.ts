/*
 * Keeps the ids of the chosen tasks and runs one action on all of them. The ids lead to sessions
 * in the store, the sessions to a summary for each action, and the summaries to the list on offer.
 * run takes its candidates from that list, asks where needed, writes through the caller's
 * patchSession and chooses again whatever failed. chosen is null outside selection mode, and
 * pending names the action under way.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import type { SessionPatch } from 'tamber-shared/records'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { subscribeBackButton } from '@/platform/device/back-button'
import { countAutomatedSessions } from '@/sessions/session-actions/bound-schedules'
import { mobileSessionBulkPatch } from '@/sessions/session-actions/session-bulk-patch'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { showConfirm } from '@/ui/sheets/confirm'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import {
  type MobileSessionBulkAction,
  pruneSessionSelection,
  sessionIdsForListItem,
  summarizeMobileSessionBulkAction,
  toggleSessionSelection,
  visibleMobileSessionBulkActions,
} from '../../data/tasks/session-selection'

const ACTIONS: readonly MobileSessionBulkAction[] = ['pin', 'unpin', 'archive', 'restore', 'delete']
type Summaries = Record<MobileSessionBulkAction, ReturnType<typeof summarizeMobileSessionBulkAction>>

interface SelectionInput {
  /** All tasks that can be chosen now. */
  visibleIds: readonly string[]
  /**
   * Must reject when a write fails: run counts rejections to find which tasks to choose again.
   */
  patchSession(session: RemoteSession, patch: SessionPatch): Promise<void>
}

/** Several tasks chosen at once, and what can be done with all of them. */
export function useTaskSelection({ visibleIds, patchSession }: SelectionInput) {
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const [chosen, setChosen] = useState<string[] | null>(null)
  const [pending, setPending] = useState<MobileSessionBulkAction | null>(null)
  // Drops chosen ids that can no longer be chosen. When the length is unchanged the old array is
  // returned, so React sees the same state and a new but equal visibleIds causes no render loop.
  // With null, both lengths are undefined and null stays.
  useEffect(() => {
    setChosen((ids) => {
      const left = ids && pruneSessionSelection(ids, visibleIds)
      return left?.length === ids?.length ? ids : left
    })
  }, [visibleIds])

  const isSelecting = chosen !== null
  // Listens only during selection. It depends on the boolean and not on chosen, so toggling a task
  // doesn't subscribe again.
  useEffect(() => {
    if (!isSelecting) return
    return subscribeBackButton(() => {
      setChosen(null)
      return true
    })
  }, [isSelecting])

  const offer = useMemo(() => {
    // An id that the store doesn't know becomes an empty list, which flatMap drops.
    const sessions = (chosen ?? []).flatMap((id) => store.getSession(id) ?? [])
    const summaries = Object.fromEntries(
      ACTIONS.map((action) => [action, summarizeMobileSessionBulkAction(sessions, action)]),
    ) as Summaries
    const { primary, destructive } = visibleMobileSessionBulkActions(summaries)
    return [...primary, ...destructive].map((action) => summaries[action])
  }, [chosen])

  // Only archive and delete ask; the others go straight on. For archive, the message also tells
  // how many candidates have automations that continue, if there are any.
  const confirm = async ({ action, title, description, confirmText, candidates }: Summaries['archive']) => {
    if (action !== 'archive' && action !== 'delete') return true
    const automated = action === 'archive' ? await countAutomatedSessions(invoke, candidates) : 0
    const goingOn = automated > 0 ? `\n\n${t('devices.detail.bulk.automationsGoOn', { count: automated })}` : ''
    return showConfirm({
      title,
      message: description + goingOn,
      cancelLabel: t('devices.common.cancel'),
      confirmLabel: confirmText,
      destructive: action === 'delete',
      cancelable: true,
    })
  }

  const run = async (action: MobileSessionBulkAction) => {
    const summary = offer.find((one) => one.action === action)
    // An action that isn't on offer, or one pressed while another is pending, does nothing.
    if (!summary || pending) return
    const { candidates } = summary
    setPending(action)
    if (!(await confirm(summary))) {
      setPending(null)
      return
    }
    const patch = mobileSessionBulkPatch(action)
    // The writes all start before the selection is cleared, and the list leaves selection mode
    // without waiting for them. pending stays set until the last has settled.
    const writes = candidates.map((session) => patchSession(session, patch))
    setChosen(null)
    const outcomes = await Promise.allSettled(writes)
    setPending(null)
    // allSettled keeps the order of its input, so outcomes[at] belongs to candidates[at]. With 5
    // candidates and 2 rejections, the alert gets done 3 and failed 2, and those 2 are chosen
    // again.
    const failed = candidates.filter((_, at) => outcomes[at]?.status === 'rejected')
    if (failed.length === 0) return
    setChosen(failed.map(({ id }) => id))
    showAlert({
      title: t('devices.list.alert.actionFailed'),
      message: t('devices.detail.bulk.partialFailure', {
        done: candidates.length - failed.length,
        failed: failed.length,
      }),
    })
  }
  // toggle goes through all the ids of a list item, as one row can stand for several sessions, and
  // begins a selection if there was none. start replaces whatever was chosen.
  return {
    /** Null while nothing is being selected. */
    chosen,
    offer,
    pending,
    run,
    start: useCallback((session: RemoteSession) => setChosen([session.id]), []),
    toggle: useCallback(
      (item: RemoteSessionListItem) =>
        setChosen((ids) => sessionIdsForListItem(item).reduce<string[]>(toggleSessionSelection, ids ?? [])),
      [],
    ),
    stop: useCallback(() => setChosen(null), []),
  }
}
export type TaskSelection = ReturnType<typeof useTaskSelection>
