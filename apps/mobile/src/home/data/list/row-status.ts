/*
 * Works out the mark at the end of a task's row, of an automation's row and of a folded folder,
 * and writes the preview line under an automation. Marks start in statusOf, which reads a list
 * item and hands plain counts and flags to resolveMobileSessionRightStatus, so rows and folders
 * judge a task by the same rules. Groups are reduced after that: an automation to one run, a
 * folder to its strongest dot. No state is kept between calls.
 */
import type { OpenRecord } from 'tamber-shared/records'
import type { Translate } from '@/i18n/translator'
import { joinParts } from '@/labels/presentation-text'
import {
  projectSessionActivity,
  resolveCollapsedGroupRightStatus,
  resolveSessionRightStatus,
  type SessionRightStatus,
  sessionActivityAt,
} from '../tasks/session-activity'
import type { RemoteSessionListItem } from '../tasks/session-list-item'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
const DAY = 24 * HOUR

/** The mark of one task from what is known of it. */
export function resolveMobileSessionRightStatus(task: {
  interruption?: OpenRecord | null
  livePhase?: string
  liveAttention?: boolean
  pendingInteractionCount: number
  running?: boolean
  scheduleUnreadCount: number
  scheduleHasUnreadFailedRun?: boolean
}): SessionRightStatus {
  const { pendingInteractionCount: pending, scheduleUnreadCount: unread, scheduleHasUnreadFailedRun: failed } = task
  // An unread failed run outranks unread successes: with 3 unread and a failure the terminal state
  // is 'error', with 3 unread alone 'completed', with neither undefined. Pending interactions
  // raise attention even where the live activity does not ask for it.
  return resolveSessionRightStatus(
    projectSessionActivity({
      sessionId: '',
      interruption: task.interruption,
      terminal: failed ? 'error' : unread > 0 ? 'completed' : undefined,
      livePhase: task.livePhase,
      waitingForUser: pending > 0,
      running: task.running === true,
      attention: task.liveAttention === true || pending > 0 || unread > 0 || failed === true,
    }),
  )
}

/**
 * Live activity and schedule are separate sources and either is enough; a missing one counts as
 * not running.
 */
const isAtWork = ({ liveActivity, scheduleInfo }: RemoteSessionListItem): boolean =>
  liveActivity?.phase === 'running' || scheduleInfo?.running === true

/**
 * The running argument can only add to what the item says: when it is false, isAtWork still
 * decides.
 */
const statusOf = (item: RemoteSessionListItem, running = false): SessionRightStatus =>
  resolveMobileSessionRightStatus({
    interruption: item.session,
    livePhase: item.liveActivity?.phase,
    liveAttention: item.liveActivity?.attention,
    pendingInteractionCount: item.pendingInteractionCount,
    running: running || isAtWork(item),
    scheduleUnreadCount: item.scheduleInfo?.unreadCount ?? 0,
    scheduleHasUnreadFailedRun: item.scheduleInfo?.hasUnreadFailedRun,
  })

/** The run of a group that was active last. */
export function latestMobileSessionRow(item: RemoteSessionListItem): RemoteSessionListItem {
  const time = ({ session }: RemoteSessionListItem) => Date.parse(sessionActivityAt(session))
  // On equal times the earlier entry stays. The reduce has no start value, so a group must hold at
  // least one run; an item without a group is its own latest row.
  return item.automationGroup?.items.reduce((latest, run) => (time(run) > time(latest) ? run : latest)) ?? item
}

/** A row's mark, and the task that it is about: of a folded group the one that failed. */
export function resolveMobileSessionRowStatus(
  item: RemoteSessionListItem,
  running: boolean,
  expanded = false,
): { status: SessionRightStatus; target: RemoteSessionListItem } {
  const latest = latestMobileSessionRow(item)
  // The caller's running flag is applied to the latest run alone; the runs of a folded group are
  // judged below from their own data.
  const latestKind = statusOf(latest, running)
  const runs = item.automationGroup?.items
  if (!runs || expanded) return { status: latestKind, target: latest }
  const statuses = runs.map((run) => statusOf(run))
  // With statuses ['done', 'error', 'error'] this picks the run at 1, the first failure. Without
  // one indexOf gives -1, the lookup gives undefined, and the target falls back to the latest run.
  const failed = runs[statuses.indexOf('error')]
  const tone = failed ? 'error' : statuses.includes('done') ? 'done' : undefined
  const status = resolveCollapsedGroupRightStatus({ collapsed: true, latestKind, tone })
  return { status, target: failed ?? latest }
}

/**
 * The order is the ranking: find stops at the first one present, so one failed task hides the dots
 * of all those waiting or done.
 */
const DOTS = ['error', 'awaiting', 'done'] as const

/** What a folded folder tells of its tasks: whether any runs, and the strongest mark. */
export function resolveMobileCollapsedGroupStatus(
  items: readonly RemoteSessionListItem[],
  isRunning: (sessionId: string) => boolean,
): { running: boolean; dot: (typeof DOTS)[number] | null } {
  // An automation counts as its runs, not as one row, so a failure in an older run still reaches
  // the folder.
  const members = items.flatMap((item) => item.automationGroup?.items ?? [item])
  const atWork = members.map((member) => isRunning(member.session.id) || isAtWork(member))
  const statuses = new Set(members.map((member, at) => statusOf(member, atWork[at])))
  return { running: atWork.includes(true), dot: DOTS.find((dot) => statuses.has(dot)) ?? null }
}

/** The line under an automation's row: what it wants, or when it runs next. */
export function automationGroupPreview(
  { scheduleInfo, pendingInteractionCount: waiting }: RemoteSessionListItem,
  runCount: number,
  t: Translate,
  now: number = Date.now(),
): string {
  const text = (key: string, count: number) => t(`devices.list.preview.${key}`, { count })
  const unread = scheduleInfo?.unreadCount ?? 0
  // What wants the user comes before the running state and the next run; both counts can stand in
  // one line.
  if (unread > 0 || waiting > 0) {
    return joinParts([unread > 0 && text('needAttention', unread), waiting > 0 && text('waiting', waiting)])
  }
  if (scheduleInfo?.running) return t('devices.list.preview.automationRunning')
  const runs = text('runCount', runCount)
  if (scheduleInfo?.allSchedulesStopped) return joinParts([t('devices.list.preview.stopped'), runs])
  const { nextFireAt, scheduleStatus } = scheduleInfo ?? {}
  if (scheduleStatus !== 'active' || nextFireAt === undefined) return text('totalRuns', runCount)
  // In milliseconds. An overdue run gives a negative wait and reads as imminent. Units are rounded
  // down: 90 minutes is over HOUR, and 1.5 becomes 1 hour.
  const wait = nextFireAt - now
  if (wait < MINUTE) return joinParts([t('devices.list.preview.imminent'), runs])
  if (wait < HOUR) return joinParts([text('nextRunMinutes', Math.floor(wait / MINUTE)), runs])
  if (wait < DAY) return joinParts([text('nextRunHours', Math.floor(wait / HOUR)), runs])
  return joinParts([text('nextRunDays', Math.floor(wait / DAY)), runs])
}
