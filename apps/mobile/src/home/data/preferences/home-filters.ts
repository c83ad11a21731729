/*
 * Defines the choices that narrow the home list and the details its rows can show, with pure
 * functions to check, toggle and count them. A stored filter that can't be understood falls back
 * to 'all', the value that restricts nothing, so a damaged record hides no tasks. The toggles
 * return a new value and leave the old one as it was, and the pieces for a row follow the order in
 * which its fields were chosen.
 */
import { formatCompactTokens, formatRemoteMoney, resolveSessionTotalMoney } from '@/labels/tasks/remote-money'
import { readOneOf, readText } from '@/lib/read-record'
import type { RemoteSession } from '@/sessions/store/remote-session'

export const HOME_VENDOR_FILTERS = ['all', 'cc', 'codex', 'pi'] as const
export type HomeVendorFilter = (typeof HOME_VENDOR_FILTERS)[number]
export const HOME_LAST_ACTIVITY_FILTERS = ['1d', '3d', '7d', '30d', 'all'] as const
export type HomeLastActivityFilter = (typeof HOME_LAST_ACTIVITY_FILTERS)[number]
/**
 * The type asks for a number of days for each choice but 'all', so a new choice without one does
 * not compile.
 */
export const LAST_ACTIVITY_DAYS: Record<Exclude<HomeLastActivityFilter, 'all'>, number> = {
  '1d': 1,
  '3d': 3,
  '7d': 7,
  '30d': 30,
}
export const DAY_MS = 86_400_000
/** What a row of the home tells beside its title. */
export const HOME_TASK_INFO_FIELDS = ['time', 'pr', 'tokens', 'cost'] as const
export type HomeTaskInfoField = (typeof HOME_TASK_INFO_FIELDS)[number]
export const DEFAULT_HOME_TASK_INFO_FIELDS: readonly HomeTaskInfoField[] = ['time']
/** Stands among the project keys for the tasks without a project. */
export const HOME_DIALOGUE_FILTER_KEY = 'dialogue'

export type HomeProjectFilter = 'all' | readonly string[]

/** The earliest time that passes the filter. */
export const lastActivityCutOff = (filter: HomeLastActivityFilter, now: number): number =>
  filter === 'all' ? Number.NEGATIVE_INFINITY : now - LAST_ACTIVITY_DAYS[filter] * DAY_MS

/** Distinct trimmed texts of a stored list. */
export function readKeys(value: unknown): string[] {
  // An entry that is no text becomes blank and is dropped with the other blanks. The set keeps the
  // first of equal keys in its place: [' a ', 'b', 'a'] gives ['a', 'b'].
  const keys = Array.isArray(value) ? value.map((entry) => readText(entry)?.trim() ?? '') : []
  return [...new Set(keys.filter(Boolean))]
}

export const normalizeVendorFilter = (value: unknown): HomeVendorFilter =>
  readOneOf(value, HOME_VENDOR_FILTERS) ?? 'all'
export const normalizeLastActivityFilter = (value: unknown): HomeLastActivityFilter =>
  readOneOf(value, HOME_LAST_ACTIVITY_FILTERS) ?? 'all'
export const normalizeViewMode = (value: unknown): 'list' | 'text' => (value === 'text' ? 'text' : 'list')
export function normalizeProjectFilter(value: unknown): HomeProjectFilter {
  // An empty list would let no project through, so it becomes 'all'. The stored text 'all' is no
  // array and takes the same way.
  const keys = readKeys(value)
  return keys.length > 0 ? keys : 'all'
}
export function normalizeTaskInfoFields(value: unknown): HomeTaskInfoField[] {
  // Only a value that is no list gets the default. An empty list is a choice of its own and stays
  // empty, and names that are not known are left out.
  if (!Array.isArray(value)) return [...DEFAULT_HOME_TASK_INFO_FIELDS]
  return readKeys(value).flatMap((field) => readOneOf(field, HOME_TASK_INFO_FIELDS) ?? [])
}

export const toggleTaskInfoField = (
  fields: readonly HomeTaskInfoField[],
  field: HomeTaskInfoField,
): HomeTaskInfoField[] => (fields.includes(field) ? fields.filter((other) => other !== field) : [...fields, field])

/** The last key taken away leaves no filter. */
export function toggleProjectFilter(filter: HomeProjectFilter, key: string): HomeProjectFilter {
  // From 'all' the first key narrows the list to that project alone; it does not take the project
  // out.
  if (filter === 'all') return [key]
  const keys = filter.includes(key) ? filter.filter((other) => other !== key) : [...filter, key]
  return keys.length > 0 ? keys : 'all'
}
export const projectFilterIncludes = (filter: HomeProjectFilter, key: string): boolean =>
  filter === 'all' || filter.includes(key)

export interface HomeContentFilterValues {
  projects: HomeProjectFilter
  teammates?: 'all' | 'none' | readonly string[]
  vendor: HomeVendorFilter
  lastActivity: HomeLastActivityFilter
}
/**
 * Counts kinds of filter and not their keys: two projects and one vendor give 2. Teammates left
 * out count as 'all'.
 */
export const activeContentFilterCount = ({
  projects,
  teammates = 'all',
  vendor,
  lastActivity,
}: HomeContentFilterValues): number =>
  [projects, teammates, vendor, lastActivity].filter((value) => value !== 'all').length

/** "time" and "pr" carry no text: the row keeps them up to date itself. */
export interface HomeSessionInfoPiece {
  key: HomeTaskInfoField
  text?: string
}
export function buildHomeSessionInfoPieces(
  session: Pick<RemoteSession, 'totalTokenUsage' | 'totalMoney' | 'totalCostUsd'>,
  fields: readonly HomeTaskInfoField[],
): HomeSessionInfoPiece[] {
  // A field with nothing to tell yields no piece, so the result can be shorter than the fields.
  return fields.flatMap((key): HomeSessionInfoPiece[] => {
    if (key === 'time' || key === 'pr') return [{ key }]
    if (key === 'cost') {
      const money = resolveSessionTotalMoney(session)
      return money ? [{ key, text: formatRemoteMoney(money) }] : []
    }
    // Only 'tokens' is left at this point. Zero, a negative number, NaN or a missing total all
    // count as unknown.
    const tokens = session.totalTokenUsage
    const isKnown = typeof tokens === 'number' && Number.isFinite(tokens) && tokens > 0
    return isKnown ? [{ key, text: formatCompactTokens(tokens) }] : []
  })
}
