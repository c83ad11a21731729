/*
 * Keeps track of which tasks are chosen for a bulk action and works out what each action would do
 * to them. The selection is a plain list of ids, and each change returns a new list. For the
 * chosen sessions an action's rule picks its candidates, from which the counts and the
 * confirmation texts follow; the summaries then decide which actions are offered. Nothing here
 * carries an action out.
 */
import { appTexts, presentationText, type TextSource } from '@/labels/presentation-text'
import type { RemoteSession } from '@/sessions/store/remote-session'
import type { RemoteSessionListItem } from './session-list-item'

export type MobileSessionBulkAction = 'pin' | 'unpin' | 'archive' | 'restore' | 'delete'

/** What an action would do to the chosen tasks. */
export interface MobileSessionBulkSummary {
  action: MobileSessionBulkAction
  /** Those it applies to, in the order in which they were chosen. */
  candidates: RemoteSession[]
  /**
   * Chosen tasks to which the action doesn't apply. Together with the candidates they make up the
   * whole selection.
   */
  skippedCount: number
  title: string
  description: string
  confirmText: string
}

/**
 * A new id goes to the end, which keeps the order of choosing, and an id already there is removed.
 * Without an id the result is still a fresh copy, so callers may treat it as their own.
 */
export function toggleSessionSelection(selection: readonly string[], sessionId?: string | null): string[] {
  if (!sessionId) return [...selection]
  return selection.includes(sessionId) ? selection.filter((id) => id !== sessionId) : [...selection, sessionId]
}

/**
 * Drops ids that are no longer visible. The result keeps the order of the selection, not that of
 * the visible list.
 */
export function pruneSessionSelection(selection: readonly string[], visibleIds: readonly string[]): string[] {
  const visible = new Set(visibleIds)
  return selection.filter((id) => visible.has(id))
}

/** A group's row stands for all its runs. */
export const sessionIdsForListItem = ({ automationGroup, session }: RemoteSessionListItem): readonly string[] =>
  automationGroup?.sessionIds ?? [session.id]
/**
 * The one place that says which tasks an action fits. Pinning needs an active task, while
 * unpinning also takes an archived one that is still pinned. No action applies to a deleted task.
 */
const ACTIONS: Record<MobileSessionBulkAction, { name: string; appliesTo: (session: RemoteSession) => boolean }> = {
  pin: { name: '置顶', appliesTo: ({ status, pinnedAt }) => status === 'active' && !pinnedAt },
  unpin: { name: '取消置顶', appliesTo: ({ status, pinnedAt }) => status !== 'deleted' && Boolean(pinnedAt) },
  archive: { name: '归档', appliesTo: ({ status }) => status === 'active' },
  restore: { name: '取消归档', appliesTo: ({ status }) => status === 'archived' },
  delete: { name: '删除', appliesTo: ({ status }) => status !== 'deleted' },
}

export function summarizeMobileSessionBulkAction(
  selected: readonly RemoteSession[],
  action: MobileSessionBulkAction,
  localizer: TextSource = appTexts,
): MobileSessionBulkSummary {
  const { name, appliesTo } = ACTIONS[action]
  const candidates = selected.filter(appliesTo)
  const count = candidates.length
  // With five tasks chosen, two of them archived and three active, "archive" has three candidates
  // and skips two.
  const skippedCount = selected.length - count
  const text = (key: string, fallback: string, values?: object) =>
    presentationText(localizer, `devices.presentation.bulk.${key}`, fallback, { ...values })
  // Resolved first because the title and the description both contain the action's name.
  const confirmText = text(`action.${action}`, name)
  const skipped = skippedCount > 0 ? `，将跳过 ${skippedCount} 个不适用的任务` : ''
  // These are for placeholders in the looked-up texts; the fallbacks have the same numbers already
  // written in.
  const values = { action: confirmText, count, skippedCount }
  return {
    action,
    candidates,
    skippedCount,
    confirmText,
    title: text('title', `${confirmText} ${count} 个任务`, values),
    description: text(
      skippedCount > 0 ? 'descriptionWithSkipped' : 'description',
      `将对当前选中的 ${count} 个任务执行${confirmText}${skipped}。`,
      values,
    ),
  }
}

export const isMobileSessionBulkActionAvailable = ({ candidates }: MobileSessionBulkSummary): boolean =>
  candidates.length > 0
/**
 * Needs a summary for each of the five actions, made from the same selection. Deletion is returned
 * in a list of its own so that it can be shown apart; either list may be empty.
 */
export function visibleMobileSessionBulkActions(
  summaries: Readonly<Record<MobileSessionBulkAction, MobileSessionBulkSummary>>,
): { primary: MobileSessionBulkAction[]; destructive: MobileSessionBulkAction[] } {
  const offered = (actions: MobileSessionBulkAction[]) =>
    actions.filter((action) => isMobileSessionBulkActionAvailable(summaries[action]))
  return { primary: offered(['pin', 'unpin', 'archive', 'restore']), destructive: offered(['delete']) }
}
