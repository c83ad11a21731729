/*
 * Narrows the home lists by project, teammate, vendor and last activity. createHomeContentFilter
 * turns the choices into one function for an item, which passes, shrinks or drops it; the two
 * functions after it apply this to the projects and chats and to the shared rows. What does not
 * change keeps its object, so that comparisons by reference still hold.
 */
import { mobileAgentVendor } from '@/models/agents/agent-names'
import { sameElementRefs } from '@/sessions/store/record-equality'
import {
  activeContentFilterCount,
  HOME_DIALOGUE_FILTER_KEY,
  type HomeContentFilterValues,
  lastActivityCutOff,
  projectFilterIncludes,
} from '../preferences/home-filters'
import { groupAutomationListItems } from '../tasks/automation-groups'
import { listItemSessionCount, type RemoteSessionListItem } from '../tasks/session-list-item'
import type { MobileHomePresentation } from './home-presentation-types'
import { activityMsFromIso } from './priority-context'
import type { HomeSharedRow } from './shared-group'

export interface HomeContentFilters extends HomeContentFilterValues {
  /** The teammate who has the task in hand, if any. */
  teammateKey?: (item: RemoteSessionListItem) => string | null | undefined
}
/** The item, what is left of a group, or null. */
export type HomeContentFilter = (item: RemoteSessionListItem) => RemoteSessionListItem | null

/** Null when every task passes; which projects are shown plays no part here. */
export function createHomeContentFilter(
  filters: HomeContentFilters,
  now: number = Date.now(),
): HomeContentFilter | null {
  const { teammates = 'all', teammateKey, vendor, lastActivity } = filters
  if (teammates === 'all' && vendor === 'all' && lastActivity === 'all') return null
  const cutOff = lastActivityCutOff(lastActivity, now)
  // All conditions have to hold. A task without a teammate has the key '', so it passes a list of
  // chosen teammates only if that list contains ''.
  const passes = (item: RemoteSessionListItem): boolean => {
    const teammate = teammates === 'all' ? '' : (teammateKey?.(item) ?? '')
    if (teammates === 'none' && teammate) return false
    if (typeof teammates !== 'string' && !teammates.includes(teammate)) return false
    if (vendor !== 'all' && mobileAgentVendor(item.session.agentKind) !== vendor) return false
    // Activity exactly at the cut-off still passes.
    return lastActivity === 'all' || activityMsFromIso(item.lastActivityAt) >= cutOff
  }
  return (item) => {
    const group = item.automationGroup
    if (!group) return passes(item) ? item : null
    // A group is judged run by run. Of five runs, five leave the item untouched, two to four make
    // a smaller group, one becomes a plain item, and none drops the row.
    const runs = group.items.filter(passes)
    if (runs.length === group.items.length) return item
    if (runs.length <= 1) return runs[0] ?? null
    const [regrouped, ...others] = groupAutomationListItems(runs, now)
    // If the remaining runs do not come back as exactly one group, the whole original group stays.
    if (!regrouped?.automationGroup || others.length > 0) return item
    // Its own key: the row stays where it is, open or folded as it was.
    const { key, baseKey } = group
    return { ...regrouped, automationGroup: { ...regrouped.automationGroup, key, baseKey } }
  }
}

/**
 * Without a filter the same array comes back, as when only projects were chosen.
 */
const filtered = (items: readonly RemoteSessionListItem[], filter: HomeContentFilter | null) =>
  filter ? items.flatMap((item) => filter(item) ?? []) : items

/** Pinned tasks always stay. */
export function applyHomeContentFilters(
  home: MobileHomePresentation,
  filters: HomeContentFilters,
  now: number = Date.now(),
): MobileHomePresentation {
  if (activeContentFilterCount(filters) === 0) return home
  const filter = createHomeContentFilter(filters, now)
  const projects = home.projects.flatMap((project) => {
    if (!projectFilterIncludes(filters.projects, project.key)) return []
    const sessions = filtered(project.sessions, filter)
    // Nothing was dropped or shrunk: the project keeps its object and its count.
    if (sameElementRefs(sessions, project.sessions)) return [project]
    // Counted anew, because a group stands for several sessions and may have lost some of them.
    const sessionCount = sessions.reduce((sum, item) => sum + listItemSessionCount(item), 0)
    return sessions.length > 0 ? [{ ...project, sessions, sessionCount }] : []
  })
  // Chats belong to no project; they have a key of their own in the project filter.
  const showsChats = projectFilterIncludes(filters.projects, HOME_DIALOGUE_FILTER_KEY)
  return { ...home, projects, chats: showsChats ? filtered(home.chats, filter) : [] }
}

export function filterSharedHomeRows(
  rows: readonly HomeSharedRow[],
  filters: HomeContentFilters,
  now: number = Date.now(),
): readonly HomeSharedRow[] {
  // The choice of projects has no effect on shared rows.
  const filter = createHomeContentFilter(filters, now)
  if (!filter) return rows
  // A row without a task has no teammate to match, so a list of chosen teammates hides it; under
  // the other filters it stays.
  const hidesTasks = Array.isArray(filters.teammates)
  return rows.flatMap((row): HomeSharedRow[] => {
    if (!row.item) return hidesTasks ? [] : [row]
    const item = filter(row.item)
    if (!item) return []
    return [item === row.item ? row : { ...row, item }]
  })
}
