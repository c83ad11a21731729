/*
 * Builds the rows and sections of the home list from chats, projects and pinned tasks. The grouped
 * and the mixed builder each produce unsorted rows and hand them to sortHomeRows, while tasks
 * inside a folder are sorted as the folder row is made. The sections then put pinned tasks ahead
 * of those rows. As a last step, keepUnchangedHomeSections compares the new sections with the
 * previous ones and swaps equal parts for the old objects, so identity tells a list what to
 * redraw.
 */
import { i18n } from '@/i18n/i18n'
import { sameElementRefs } from '@/sessions/store/record-equality'
import type { RemoteSessionListItem } from '../tasks/session-list-item'
import type { MobileHomePresentation, MobileHomeProject } from './home-presentation-types'
import { type HomeSortOptions, sortHomeRows, sortSessionItems } from './home-row-order'

export interface HomeFolderRow {
  readonly key: string
  readonly kind: 'project' | 'zephyn-make' | 'dialogue'
  readonly project: MobileHomeProject
}
export interface HomeSessionItemRow {
  readonly key: string
  readonly kind: 'session'
  readonly item: RemoteSessionListItem
  readonly source: 'chat' | 'project' | 'pinned' | 'search'
  readonly sourceLabel?: string
}
export type HomeRow = HomeFolderRow | HomeSessionItemRow

export interface HomeRowOptions extends HomeSortOptions {
  /** All tasks without a project in one folder. */
  groupDialogue?: boolean
  dialogueTitle?: string
  sourceLabel?: string
  groupZephynMake?: boolean
}

/**
 * An automation group is known by its own key, not by the run that currently represents it, so a
 * new run does not change the row's key.
 */
const itemKey = ({ automationGroup, session }: RemoteSessionListItem): string => automationGroup?.key ?? session.id

export const isFolderHomeRow = (row: HomeRow | null | undefined): row is HomeFolderRow =>
  row != null && row.kind !== 'session'

/** A project that is the same as before has the same row, unless its tasks are sorted by what changes around it. */
const folderRows = new WeakMap<MobileHomeProject, { sortBy: HomeRowOptions['sortBy']; row: HomeFolderRow }>()

function folderRow(project: MobileHomeProject, options: HomeRowOptions): HomeFolderRow {
  const { sortBy } = options
  // Ranks depend on the priority context, which is no part of the cache entry; a stored row could
  // show an outdated order.
  if (sortBy === 'priority') return buildFolderRow(project, options)
  const known = folderRows.get(project)
  // There is one entry per project object. Changing the sort replaces it, and changing back builds
  // the row again. The entry disappears along with the project object.
  if (known && known.sortBy === sortBy) return known.row
  const row = buildFolderRow(project, options)
  folderRows.set(project, { sortBy, row })
  return row
}

function buildFolderRow(project: MobileHomeProject, options: HomeRowOptions): HomeFolderRow {
  const sessions = sortSessionItems(project.sessions, options)
  // A folder without tasks yields '', so the time of the project itself stays.
  const latestActivityAt = latestActivity(sessions) || project.latestActivityAt
  // Where sorting changed neither the order nor the time, the project object is passed on as it
  // is. A copy is made otherwise, since the project belongs to the presentation and must not be
  // reordered in place.
  const isUnchanged = latestActivityAt === project.latestActivityAt && sameElementRefs(sessions, project.sessions)
  return {
    key: project.key,
    kind: project.kind ?? 'project',
    project: isUnchanged ? project : { ...project, sessions, latestActivityAt },
  }
}
/** Plain order: it decides between rows and must be the same on every device. */
const latestActivity = (items: readonly RemoteSessionListItem[]): string =>
  items
    .map(({ lastActivityAt }) => lastActivityAt)
    .sort()
    .at(-1) ?? ''

/**
 * The place in front keeps keys apart when the same task could stand in several spots: task s7
 * becomes "chat:s7" or "project:p1:s7". A label that is undefined is left out of the object
 * altogether.
 */
