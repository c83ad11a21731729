/*
 * Makes the preview line of a task and picks the runs of an automation that stay in sight. Both
 * look at pending requests, live phase and schedule state, each by its own rules. The folding
 * itself is left to getSessionListCollapseView, which gets only the activity time and the test for
 * attention from here.
 */
import { appTexts, presentationText, type TextSource } from '@/labels/presentation-text'
import { toMillis } from '@/resources/schedules/schedule-records'
import { getSessionListCollapseView } from './list-collapse'
import { hasPendingSessionInterruption } from './session-activity'
import type { RemoteSessionListItem } from './session-list-item'

const AWAITED: Record<string, [key: string, fallback: string]> = {
  permission: ['permission', '等待授权'],
  plan_review: ['planReview', '等待计划审阅'],
  ask_user_question: ['answer', '等待你的回复'],
}
/**
 * Blank text comes out as null, which lets a running task go on to its general words.
 */
const oneLine = (text: string | null | undefined): string | null => text?.replace(/\s+/g, ' ').trim() || null

/** The one line under a task's title: what it waits for, what it does, or what was said last. */
export function buildRemoteSessionCardPreview(
  item: RemoteSessionListItem,
  { running = false, localizer = appTexts }: { running?: boolean; localizer?: TextSource } = {},
): string | null {
  const { liveActivity, scheduleInfo, session } = item
  const text = ([key, fallback]: [string, string]) =>
    presentationText(localizer, `devices.presentation.sessionList.preview.${key}`, fallback)
  // Waiting for the user wins over running. An interactionKind that AWAITED does not list gets the
  // general words for attention.
  if (item.pendingInteractionCount > 0 || liveActivity?.phase === 'needs-interaction') {
    return text(AWAITED[liveActivity?.interactionKind ?? ''] ?? ['attention', '等待你处理'])
  }
  // The caller's flag decides here, not the live phase: without it the last message shows even
  // while liveActivity says "running".
  if (!running) return oneLine(item.messagePreview)
  const doing = liveActivity?.phase === 'running' ? oneLine(liveActivity.compactDetail) : null
  if (doing) return doing
  const isAutomation = scheduleInfo?.running || session.source === 'scheduler'
  return text(isAutomation ? ['automationRunning', '自动化执行中'] : ['running', '运行中'])
}

/** The runs of an automation that stay in sight before the fold. */
export function getRemoteSessionPreviewCollapse(
  items: readonly RemoteSessionListItem[],
  options: { limit?: number; nowMs?: number; isSessionRunning?: (sessionId: string) => boolean },
) {
  const { limit, nowMs = Date.now(), isSessionRunning } = options
  const stands = (item: RemoteSessionListItem): boolean =>
    needsAttention(item) ||
    item.scheduleInfo?.running === true ||
    item.liveActivity?.phase === 'running' ||
    isSessionRunning?.(item.session.id) === true
  const { visibleEntries, hiddenCount, totalCount } = getSessionListCollapseView({
    entries: items,
    minVisibleCount: limit,
    nowMs,
    getActivityMs: (item) => toMillis(item.lastActivityAt),
    // A group's own live activity is that of its primary run, so the other runs are asked too; one
    // that stands keeps the whole row in sight.
    hasAttentionEntry: (item) => stands(item) || item.automationGroup?.items.some(stands) === true,
  })
  return { visibleItems: visibleEntries, hiddenCount, totalCount }
}

/**
 * Wider than the check that picks a group's primary run: a waiting request, an unread run or an
 * error phase without attention is enough.
 */
function needsAttention({ session, liveActivity, scheduleInfo, pendingInteractionCount }: RemoteSessionListItem) {
  const phase = liveActivity?.phase
  return (
    hasPendingSessionInterruption(session) ||
    pendingInteractionCount > 0 ||
    (scheduleInfo?.unreadCount ?? 0) > 0 ||
    liveActivity?.attention === true ||
    phase === 'needs-interaction' ||
    phase === 'error'
  )
}
