/*
 * Puts rows and tasks into the order the user chose. Whatever is sorted is first reduced to the
 * same four values, and one comparison serves the three sort modes by leaving the values it does
 * not need constant. A folder is judged by the tasks inside it, a single task by itself. With a
 * custom project order, the manual list places the project rows and the chosen sort applies just
 * to the remaining ones.
 */
import { normalizeManualProjectOrder } from '../projects/manual-project-order'
import { LIVE_TASK_PRIORITY } from '../tasks/session-activity'
import { compareSessionListStrings } from '../tasks/session-list-collator'
import type { RemoteSessionListItem } from '../tasks/session-list-item'
import type { HomeRow } from './home-rows'
import {
  activityMsFromIso,
  EMPTY_HOME_PRIORITY_CONTEXT,
  type HomePriorityContext,
  sessionPriorityRank,
  sessionPriorityRecencyMs,
} from './priority-context'

export type HomeSortBy = 'recency' | 'priority' | 'created'
export interface HomeSortOptions {
  sortBy?: HomeSortBy
  priorityContext?: HomePriorityContext
  /** "custom" puts the projects into the order that the user gave them. */
  projectOrder?: 'activity' | 'custom'
  manualProjectOrder?: readonly string[]
}

/** What a row or a task is sorted by; the lower, the higher it stands. */
interface SortValues {
  key: string
  activity: string
  rank: number
  recencyMs: number
}

/**
 * A difference of 0 falls through to the next value. Rank rises, recency and activity fall, and
 * the key settles ties so that equal rows do not swap places between builds.
 */
function compareSortValues(a: SortValues, b: SortValues): number {
  return (
    a.rank - b.rank ||
    b.recencyMs - a.recencyMs ||
    compareSessionListStrings(b.activity, a.activity) ||
    compareSessionListStrings(a.key, b.key)
  )
}

/** Each value is read once, not with every comparison. */
function sorted<Entry>(entries: readonly Entry[], valuesOf: (entry: Entry) => SortValues): Entry[] {
  // The first map makes a new array, so sorting in place does not touch the caller's list.
  return entries
    .map((entry) => ({ entry, values: valuesOf(entry) }))
    .sort((a, b) => compareSortValues(a.values, b.values))
    .map(({ entry }) => entry)
}

function sortValues(
  key: string,
  activity: string,
  items: readonly RemoteSessionListItem[],
  { sortBy, priorityContext = EMPTY_HOME_PRIORITY_CONTEXT }: HomeSortOptions,
): SortValues {
  // The leading 0 covers a folder without tasks, where Math.max alone would give -Infinity and the
  // subtraction of two such values NaN.
  if (sortBy === 'created') return { key, activity: '', rank: 0, recencyMs: Math.max(0, ...items.map(createdMs)) }
  // A missing sortBy lands here as well and means recency: rank and recencyMs tie at 0, so the
  // activity string decides.
  if (sortBy !== 'priority') return { key, activity, rank: 0, recencyMs: 0 }
  const recencies = items.map(({ session, lastActivityAt }) =>
    sessionPriorityRecencyMs(session.id, activityMsFromIso(lastActivityAt), priorityContext),
  )
  // Rank and recency may come from different tasks of a folder: one that waits sets the rank while
  // another, more recent one sets the time.
  return { key, activity: '', rank: lowestRank(items, priorityContext), recencyMs: Math.max(0, ...recencies) }
}

function lowestRank(items: readonly RemoteSessionListItem[], context: HomePriorityContext): number {
  // Starting at rest gives an empty folder that rank. The loop ends at the first waiting task,
  // which spares the lookups for those after it.
  let lowest: number = LIVE_TASK_PRIORITY.rest
  for (const { session } of items) {
    lowest = Math.min(lowest, sessionPriorityRank(session.id, context))
    if (lowest === LIVE_TASK_PRIORITY.waiting) break
  }
  return lowest
}

/** A group is as young as its newest run. */
const createdMs = ({ session, automationGroup }: RemoteSessionListItem): number =>
  Math.max(activityMsFromIso(session.createdAt), ...(automationGroup?.items.map(createdMs) ?? []))

const rowItems = (row: HomeRow): readonly RemoteSessionListItem[] =>
  row.kind === 'session' ? [row.item] : row.project.sessions
const homeRowActivity = (row: HomeRow): string =>
  row.kind === 'session' ? row.item.lastActivityAt : row.project.latestActivityAt

export const sortSessionItems = (
  items: readonly RemoteSessionListItem[],
  options: HomeSortOptions,
): RemoteSessionListItem[] => sorted(items, (item) => sortValues(item.session.id, item.lastActivityAt, [item], options))

export function sortHomeRows(rows: readonly HomeRow[], options: HomeSortOptions = {}): HomeRow[] {
  const inOrder = (entries: readonly HomeRow[]) =>
    sorted(entries, (row) => sortValues(row.key, homeRowActivity(row), rowItems(row), options))
  if (options.projectOrder !== 'custom') return inOrder(rows)
  // Just plain project rows take part in the manual order; make and dialogue folders keep to the
  // chosen sort. Keys are trimmed here so that they can be looked up by the normalized order.
  const projects = new Map(rows.filter((row) => row.kind === 'project').map((row) => [row.key.trim(), row]))
  const order = normalizeManualProjectOrder(options.manualProjectOrder ?? [], [...projects.keys()])
  const placed = order.flatMap((key) => projects.get(key) ?? [])
  // Two spellings of one project fold into a single place; neither may be lost.
  const unplaced = [...projects.values()].filter((row) => !placed.includes(row))
  // With manual order b, a and rows a, chat, b, c, where the order helper does not return c, the
  // result is b, a, c, chat.
  return [...placed, ...unplaced, ...inOrder(rows.filter((row) => row.kind !== 'project'))]
}
