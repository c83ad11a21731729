/*
 * Builds the home's display menu from the current state and turns a chosen action id back into a
 * partial state. The ids tie both halves together: the builder writes them, homeDisplayActionPatch
 * takes fixed ids first, then those that carry a project or teammate key, and choicePatch splits
 * the rest into group and value. Each setting's values come from one list for both directions, so
 * what is offered is also accepted. State is only read; the patch goes back to the caller.
 */
import type { Translate } from '@/i18n/translator'
import { readOneOf } from '@/lib/read-record'
import type { PullDownMenuAction } from '@/ui/menus/pull-down-menu-action'
import {
  activeContentFilterCount,
  HOME_LAST_ACTIVITY_FILTERS,
  HOME_TASK_INFO_FIELDS,
  HOME_VENDOR_FILTERS,
  type HomeTaskInfoField,
  toggleProjectFilter,
  toggleTaskInfoField,
} from '../preferences/home-filters'
import type { HomeViewPreferences } from '../preferences/home-view-preferences'

export interface HomeDisplayState extends HomeViewPreferences {
  /**
   * Undefined counts as shown; only false hides the avatars.
   */
  showCollapsedTeammateAvatars?: boolean
}
export type HomeDisplayPatch = Partial<HomeDisplayState>

/** Before the key of the project or teammate that is chosen or let go. */
const PREFIXES = { teammateFilter: 'filter.teammate:', projectFilter: 'filter.project:' }

/**
 * Each value needs a case in HomeViewPreferences and a text under the setting's name, because the
 * menu builds its translation keys from them.
 */
const SORTS = ['recency', 'priority', 'created'] as const
const ORDERS = ['activity', 'custom'] as const
const STATUSES = ['active', 'archived', 'all'] as const
const VIEWS = ['list', 'text'] as const

/** What a choice of the display menu changes; null for one that changes nothing. */
export function homeDisplayActionPatch(actionId: string, state: HomeDisplayState): HomeDisplayPatch | null {
  switch (actionId) {
    case 'teammates.showCollapsedAvatars':
      // Comparing with false keeps the default right: undefined and true both turn to false, and
      // false to true.
      return { showCollapsedTeammateAvatars: state.showCollapsedTeammateAvatars === false }
    case 'group.project':
      return { groupByProject: !state.groupByProject }
    case 'group.dialogue':
      return { groupDialogue: !state.groupDialogue }
    case 'filter.reset':
      // Only the four content filters go back to 'all'; the status filter, order and grouping
      // stay.
      return { lastActivityFilter: 'all', projectFilter: 'all', teammateFilter: 'all', vendorFilter: 'all' }
    case 'filter.teammates.none':
      return { teammateFilter: 'none' }
    case 'filter.teammates.all':
      return { teammateFilter: 'all' }
    case 'filter.projects.all':
      return { projectFilter: 'all' }
  }
  // Must come before choicePatch, which cuts at the last dot: a key may contain dots, and
  // 'filter.project:a.b' has to give 'a.b'. The colon keeps these prefixes apart from fixed ids
  // such as 'filter.teammates.none'.
  for (const field of ['teammateFilter', 'projectFilter'] as const) {
    if (!actionId.startsWith(PREFIXES[field])) continue
    const key = actionId.slice(PREFIXES[field].length)
    const chosen = state[field]
    // A filter that is a word, 'all' or 'none', is toggled as if it were 'all', so choosing a
    // teammate while 'none' is set does not carry 'none' along. An id without a key changes
    // nothing.
    return key ? { [field]: toggleProjectFilter(typeof chosen === 'string' ? 'all' : chosen, key) } : null
  }
  return choicePatch(actionId, state)
}

function choicePatch(actionId: string, { taskInfoFields }: HomeDisplayState): HomeDisplayPatch | null {
  // The last dot, because groups have dots themselves: 'filter.vendor.x' is group 'filter.vendor'
  // and value 'x'.
  const at = actionId.lastIndexOf('.')
  const [group, value] = [actionId.slice(0, at), actionId.slice(at + 1)]
  // A value outside the list arrives as null and stays null, so an unknown id never writes a
  // broken preference.
  const patch = <Field extends keyof HomeDisplayState>(field: Field, choice: HomeDisplayState[Field] | null) =>
    choice === null ? null : { [field]: choice }
  // Without a dot, at is -1 and the slice only drops the last letter: 'sortx' would pass for group
  // 'sort'. The check sends such ids to the default.
  switch (at < 0 ? '' : group) {
    case 'sort':
      return patch('sortBy', readOneOf(value, SORTS))
    case 'projectOrder':
      return patch('projectOrder', readOneOf(value, ORDERS))
    case 'status':
      return patch('statusFilter', readOneOf(value, STATUSES))
    case 'filter.vendor':
      return patch('vendorFilter', readOneOf(value, HOME_VENDOR_FILTERS))
    case 'filter.lastActivity':
      return patch('lastActivityFilter', readOneOf(value, HOME_LAST_ACTIVITY_FILTERS))
    case 'view':
      return patch('viewMode', readOneOf(value, VIEWS))
    case 'taskInfo': {
      const field = readOneOf(value, HOME_TASK_INFO_FIELDS)
      return field && { taskInfoFields: toggleTaskInfoField(taskInfoFields, field) }
    }
    default:
      return null
  }
}

