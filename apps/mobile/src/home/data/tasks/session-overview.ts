import { appTexts, joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { normalizeProjectOrderPath } from '@/labels/projects/project-order-keys'
import type { SessionScheduleIndex } from '@/resources/schedules/session-schedule-index'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { isAutomationTitled, listItemSessionCount } from './session-list-item'
import { projectDirectoryOf, type RemoteSessionSection, type RemoteSessionStatusFilter } from './session-sections'

/** How many tasks of one computer there are of each kind. */
export interface RemoteSessionOverview {
  active: number
  archived: number
  all: number
  pinned: number
  waiting: number
  automation: number
  projectCount: number
  runningAutomation: number
}

export function summarizeRemoteSessionOverview(
  sessions: readonly RemoteSession[],
  pendingInteractionIndex: ReadonlyMap<string, number>,
  scheduleIndex: SessionScheduleIndex,
): RemoteSessionOverview {
  const present = sessions.filter(({ status }) => status !== 'deleted')
  const count = (test: (session: RemoteSession) => unknown) => present.filter(test).length
  const projects = present.map(projectDirectoryOf).filter((directory) => directory !== null)
  return {
    active: count(({ status }) => status === 'active'),
    archived: count(({ status }) => status === 'archived'),
    all: present.length,
    pinned: count(({ pinnedAt }) => pinnedAt),
    waiting: count(({ id }) => (pendingInteractionIndex.get(id) ?? 0) > 0),
    automation: count((session) => isAutomationTitled(session) || scheduleIndex.has(session.id)),
    projectCount: new Set(projects.map(normalizeProjectOrderPath)).size,
    runningAutomation: [...scheduleIndex.values()].filter(({ running }) => running).length,
  }
}

const FILTER_LABELS: Record<RemoteSessionStatusFilter, string> = {
  active: '活跃',
  waiting: '待处理',
  automation: '自动化',
  archived: '归档',
  all: '全部',
}
const PREFIX = 'devices.presentation.sessionList.'

export const remoteSessionFilterBaseLabel = (
  filter: RemoteSessionStatusFilter,
  localizer: TextSource = appTexts,
): string => presentationText(localizer, `devices.detail.filter.${filter}`, FILTER_LABELS[filter])

export function remoteSessionFilterLabel(
  filter: RemoteSessionStatusFilter,
  overview: RemoteSessionOverview,
  label: string = remoteSessionFilterBaseLabel(filter),
  localizer: TextSource = appTexts,
): string {
  const count = overview[filter]
  return presentationText(localizer, `${PREFIX}filterWithCount`, `${label} ${count}`, { label, count })
}

const groupingName = (localizer: TextSource) => presentationText(localizer, 'devices.detail.group.project', '项目分组')

export function remoteSessionControlsSummary(
  filter: RemoteSessionStatusFilter,
  overview: RemoteSessionOverview,
  localizer: TextSource = appTexts,
): string {
  const label = remoteSessionFilterLabel(filter, overview, remoteSessionFilterBaseLabel(filter, localizer), localizer)
  const group = groupingName(localizer)
  return presentationText(localizer, `${PREFIX}controlsSummary`, `${label} · ${group}`, { filter: label, group })
}

export interface RemoteSessionListContext {
  title: string
  detail: string
  hint: string
  /** Tasks shown; a group counts all its runs. */
  resultCount: number
  rowCount: number
}

/** The heading of a filtered or searched list. */
export function buildRemoteSessionListContext(
  list: {
    overview: RemoteSessionOverview
    searchQuery: string
    sections: readonly RemoteSessionSection[]
    statusFilter: RemoteSessionStatusFilter
  },
  localizer: TextSource = appTexts,
): RemoteSessionListContext {
  const { overview, sections, statusFilter } = list
  const isSearch = list.searchQuery.trim() !== ''
  const rows = sections.flatMap(({ data }) => data)
  const rowCount = rows.length
  const resultCount = rows.reduce((sum, row) => sum + listItemSessionCount(row), 0)
  const text = (key: string, fallback: string, values?: Record<string, unknown>) =>
    presentationText(localizer, `${PREFIX}context.${key}`, fallback, values)
  const count = { count: resultCount }
  const found = isSearch
    ? () => text('matchingTasks', `${resultCount} 个匹配任务`, count)
    : () => text('tasks', `${resultCount} 个任务`, count)
  const nothing = isSearch ? () => text('noMatchingTasks', '没有匹配任务') : () => text('noResults', '当前筛选无结果')
  return {
    title: isSearch ? text('searchResults', '搜索结果') : text(`title.${statusFilter}`, FILTER_LABELS[statusFilter]),
    detail: joinParts([
      resultCount > 0 ? found() : nothing(),
      rowCount > 0 && rowCount !== resultCount && text('rows', `${rowCount} 行`, { count: rowCount }),
      remoteSessionControlsSummary(statusFilter, overview, localizer),
    ]),
    hint: text(`hint.${isSearch ? 'search' : statusFilter}`, ''),
    resultCount,
    rowCount,
  }
}

/** What an empty list of one computer says. */
export function deviceSessionEmptyState(filter: RemoteSessionStatusFilter, query: string) {
  const variant = query.trim() ? 'search' : filter === 'all' ? 'active' : filter
  const text = (part: string) => presentationText(appTexts, `${PREFIX}empty.${variant}.${part}`, '')
  return { title: text('title'), copy: text('copy') }
}
