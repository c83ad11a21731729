/*
 * Turns a flat list of rows into one where the runs of an automation share a single row. Runs get
 * a key and are collected by it; a second pass then puts the group's row where its first run stood
 * and drops the others. The group's row copies the run that stands for all and overrides what must
 * be summed or merged over the runs. Built rows are remembered by their first run, so an unchanged
 * group keeps its object identity between calls.
 */
import { sessionProjectDirectory } from 'tamber-shared/project-dirs'
import { appTexts, joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { relativeTime } from '@/labels/tasks/session-times'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import type { SessionScheduleInfo } from '@/resources/schedules/session-schedule-index'
import { hasPendingSessionInterruption } from './session-activity'
import { compareSessionListStrings } from './session-list-collator'
import {
  isAutomationTitled,
  type RemoteSessionAutomationGroup,
  type RemoteSessionListItem,
  workTexts,
} from './session-list-item'

/** Equal for the runs of one automation; null for what no automation started. */
export function automationGroupKey({ session, scheduleInfo, title }: RemoteSessionListItem): string | null {
  if (!isAutomationTitled(session)) return null
  if (scheduleInfo?.scheduleId) return `schedule:${scheduleInfo.scheduleId}`
  // Without a schedule id, runs belong together if workspace kind, directory and title all agree.
  // A run titled Report with neither kind nor directory gets
  // "fallback:project:__no_working_dir__:Report".
  const place = sessionProjectDirectory(session as Parameters<typeof sessionProjectDirectory>[0])
  return `fallback:${session.workspaceKind || 'project'}:${place ?? '__no_working_dir__'}:${title}`
}

/** Folds the runs of each automation into one row, at the place of the first. */
export function groupAutomationListItems<Item extends RemoteSessionListItem>(
  items: readonly Item[],
  now: number = Date.now(),
  isGrouping = true,
  scopeOf?: (item: Item) => string | null | undefined,
  localizer: TextSource = appTexts,
): Item[] {
  if (!isGrouping) return [...items]
  const runs = new Map<string, Item[]>()
  const keys = items.map((item) => {
    const baseKey = automationGroupKey(item)
    if (baseKey === null) return null
    const key = scopeOf ? `${scopeOf(item) ?? ''}|${baseKey}` : baseKey
    const known = runs.get(key)
    if (known) known.push(item)
    else runs.set(key, [item])
    return key
  })
  return items.flatMap((item, at) => {
    const key = keys[at] ?? null
    const members = key === null ? undefined : runs.get(key)
    // An automation with a single run keeps its plain row. With runs of one key at places 0, 2 and
    // 5, the group stands at 0, and places 2 and 5 yield nothing.
    if (key === null || !members || members.length === 1) return [item]
    return members[0] === item ? [groupRow(key, members, now, localizer)] : []
  })
}

/** A group whose runs are the same as before is the same row as before. */
const knownGroups = new WeakMap<RemoteSessionListItem, RemoteSessionListItem>()

function groupRow<Item extends RemoteSessionListItem>(
  key: string,
  items: readonly Item[],
  now: number,
  localizer: TextSource,
): Item {
  const first = items[0] as Item
  const known = knownGroups.get(first)
  const group = known?.automationGroup
  // Runs are compared by identity and in order. Neither now nor localizer is compared, so a reused
  // row keeps its wording until one of its runs is replaced by a new object, as
  // indexedSessionListItem does when an age or a text changes.
  const isSame =
    group?.key === key && group.items.length === items.length && group.items.every((run, at) => run === items[at])
  if (known && isSame) return known as Item
  const row = toAutomationGroupListItem(key, items, now, localizer)
  knownGroups.set(first, row)
  return row
}

function toAutomationGroupListItem<Item extends RemoteSessionListItem>(
  key: string,
  items: readonly Item[],
  now: number,
  localizer: TextSource,
): Item {
  // The first run that needs attention stands for all, even when another is newer.
  const primary = items.find(needsAttention) ?? latestRun(items)
  const scheduleInfo = primary.scheduleInfo && mergeScheduleInfo(primary.scheduleInfo, items)
  const waiting = items.reduce((sum, item) => sum + item.pendingInteractionCount, 0)
  const lastActivityAt = items.reduce(
    (latest, item) => (compareSessionListStrings(item.lastActivityAt, latest) > 0 ? item.lastActivityAt : latest),
    primary.lastActivityAt,
  )
  const count = items.length
  const text = (name: string, fallback: string) =>
    presentationText(localizer, `devices.presentation.sessionList.${name}`, fallback, { count })
  const countText = text('sessionCount', `${count} 个任务`)
  const title = scheduleInfo?.scheduleName || primary.title
  return {
    ...primary,
    title,
    subtitle: joinParts([
      text('automation', '自动化'),
      countText,
      primary.worktreeLabel,
      mobileAgentLabel(primary.session.agentKind),
      primary.session.model as string | undefined,
    ]),
    detail: joinParts([
      countText,
      relativeTime(lastActivityAt, now, localizer),
      ...workTexts(scheduleInfo, waiting, localizer),
    ]),
    lastActivityAt,
    pendingInteractionCount: waiting,
    scheduleInfo,
    automationGroup: {
      key,
      baseKey: automationGroupKey(primary) ?? key,
      title,
      sessionIds: items.map(({ session }) => session.id),
      sessionCount: count,
      primarySessionId: primary.session.id,
      // Reading a run's subtitle and detail composes their texts, so the summaries wait until
      // somebody asks for them. Each read makes a new array.
      get children() {
        return items.map(summarizeRun)
      },
      items,
    } satisfies RemoteSessionAutomationGroup,
  }
}

/**
 * Narrower than the function of the same name in the card preview: waiting requests and unread
 * runs do not count here, and an error phase counts only together with attention.
 */
const needsAttention = ({ session, scheduleInfo, liveActivity }: RemoteSessionListItem): boolean =>
  hasPendingSessionInterruption(session) ||
  scheduleInfo?.hasUnreadFailedRun === true ||
  (liveActivity?.phase === 'error' && liveActivity.attention)

/**
 * Compares the times as plain strings; on a tie the run that comes earlier in the list stays.
 */
const latestRun = <Item extends RemoteSessionListItem>(items: readonly Item[]): Item =>
  items.reduce((latest, item) => (item.lastActivityAt > latest.lastActivityAt ? item : latest))

/**
 * An unread run reported by several items counts once: [a, b] and [b, c] give an unreadCount of 3,
 * not 4. An item without schedule info counts as not stopped, so it alone keeps
 * allSchedulesStopped false.
 */
function mergeScheduleInfo(primary: SessionScheduleInfo, items: readonly RemoteSessionListItem[]): SessionScheduleInfo {
  const infos = items.map(({ scheduleInfo }) => scheduleInfo)
  const unreadRunIds = [...new Set(infos.flatMap((info) => info?.unreadRunIds ?? []))]
  return {
    ...primary,
    allSchedulesStopped: infos.every((info) => info?.allSchedulesStopped === true),
    unreadRunIds,
    unreadCount: unreadRunIds.length,
    hasUnreadFailedRun: infos.some((info) => info?.hasUnreadFailedRun),
    running: infos.some((info) => info?.running),
    latestRunAt: Math.max(...infos.map((info) => info?.latestRunAt ?? 0)),
  }
}

const summarizeRun = (item: RemoteSessionListItem) => ({
  sessionId: item.session.id,
  title: item.title,
  subtitle: item.subtitle,
  detail: item.detail,
  pendingInteractionCount: item.pendingInteractionCount,
  running: item.scheduleInfo?.running === true,
  unreadCount: item.scheduleInfo?.unreadCount ?? 0,
})