/**
 * Fields are named in the order in which they are stored, which need not be that of the menu.
 */
export const homeTaskInfoSummary = (fields: readonly HomeTaskInfoField[], t: Translate): string =>
  fields.length === 0
    ? t('devices.list.menu.summaryNone')
    : fields.map((field) => t(`devices.list.menu.taskInfo.${field}`)).join(t('devices.list.menu.summarySeparator'))

/**
 * The keys are put into action ids as they are and come back as entries of the filters, so they
 * must be the same keys that the filters hold.
 */
export interface HomeDisplayChoices {
  projects: readonly { readonly key: string; readonly title: string; readonly subtitle?: string }[]
  teammates: readonly { readonly key: string; readonly title: string; readonly subtitle?: string }[]
}

/** How the home looks and what it leaves out. */
export function buildHomeDisplayPullDownActions(
  state: HomeDisplayState,
  { projects, teammates }: HomeDisplayChoices,
  t: Translate,
): PullDownMenuAction[] {
  const text = (key: string) => t(`devices.list.menu.${key}`)
  // For entries that can be ticked; submenus and the reset entry are built without it and have no
  // on or off state.
  const choice = (id: string, title: string, isOn: boolean, subtitle?: string): PullDownMenuAction => ({
    id,
    title,
    subtitle,
    state: isOn ? 'on' : 'off',
    keepPresented: true,
  })
  // A setting with one value of several. The group must be one that choicePatch knows, since the
  // ids of the entries are group, dot and value; the subtitle shows the value in force.
  const choices = (group: string, name: string, values: readonly string[], chosen: string): PullDownMenuAction => ({
    id: group,
    title: text(`${name}.title`),
    subtitle: text(`${name}.${chosen}`),
    subactions: values.map((value) => choice(`${group}.${value}`, text(`${name}.${value}`), value === chosen)),
  })
  const { projectFilter, teammateFilter, vendorFilter, lastActivityFilter, taskInfoFields } = state
  const activeFilters = activeContentFilterCount({
    projects: projectFilter,
    teammates: teammateFilter,
    vendor: vendorFilter,
    lastActivity: lastActivityFilter,
  })
  // The test for 'all' comes first because includes on a string looks for parts of it: a project
  // with the key 'al' would otherwise be ticked while no filter is set.
  const projectChoices = [
    choice('filter.projects.all', text('allProjects'), projectFilter === 'all'),
    ...projects.map(({ key, title, subtitle }) =>
      choice(PREFIXES.projectFilter + key, title, projectFilter !== 'all' && projectFilter.includes(key), subtitle),
    ),
  ]
  // Both 'all' and 'none' are strings here, so Array.isArray guards the search for the key.
  const teammateChoices = [
    choice('filter.teammates.all', text('allTeammates'), teammateFilter === 'all'),
    choice('filter.teammates.none', text('noTeammates'), teammateFilter === 'none'),
    ...teammates.map(({ key, title, subtitle }) =>
      choice(
        PREFIXES.teammateFilter + key,
        title,
        Array.isArray(teammateFilter) && teammateFilter.includes(key),
        subtitle,
      ),
    ),
  ]
  // Projects and teammates get a submenu only where there are some to choose from, and the reset
  // entry appears only while a content filter is active.
  const filters: PullDownMenuAction = {
    id: 'filter',
    title: text('filter'),
    filterReminder: activeFilters > 0,
    subactions: [
      ...(projects.length > 0 ? [{ id: 'filter.projects', title: text('projects'), subactions: projectChoices }] : []),
      ...(teammates.length > 0
        ? [{ id: 'filter.teammates', title: text('teammates'), subactions: teammateChoices }]
        : []),
      choices('filter.vendor', 'vendor', HOME_VENDOR_FILTERS, vendorFilter),
      choices('filter.lastActivity', 'lastActivity', HOME_LAST_ACTIVITY_FILTERS, lastActivityFilter),
      ...(activeFilters > 0 ? [{ id: 'filter.reset', title: text('resetFilters') }] : []),
    ],
  }
  // Reads undefined as on, in step with the toggle in homeDisplayActionPatch.
  const strip = choice(
    'teammates.showCollapsedAvatars',
    text('teammatesOnHome'),
    state.showCollapsedTeammateAvatars !== false,
  )
  return [
    choice('group.project', text('groupByProject'), state.groupByProject),
    choice('group.dialogue', text('groupDialogue'), state.groupDialogue),
    choices('sort', 'sort', SORTS, state.sortBy),
    choices('projectOrder', 'projectOrder', ORDERS, state.projectOrder),
    choices('status', 'status', STATUSES, state.statusFilter),
    filters,
    choices('view', 'view', VIEWS, state.viewMode),
    {
      id: 'taskInfo',
      title: text('taskInfo.title'),
      subtitle: homeTaskInfoSummary(taskInfoFields, t),
      subactions: HOME_TASK_INFO_FIELDS.map((field) =>
        choice(`taskInfo.${field}`, text(`taskInfo.${field}`), taskInfoFields.includes(field)),
      ),
    },
    ...(teammates.length > 0 ? [strip] : []),
  ]
}