const sessionRow = (
  item: RemoteSessionListItem,
  source: 'chat' | 'project',
  place: string,
  sourceLabel: string | undefined,
): HomeSessionItemRow => ({
  key: `${place}:${itemKey(item)}`,
  kind: 'session',
  item,
  source,
  ...(sourceLabel !== undefined && { sourceLabel }),
})

type Tasks = Pick<MobileHomePresentation, 'chats' | 'projects'>

/**
 * Folders come back in the order of the presentation; just the tasks within them are sorted.
 * Callers that need sorted folders go through sortHomeRows.
 */
export const buildProjectHomeRows = ({ projects }: Tasks, options: HomeRowOptions = {}): HomeFolderRow[] =>
  projects.map((project) => folderRow(project, options))

export const buildDialogueHomeRows = ({ chats }: Tasks, options: HomeRowOptions = {}): HomeSessionItemRow[] =>
  sortSessionItems(chats, options).map((item) => sessionRow(item, 'chat', 'chat', options.sourceLabel))

const dialogueTitleOf = ({ dialogueTitle }: HomeRowOptions) =>
  dialogueTitle ?? i18n.t('devices.list.menu.dialogueFolder')

/** The folder of all tasks without a project, null when there are none. */
export function buildDialogueGroupRow({ chats }: Tasks, options: HomeRowOptions = {}): HomeFolderRow | null {
  // Null lets the caller leave the folder out rather than show an empty one.
  if (chats.length === 0) return null
  const sessions = sortSessionItems(chats, options)
  const project: MobileHomeProject = {
    key: 'dialogue',
    deviceId: null,
    deviceName: '',
    title: dialogueTitleOf(options),
    subtitle: '',
    workingDir: '',
    sessions,
    latestActivityAt: latestActivity(sessions),
    pendingInteractionCount: chats.reduce((sum, item) => sum + item.pendingInteractionCount, 0),
    sessionCount: chats.length,
  }
  return { key: 'dialogue', kind: 'dialogue', project }
}

/**
 * Gives either one folder or the loose chats, and an empty list for no chats in both cases. The
 * label is passed separately because the mixed list puts the dialogue title there, while the
 * grouped list keeps the caller's label.
 */
function dialogueRows(tasks: Tasks, options: HomeRowOptions, sourceLabel: string | undefined): HomeRow[] {
  if (!options.groupDialogue) return buildDialogueHomeRows(tasks, { ...options, sourceLabel })
  const folder = buildDialogueGroupRow(tasks, options)
  return folder ? [folder] : []
}

/** One folder for each project. */
export function buildGroupedHomeRows(tasks: Tasks, options: HomeRowOptions = {}): HomeRow[] {
  // Folders and loose chats are joined before sorting, so by recency a fresh chat can stand above
  // an older project.
  const rows = [...buildProjectHomeRows(tasks, options), ...dialogueRows(tasks, options, options.sourceLabel)]
  return sortHomeRows(rows, options)
}

/** All tasks side by side, each with the name of its project. */
export function buildMixedHomeRows(tasks: Tasks, options: HomeRowOptions = {}): HomeRow[] {
  // The title is resolved once because it serves twice: as the name of the dialogue folder, or as
  // the label on each loose chat.
  const titled = { ...options, dialogueTitle: dialogueTitleOf(options) }
  // A make project stays folded unless groupZephynMake is explicitly false; leaving the option out
  // keeps the folder. Other projects are spread into their tasks, labelled with the project title.
  const rows = tasks.projects.flatMap((project): HomeRow[] =>
    project.kind === 'zephyn-make' && options.groupZephynMake !== false
      ? [folderRow(project, options)]
      : project.sessions.map((item) => sessionRow(item, 'project', `project:${project.key}`, project.title)),
  )
  return sortHomeRows([...rows, ...dialogueRows(tasks, titled, titled.dialogueTitle)], options)
}

