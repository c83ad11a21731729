/*
 * Turns the current search filters into the actions of a pull-down menu and turns the id of a
 * chosen action back into a call of the matching handler. The two directions agree on ids alone:
 * the builder writes a group, a colon and a choice, and the dispatcher splits them again, so a
 * changed id must be changed on both sides. The hook joins both for a component, with one options
 * object that carries the values as well as the handlers.
 */
import { useMemo } from 'react'
import type { Translate } from '@/i18n/translator'
import { useTranslation } from '@/i18n/use-translation'
import { joinParts } from '@/labels/presentation-text'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import {
  HOME_LAST_ACTIVITY_FILTERS,
  HOME_VENDOR_FILTERS,
  type HomeLastActivityFilter,
  type HomeVendorFilter,
} from '../preferences/home-filters'
import {
  type ConversationSearchProject,
  type ConversationSearchProjectSelection,
  nextConversationSearchProjectSelection,
} from './search-projects'
import {
  type ConversationSearchSort,
  type ConversationSearchStatus,
  conversationSearchStatusFilter,
} from './search-types'

const SORTS: readonly ConversationSearchSort[] = ['relevance', 'activityDesc', 'activityAsc']
const STATUSES: readonly ConversationSearchStatus[] = ['active', 'archived', 'all']
/**
 * Text keys are put together from this prefix, the group and the choice: the sort group reads
 * "devices.list.search.filter.sortHeading" and "devices.list.search.filter.sort.relevance". A new
 * choice therefore needs a text under its own name.
 */
const PREFIX = 'devices.list.search.filter.'

/**
 * A snapshot of what is chosen now. It decides which entries are on, while activeCount decides
 * only whether the reset entry is there.
 */
interface FilterValues {
  activeCount: number
  sortBy: ConversationSearchSort
  status: ConversationSearchStatus
  agentKind: HomeVendorFilter
  lastActivity: HomeLastActivityFilter
  projectSelection: ConversationSearchProjectSelection
  projects: readonly ConversationSearchProject[]
  /** One project is searched anyway. */
  lockedProjects: boolean
}
interface FilterHandlers {
  onSortChange(sortBy: ConversationSearchSort): void
  onStatusChange(status: ConversationSearchStatus): void
  onAgentKindChange(agentKind: HomeVendorFilter): void
  onLastActivityChange(lastActivity: HomeLastActivityFilter): void
  onProjectsChange(selection: ConversationSearchProjectSelection): void
  onReset(): void
}

/** Groups of choices; ids are the group, a colon and the choice. */
export function buildConversationSearchFilterPullDownActions(values: FilterValues, t: Translate): PullDownMenuAction[] {
  const choice = (id: string, title: string, isOn: boolean): PullDownMenuAction => ({
    id,
    title,
    state: isOn ? 'on' : 'off',
    keepPresented: true,
  })
  // One choice of a group is on at a time, the one equal to chosen, and its text is also the
  // subtitle of the heading, so the current value can be read without opening the group.
  const group = (name: string, choices: readonly string[], chosen: string): PullDownMenuAction => ({
    id: name,
    title: t(`${PREFIX}${name}Heading`),
    subtitle: t(`${PREFIX}${name}.${chosen}`),
    subactions: choices.map((value) => choice(`${name}:${value}`, t(`${PREFIX}${name}.${value}`), value === chosen)),
  })
  const { projects, projectSelection, lockedProjects, activeCount } = values
  // The computer's name goes into a project's subtitle only if the projects come from more than
  // one computer. Two projects on one device give a set of size 1, and the subtitle is left with
  // the count.
  const spansComputers = new Set(projects.map(({ deviceId }) => deviceId)).size > 1
  // Several projects can be on together, unlike in the other groups. The entry for all projects
  // has the id "project:" with nothing after the colon. While the selection is the word 'all',
  // includes looks inside that string, and a project key, which contains a colon, is not found
  // there.
  const projectGroup: PullDownMenuAction = {
    id: 'projects',
    title: t(`${PREFIX}projectsHeading`),
    subactions: [
      choice('project:', t(`${PREFIX}allProjects`), projectSelection === 'all'),
      ...projects.map(({ key, title, deviceName, count }) => ({
        ...choice(`project:${key}`, title, projectSelection.includes(key)),
        subtitle: joinParts([spansComputers && deviceName, String(count)]),
      })),
    ],
  }
  // The project group is left out when the search is locked to one project or there is none to
  // offer. The reset entry has no colon and no state, as it is an act and not a choice.
  return [
    group('sort', SORTS, values.sortBy),
    group('status', STATUSES, values.status),
    ...(lockedProjects || projects.length === 0 ? [] : [projectGroup]),
    group('agent', HOME_VENDOR_FILTERS, values.agentKind),
    group('lastActivity', HOME_LAST_ACTIVITY_FILTERS, values.lastActivity),
    ...(activeCount > 0 ? [{ id: 'reset', title: t(`${PREFIX}reset`) }] : []),
  ]
}

export function dispatchConversationSearchFilterAction(
  id: string,
  selection: ConversationSearchProjectSelection,
  handlers: FilterHandlers,
): void {
  // Only the first colon separates, because project keys have colons themselves.
  // "project:d1:/src/app" gives the group "project" and, joined again, the value "d1:/src/app".
  const [group, ...rest] = id.split(':')
  const value = rest.join(':')
  if (group === 'sort') handlers.onSortChange(value as ConversationSearchSort)
  else if (group === 'status') handlers.onStatusChange(conversationSearchStatusFilter(value))
  else if (group === 'agent') handlers.onAgentKindChange(value as HomeVendorFilter)
  else if (group === 'lastActivity') handlers.onLastActivityChange(value as HomeLastActivityFilter)
  else if (group === 'project') {
    // An empty value comes from the entry for all projects. Any other value is a key, and the next
    // selection is worked out from the present one, so the caller must pass the selection that the
    // menu shows.
    handlers.onProjectsChange(value ? nextConversationSearchProjectSelection(selection, value) : 'all')
  } else if (group === 'reset') handlers.onReset()
}

export function useConversationSearchFilterMenu(options: FilterValues & FilterHandlers) {
  const { t } = useTranslation()
  const { activeCount, sortBy, status, agentKind, lastActivity, projectSelection, projects, lockedProjects } = options
  // The single fields are the dependencies, not the options object, so a new object with the same
  // values does not rebuild the menu. Lists are compared by identity, so projects and
  // projectSelection should keep theirs while unchanged.
  const filterActions = useMemo(
    () =>
      buildConversationSearchFilterPullDownActions(
        { activeCount, sortBy, status, agentKind, lastActivity, projectSelection, projects, lockedProjects },
        t,
      ),
    [activeCount, sortBy, status, agentKind, lastActivity, projectSelection, projects, lockedProjects, t],
  )
  const onFilterAction = (id: string) => dispatchConversationSearchFilterAction(id, projectSelection, options)
  return { filterActions, onFilterAction }
}
