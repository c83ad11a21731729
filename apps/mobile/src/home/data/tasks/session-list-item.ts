/*
 * Builds the row of a session from its record and from what is known beside it: schedule, pending
 * requests, message preview and live activity. Title and schedule info are worked out at once,
 * while subtitle and detail are getters that compose their text on each read. Automation runs are
 * recognised by one test, which steers both the title and the schedule info. A group's row has the
 * same shape with automationGroup filled in, so whoever counts tasks must use listItemSessionCount
 * instead of counting rows.
 */
import { appTexts, joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { isDefaultDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { sessionCollaborationLabel, sessionWorktreeLabel } from '@/labels/tasks/session-labels'
import { relativeTime } from '@/labels/tasks/session-times'
import { asRecord, readName, readNumber } from '@/lib/read-record'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import {
  NOTHING_YET,
  type SessionScheduleIndex,
  type SessionScheduleInfo,
} from '@/resources/schedules/session-schedule-index'
import type { SessionLiveActivity } from '@/sessions/store/activity/live-activities'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { sessionActivityAt } from './session-activity'

/** One task as the lists show it. */
export interface RemoteSessionListItem {
  /** Of a group's row: the run that stands for all. */
  readonly session: RemoteSession
  readonly title: string
  /** Where and with what it runs. */
  readonly subtitle: string
  /** How it stands. */
  readonly detail: string
  readonly messagePreview: string | null
  readonly liveActivity: SessionLiveActivity | null
  /**
   * The creation time stands in when the session has no activity time; in a group's row it is the
   * latest of all runs.
   */
  readonly lastActivityAt: string
  readonly pendingInteractionCount: number
  /**
   * Null for a session that the schedule index does not know and that is not recognised as an
   * automation run.
   */
  readonly scheduleInfo: SessionScheduleInfo | null
  readonly worktreeLabel: string | null
  /** The runs of one automation, shown as one row. */
  readonly automationGroup?: RemoteSessionAutomationGroup
}

/**
 * sessionIds, children and items list the runs in the same order, and sessionCount is their
 * number.
 */
export interface RemoteSessionAutomationGroup {
  readonly key: string
  /** The key without the scope that keeps equal automations of different places apart. */
  readonly baseKey: string
  readonly title: string
  readonly sessionIds: readonly string[]
  readonly sessionCount: number
  /**
   * Not always the first of sessionIds: a run that needs attention is preferred, then the latest
   * one.
   */
  readonly primarySessionId: string
  readonly children: readonly AutomationChildSummary[]
  readonly items: readonly RemoteSessionListItem[]
}
export interface AutomationChildSummary {
  readonly sessionId: string
  readonly title: string
  readonly subtitle: string
  readonly detail: string
  readonly pendingInteractionCount: number
  readonly running: boolean
  readonly unreadCount: number
}

export const SESSION_LIST_MESSAGE_COUNT_CAP = 1001
const SCHEDULE_TITLE_PREFIX = '[Schedule] '
const UNNAMED_TITLE = '未命名任务'
const PREFIX = 'devices.presentation.sessionList.'

/** How many tasks a row stands for. */
export const listItemSessionCount = (item: RemoteSessionListItem): number => item.automationGroup?.sessionCount ?? 1

/**
 * A session without a working directory counts as a dialogue whatever its workspaceKind says.
 */
export const isDialogueSession = ({ workspaceKind, workingDir }: RemoteSession): boolean =>
  workspaceKind === 'dialogue' || !workingDir
/**
 * The title alone is enough: "[Schedule] Backup" counts as an automation even if the source is not
 * "scheduler".
 */
export const isAutomationTitled = ({ source, title }: RemoteSession): boolean =>
  source === 'scheduler' || (title ?? '').startsWith(SCHEDULE_TITLE_PREFIX)

const withoutSchedulePrefix = (title: string): string =>
  title.startsWith(SCHEDULE_TITLE_PREFIX) ? title.slice(SCHEDULE_TITLE_PREFIX.length) : title

/**
 * "[Schedule] Backup" shows as "Backup". If nothing is left after the prefix, the working
 * directory stands in, then the unnamed label. For a default draft title the order differs: a
 * given unnamedLabel comes before the directory.
 */
export function remoteSessionDisplayTitle(session: RemoteSession, unnamedLabel?: string): string {
  const unnamed = unnamedLabel || UNNAMED_TITLE
  const place = readName(session.workingDir) ?? unnamed
  if (isDefaultDraftSessionTitle(session.title)) return unnamedLabel || place
  const title = session.title ?? ''
  return (isAutomationTitled(session) ? withoutSchedulePrefix(title) : title) || place
}

/** A run whose automation is not known yet still belongs to one. */
export function sessionScheduleInfo(
  session: RemoteSession,
  scheduleIndex?: SessionScheduleIndex,
): SessionScheduleInfo | null {
  // What the index knows wins. Otherwise an automation run gets info made from its own title, with
  // no run state yet, and any other session gets null.
  const known = scheduleIndex?.get(session.id)
  if (known || !isAutomationTitled(session)) return known ?? null
  return {
    scheduleId: '',
    scheduleName:
      withoutSchedulePrefix(session.title ?? '') || presentationText(appTexts, `${PREFIX}automation`, '自动化'),
    ...NOTHING_YET,
  }
}

export function toRemoteSessionListItem(
  session: RemoteSession,
  now: number = Date.now(),
  scheduleIndex?: SessionScheduleIndex,
  pendingInteractionCount = 0,
  messagePreview: string | null = null,
  liveActivity: SessionLiveActivity | null = null,
  unnamedLabel?: string,
  localizer: TextSource = appTexts,
): RemoteSessionListItem {
  const lastActivityAt = sessionActivityAt(session)
  const scheduleInfo = sessionScheduleInfo(session, scheduleIndex)
  const worktreeLabel = sessionWorktreeLabel(session)
  // Copying this object with a spread reads both getters and leaves fixed texts in the copy, as
  // happens to the primary run when a group's row is built.
  return {
    session,
    title: remoteSessionDisplayTitle(session, unnamedLabel),
    // Written when somebody reads them: few rows of thousands show either.
    get subtitle() {
      return joinParts([
        sessionCollaborationLabel(session, localizer),
        worktreeLabel,
        mobileAgentLabel(session.agentKind),
        readName(session.model),
        isDialogueSession(session) && presentationText(localizer, 'devices.list.a11y.dialogue', 'dialogue'),
      ])
    },
    // The age is reckoned from the now given when the row was built, so it does not advance by
    // reading again; a new row is needed, which is why indexedSessionListItem keeps a validUntil.
    get detail() {
      return joinParts([
        statusText(session, localizer),
        relativeTime(lastActivityAt, now, localizer),
        ...workTexts(scheduleInfo, pendingInteractionCount, localizer),
        messageCountText(session, localizer),
      ])
    },
    messagePreview,
    liveActivity,
    lastActivityAt,
    pendingInteractionCount,
    scheduleInfo,
    worktreeLabel,
  }
}

/**
 * Whatever is neither active nor archived reads as deleted, a missing status included.
 */
function statusText({ status }: RemoteSession, localizer: TextSource): string {
  if (status === 'active') return presentationText(localizer, 'devices.detail.filter.active', '活跃')
  return status === 'archived'
    ? presentationText(localizer, `${PREFIX}status.archived`, '已归档')
    : presentationText(localizer, `${PREFIX}status.deleted`, '已删除')
}

/** What runs, what is new and what waits. */
export function workTexts(
  scheduleInfo: SessionScheduleInfo | null,
  waiting: number,
  localizer: TextSource,
): (string | false)[] {
  // A single row passes its own schedule info and requests, a group's row the merged info and the
  // sum. Parts that do not apply stay in the array as false.
  const unread = scheduleInfo?.unreadCount ?? 0
  return [
    scheduleInfo?.running === true && presentationText(localizer, `${PREFIX}preview.automationRunning`, '自动化执行中'),
    unread > 0 &&
      presentationText(localizer, 'devices.detail.badge.unread', `${unread} 个自动化未读`, { count: unread }),
    waiting > 0 &&
      presentationText(localizer, 'devices.detail.badge.waiting', `等待处理 ${waiting} 个`, { count: waiting }),
  ]
}

function messageCountText(session: RemoteSession, localizer: TextSource): string | null {
  const count = readNumber(asRecord(session._count)?.messages)
  if (count === null) return null
  // 1000 messages read as "1000", 1001 or more as "1000+" in the fallback; the localizer is handed
  // the count itself either way.
  const fallback = count >= SESSION_LIST_MESSAGE_COUNT_CAP ? '1000+ 条消息' : `${count} 条消息`
  return presentationText(localizer, `${PREFIX}messageCount`, fallback, { count })
}