export const HOME_MAIN_SECTION_KEY = 'main'
export const HOME_PINNED_SECTION_KEY = 'pinned'

export interface HomeSection {
  readonly key: string
  /** Only the pinned section has a header. */
  readonly title: string
  readonly data: readonly HomeRow[]
}

/** Pinned tasks, where there are any, and then the rest. */
export function buildHomeSections(
  { pinned }: Pick<MobileHomePresentation, 'pinned'>,
  rows: readonly HomeRow[],
  pinnedTitle: string = i18n.t('devices.presentation.sessionList.section.pinned'),
): HomeSection[] {
  // Pinned tasks keep the order in which they arrive. Their key is built from the session id with
  // its own prefix, so a task that also stands in the main rows does not clash with its pinned
  // row.
  const pinnedRows = pinned.map(
    (item): HomeSessionItemRow => ({
      key: `pinned:${item.session.id}`,
      kind: 'session',
      item,
      source: 'pinned',
    }),
  )
  const main = { key: HOME_MAIN_SECTION_KEY, title: '', data: rows }
  // The main section is there even with no rows, whereas an empty pinned section would leave a
  // header with nothing below it.
  return pinnedRows.length > 0 ? [{ key: HOME_PINNED_SECTION_KEY, title: pinnedTitle, data: pinnedRows }, main] : [main]
}

/**
 * These fields hold plain values and can be compared with ===. The sessions are a list and are
 * compared item by item, and the kind is checked on the row. A new field that is drawn has to be
 * added here, or its changes will not reach the screen.
 */
const PROJECT_DATA = [
  ...(['deviceId', 'deviceName', 'key', 'latestActivityAt', 'pendingInteractionCount'] as const),
  ...(['sessionCount', 'subtitle', 'title', 'workingDir'] as const),
]

export function homeFolderRowsShareRenderData(a: HomeRow, b: HomeRow): boolean {
  if (a === b) return true
  if (!isFolderHomeRow(a) || !isFolderHomeRow(b) || a.kind !== b.kind || a.key !== b.key) return false
  return (
    PROJECT_DATA.every((field) => a.project[field] === b.project[field]) &&
    sameElementRefs(a.project.sessions, b.project.sessions)
  )
}

/** Whether two rows look the same; unchanged tasks keep their items from one build to the next. */
export function homeRowsShareRenderData(a: HomeRow, b: HomeRow): boolean {
  if (a === b) return true
  if (a.kind !== 'session' || b.kind !== 'session') return homeFolderRowsShareRenderData(a, b)
  // The item is compared by identity, so a rebuilt item counts as changed even if its contents are
  // equal.
  return a.key === b.key && a.source === b.source && a.sourceLabel === b.sourceLabel && a.item === b.item
}

/** Gives back the rows of the last build wherever they still hold, so that a list draws only what changed. */
export function keepUnchangedHomeSections(
  next: readonly HomeSection[],
  last: readonly HomeSection[],
): readonly HomeSection[] {
  // The section is part of the lookup key because row keys are matched within their own section,
  // as in "main chat:s7".
  const known = new Map(last.flatMap(({ key, data }) => data.map((row) => [`${key} ${row.key}`, row] as const)))
  const sections = next.map((section) => {
    const data = section.data.map((row) => {
      const before = known.get(`${section.key} ${row.key}`)
      return before && homeRowsShareRenderData(before, row) ? before : row
    })
    // Rows are swapped first, since the section can be kept just when its list holds the very same
    // row objects in the same order. One changed row gives a new section but leaves its neighbours
    // as they were.
    const before = last.find(({ key }) => key === section.key)
    return before && before.title === section.title && sameElementRefs(before.data, data)
      ? before
      : { ...section, data }
  })
  // When no section changed, the previous array itself is returned, so a caller comparing
  // references sees no update at all.
  return sameElementRefs(sections, last) ? last : sections
}
