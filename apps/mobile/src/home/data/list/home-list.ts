/*
 * Runs the steps that lead from sessions to sections. The presentation is built first, shared
 * tasks are split off from it, the content filters narrow what remains, and the rows are then
 * built grouped or mixed and put into sections. The caller keeps one memory for each list and
 * passes it to every build; both of its parts are updated in place. The hold for the viewed task
 * is the exception: it is state of a module, shared by all lists whatever their memory.
 */
import type { HomeViewPreferences } from '../preferences/home-view-preferences'
import type { RemoteSessionListItem } from '../tasks/session-list-item'
import { applyHomeContentFilters, filterSharedHomeRows } from './content-filters'
import {
  buildMobileHomePresentation,
  createHomePresentationMemory,
  type HomePresentationInput,
  type HomePresentationMemory,
} from './home-presentation'
import type { MobileHomePresentation } from './home-presentation-types'
import {
  buildGroupedHomeRows,
  buildHomeSections,
  buildMixedHomeRows,
  type HomeSection,
  keepUnchangedHomeSections,
} from './home-rows'
import {
  advanceViewedPriorityHold,
  collectHomePriorityContext,
  type HomePriorityContext,
  homeViewedPriorityHold,
} from './priority-context'
import { type HomeSharedRow, type OwnedSharedTask, splitSharedHomeGroup } from './shared-group'

export type HomeListView = Pick<
  HomeViewPreferences,
  | 'groupByProject'
  | 'groupDialogue'
  | 'sortBy'
  | 'projectOrder'
  | 'manualProjectOrder'
  | 'projectFilter'
  | 'teammateFilter'
  | 'vendorFilter'
  | 'lastActivityFilter'
>
export interface HomeListInput extends HomePresentationInput {
  view: HomeListView
  /**
   * Matters only when sorting by priority, as does `viewedSessionId`.
   */
  runningSessionIds?: ReadonlySet<string>
  teammateKey?: (item: RemoteSessionListItem) => string | null | undefined
  sharedTasks?: readonly OwnedSharedTask[]
  /** Whose conversation is in front. */
  viewedSessionId?: string | null
}
export interface HomeList {
  /** Before the filters, without what is shared. */
  readonly presentation: MobileHomePresentation
  readonly sharedRows: readonly HomeSharedRow[]
  readonly sections: readonly HomeSection[]
}
/** What the last list was built from; see `HomePresentationMemory`. */
export interface HomeListMemory {
  presentation: HomePresentationMemory
  /**
   * Replaced after each build, so that the next one can hand back sections and rows that stayed
   * equal.
   */
  sections: readonly HomeSection[]
}
export const createHomeListMemory = (): HomeListMemory => ({
  presentation: createHomePresentationMemory(),
  sections: [],
})

/**
 * One constant array instead of a new one for each call, so the default keeps its identity.
 */
const NONE: readonly OwnedSharedTask[] = []

/** From the store's sessions to the rows of the home. Rows that nothing changed are the very same as before. */
export function buildHomeList(input: HomeListInput, memory: HomeListMemory = createHomeListMemory()): HomeList {
  const { view, now = Date.now(), sharedTasks = NONE } = input
  // Split before the content filters, because the shared rows are filtered separately at the end.
  // The returned presentation is thus free of shared tasks but still complete otherwise.
  const { home: presentation, rows: sharedRows } = splitSharedHomeGroup(
    buildMobileHomePresentation(input, memory.presentation),
    sharedTasks,
    { sessions: input.sessions, statusFilter: input.statusFilter ?? 'all', searchQuery: input.searchQuery ?? '' },
  )
  const filters = {
    projects: view.projectFilter,
    teammates: view.teammateFilter,
    teammateKey: input.teammateKey,
    vendor: view.vendorFilter,
    lastActivity: view.lastActivityFilter,
  }
  const build = view.groupByProject ? buildGroupedHomeRows : buildMixedHomeRows
  // The rows come from the filtered presentation, the priorities from the unfiltered one. A filter
  // that hides a task therefore doesn't make the hold lose sight of it.
  const rows = build(applyHomeContentFilters(presentation, filters, now), {
    ...view,
    priorityContext: view.sortBy === 'priority' ? priorityContextOf(presentation, input, now) : undefined,
  })
  memory.sections = keepUnchangedHomeSections(buildHomeSections(presentation, rows), memory.sections)
  return { presentation, sharedRows: filterSharedHomeRows(sharedRows, filters, now), sections: memory.sections }
}

const NOTHING: ReadonlySet<string> = new Set()
function priorityContextOf(
  { chats, projects }: MobileHomePresentation,
  { runningSessionIds = NOTHING, viewedSessionId = null }: HomeListInput,
  now: number,
): HomePriorityContext {
  // Pinned tasks are left out, so they take no part in the priorities.
  const items = [...chats, ...projects.flatMap(({ sessions }) => sessions)]
  const context = collectHomePriorityContext(items, runningSessionIds, homeViewedPriorityHold)
  // Has to follow the collecting: the context is first made with the hold as the last build left
  // it, and then moves the hold on for the next. Calling this twice for one build would advance it
  // twice.
  advanceViewedPriorityHold(homeViewedPriorityHold, viewedSessionId, context, now)
  return context
}
