/*
 * Counts one computer's tasks by kind and words the filter labels and the empty list around those
 * counts. The counts carry the names of the filters, so a filter value picks its own number out of
 * the summary. One task can add to several counts, so they don't sum to the total. Texts are
 * looked up by key, with a fallback given beside the key.
 */
import { appTexts, presentationText, type TextSource } from '@/labels/presentation-text'
import { normalizeProjectOrderPath } from '@/labels/projects/project-order-keys'
import type { SessionScheduleIndex } from '@/resources/schedules/session-schedule-index'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { isAutomationTitled } from './session-list-item'
import { projectDirectoryOf, type RemoteSessionStatusFilter } from './session-sections'

/** How many tasks of one computer there are of each kind. */
export interface RemoteSessionOverview {
  active: number
  archived: number
  all: number
  pinned: number
  waiting: number
  automation: number
  /**
   * Directories are normalized before they are compared, so two spellings that normalize alike
   * count once. Tasks without a directory add nothing.
   */
  projectCount: number
  /**
   * Counts running entries of the schedule index itself, whether or not their task is among the
   * sessions passed in.
   */
  runningAutomation: number
}

export function summarizeRemoteSessionOverview(
  sessions: readonly RemoteSession[],
  pendingInteractionIndex: ReadonlyMap<string, number>,
  scheduleIndex: SessionScheduleIndex,
): RemoteSessionOverview {
  const present = sessions.filter(({ status }) => status !== 'deleted')
  // The test may return anything: filter looks at truthiness, which lets pinnedAt itself serve as
  // the test.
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
  // This lookup compiles because each filter is also a field of the overview. A new filter needs a
  // count of the same name.
  const count = overview[filter]
  return presentationText(localizer, `${PREFIX}filterWithCount`, `${label} ${count}`, { label, count })
}

/** What an empty list of one computer says. */
export function deviceSessionEmptyState(filter: RemoteSessionStatusFilter, query: string) {
  // A search outranks the filter, and "all" borrows the texts of "active". So "archived" with the
  // query " " gives "archived", and with "x" gives "search".
  const variant = query.trim() ? 'search' : filter === 'all' ? 'active' : filter
  const text = (part: string) => presentationText(appTexts, `${PREFIX}empty.${variant}.${part}`, '')
  return { title: text('title'), copy: text('copy') }
}
