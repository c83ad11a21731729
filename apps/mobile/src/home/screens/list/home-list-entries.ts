/*
 * Turns the sections and shared rows of the home, or the results of a search, into one flat array
 * of entries, and says how high each is. The way leads from sections to rows to tasks, with the
 * folds passed along, so that a closed part adds nothing but its own line. A later array can be
 * compared with the last one by key, so keys have to stay the same from one build to the next and
 * differ within a list.
 */
import { i18n } from '@/i18n/i18n'
import { sameMembers } from '@/lib/same-members'
import type { HomeFolderRow, HomeRow, HomeSection } from '../../data/list/home-rows'
import { HOME_PINNED_SECTION_KEY, isFolderHomeRow } from '../../data/list/home-rows'
import type { HomeSharedRow, OwnedSharedTask } from '../../data/list/shared-group'
import { buildRemoteSessionCardPreview, getRemoteSessionPreviewCollapse } from '../../data/tasks/session-card-preview'
import type { RemoteSessionListItem } from '../../data/tasks/session-list-item'
import type { HomeFolds } from '../view/home-view'
import { plainPreview } from './plain-preview'

export type HomeTaskSource = 'pinned' | 'project' | 'chat' | 'search' | 'shared' | 'run' | 'device'

export interface HomeTaskEntry {
  readonly key: string
  readonly kind: 'task'
  readonly item: RemoteSessionListItem
  readonly source: HomeTaskSource
  /** How far the row stands in: in a folder 1, a run in a group one more. */
  readonly depth: number
  /**
   * Starts out true and is taken away by withoutLastDivider where a block ends.
   */
  readonly divided: boolean
  /** Stands free of the folder above it. */
  readonly spaced?: boolean
  readonly running: boolean
  /**
   * Null where there is no text; an empty string is turned into null as well.
   */
  readonly preview: string | null
  /** The project, where tasks of all projects stand side by side. */
  readonly label?: string
  readonly sharedRole?: 'owned' | 'joined'
  /** Of an automation's row: its runs stand below. */
  readonly expanded?: boolean
}
/** One line of the home. Everything is in one list, so that only what is near the screen is ever drawn. */
export type HomeListEntry =
  | HomeTaskEntry
  | {
      readonly key: string
      readonly kind: 'section'
      readonly section: 'pinned' | 'shared'
      readonly count: number
      readonly collapsed: boolean
    }
  | { readonly key: string; readonly kind: 'folder'; readonly row: HomeFolderRow; readonly collapsed: boolean }
  | {
      readonly key: string
      readonly kind: 'sharedTask'
      readonly task: OwnedSharedTask
      readonly divided: boolean
    }
  /** Opens the rest of a long folder or automation. */
  | {
      readonly key: string
      readonly kind: 'more'
      readonly listKey: string
      readonly count: number
      readonly depth: number
      readonly runs: boolean
    }

export interface EntriesInput {
  sections: readonly HomeSection[]
  sharedRows: readonly HomeSharedRow[]
  folds: Pick<
    HomeFolds,
    'pinnedCollapsed' | 'sharedCollapsed' | 'collapsedProjectKeys' | 'expandedAutomationGroups' | 'openedLists'
  >
  isRunning: (sessionId: string) => boolean
  now: number
}

export function buildHomeListEntries(input: EntriesInput): HomeListEntry[] {
  const { sections, sharedRows, folds } = input
  return sections.flatMap((section) => {
    // A row is built with its neighbours, since its gap and divider depend on whether a folder
    // stands next to it. At either end the neighbour is undefined.
    const rows = section.data.flatMap((row, at) => rowEntries(row, section.data[at - 1], section.data[at + 1], input))
    // The shared rows come in ahead of a section other than the pinned one, so such a section has
    // to be there, even without rows, for them to be listed.
    if (section.key !== HOME_PINNED_SECTION_KEY)
      return [...sharedEntries(sharedRows, input), ...withoutLastDivider(rows)]
    const { pinnedCollapsed: collapsed } = folds
    // Counts the rows of the section and not the lines drawn: a folder is one, and the number
    // stays when the section is closed.
    const header = sectionEntry('pinned', section.data.length, collapsed)
    return [header, ...(collapsed ? [] : withoutLastDivider(rows))]
  })
}

const sectionEntry = (section: 'pinned' | 'shared', count: number, collapsed: boolean): HomeListEntry => ({
  ...{ key: `section:${section}`, kind: 'section', section, count, collapsed },
})

/**
 * A shared row with an item becomes an ordinary task entry, one without it a plain sharedTask
 * line. Without rows there is no header either.
 */
function sharedEntries(rows: readonly HomeSharedRow[], input: EntriesInput): HomeListEntry[] {
  if (rows.length === 0) return []
  const { sharedCollapsed: collapsed } = input.folds
  const entries = rows.flatMap((row): HomeListEntry[] =>
    row.item
      ? taskEntries(row.item, { key: row.key, source: 'shared', depth: 0, sharedRole: row.role }, input)
      : [{ key: row.key, kind: 'sharedTask', task: row.task, divided: true }],
  )
  return [sectionEntry('shared', rows.length, collapsed), ...(collapsed ? [] : withoutLastDivider(entries))]
}

function rowEntries(
  row: HomeRow,
  before: HomeRow | undefined,
  next: HomeRow | undefined,
  input: EntriesInput,
): HomeListEntry[] {
  if (!isFolderHomeRow(row)) {
    const { key, source, item, sourceLabel: label } = row
    // Only the first lone task after a folder is spaced. The mark goes to the task's own entry;
    // runs below it get a place without it, so the gap is not repeated.
    const spaced = isFolderHomeRow(before)
    const entries = taskEntries(item, { key, source, depth: 0, label, spaced }, input)
    return next && isFolderHomeRow(next) ? withoutLastDivider(entries) : entries
  }
  const collapsed = input.folds.collapsedProjectKeys.includes(row.project.key)
  const folder: HomeListEntry = { key: `folder:${row.key}`, kind: 'folder', row, collapsed }
  // Returns before any task entry is made, so a closed folder costs no previews.
  if (collapsed) return [folder]
  const source = row.kind === 'dialogue' ? 'chat' : 'project'
  // A row of kind zephyn-make counts as opened from the start and is shown in full, whatever
  // openedLists says.
  const list = { listKey: row.key, items: row.project.sessions, opened: row.kind === 'zephyn-make', depth: 1 }
  const tasks = foldedEntries(list, input, (item) =>
    taskEntries(item, { key: `${row.key}/${keyOf(item)}`, source, depth: 1 }, input),
  )
  return [folder, ...withoutLastDivider(tasks)]
}

/**
 * An automation goes by its group, so its key does not change when another session stands in its
 * item.
 */
const keyOf = ({ automationGroup, session }: RemoteSessionListItem): string => automationGroup?.key ?? session.id

interface LongList {
  listKey: string
  items: readonly RemoteSessionListItem[]
  opened?: boolean
  depth: number
  runs?: boolean
}

/** The recent and the first few of a long list, and a line that opens the rest. */
function foldedEntries(
  { listKey, items, opened = false, depth, runs = false }: LongList,
  { folds, isRunning, now }: EntriesInput,
  entriesOf: (item: RemoteSessionListItem) => HomeListEntry[],
): HomeListEntry[] {
  if (opened || folds.openedLists.includes(listKey)) return items.flatMap(entriesOf)
  const { visibleItems, hiddenCount } = getRemoteSessionPreviewCollapse(items, {
    nowMs: now,
    isSessionRunning: isRunning,
  })
  // Items are chosen before they become entries, so an open automation among them may add further
  // lines for its runs.
  const shown = visibleItems.flatMap(entriesOf)
  if (hiddenCount === 0) return shown
  // Once this listKey is in openedLists, the next build takes the early return above and gives the
  // whole list without this line.
  return [...shown, { key: `more:${listKey}`, kind: 'more', listKey, count: hiddenCount, depth, runs }]
}

interface KnownPreview {
  running: boolean
  language: string
  text: string | null
}
/**
 * Held weakly, so a preview goes when its item does. The item itself is the key: one altered in
 * place would keep its old text, so a changed task needs a new item.
 */
const knownPreviews = new WeakMap<RemoteSessionListItem, KnownPreview>()

/** Written once for each item: with every push, all lines of the home are gathered anew. */
function previewOf(item: RemoteSessionListItem, running: boolean): string | null {
  const { language } = i18n
  const known = knownPreviews.get(item)
  // The text depends on both the running state and the language, so a change in either writes it
  // anew. For an item not seen yet, known?.running is undefined, which equals neither true nor
  // false. A stored null counts as known.
  if (known?.running === running && known.language === language) return known.text
  const text = plainPreview(buildRemoteSessionCardPreview(item, { running }) ?? '') || null
  knownPreviews.set(item, { running, language, text })
  return text
}

type Place = Pick<HomeTaskEntry, 'key' | 'source' | 'depth' | 'label' | 'spaced' | 'sharedRole'>

/** A task, or an automation with its runs below where it is open. */
export function taskEntries(item: RemoteSessionListItem, place: Place, input: EntriesInput): HomeListEntry[] {
  const { folds, isRunning } = input
  const { automationGroup: group, session, scheduleInfo, liveActivity } = item
  // Any one of the three signs is enough: the session itself, its schedule or its live activity.
  const running = isRunning(session.id) || scheduleInfo?.running === true || liveActivity?.phase === 'running'
  const preview = previewOf(item, running)
  const entry: HomeTaskEntry = { ...place, kind: 'task', item, divided: true, running, preview }
  if (!group) return [entry]
  const expanded = folds.expandedAutomationGroups.includes(group.key)
  // Only an automation's row has expanded at all; on a plain task it stays undefined.
  const row = { ...entry, expanded }
  if (!expanded) return [row]
  // Runs stand one step further in: 2 below an automation in a folder, 1 below one outside. They
  // come back through taskEntries, with the parent's key in front of their own, and fold under a
  // list key of their own, apart from the folder's.
  const depth = place.depth + 1
  const runs = foldedEntries({ listKey: `runs:${group.key}`, items: group.items, depth, runs: true }, input, (run) =>
    taskEntries(run, { key: `${place.key}/${run.session.id}`, source: 'run', depth }, input),
  )
  return [row, ...runs]
}

export function withoutLastDivider(entries: HomeListEntry[]): HomeListEntry[] {
  // An array that ends in a line for more is returned as it is, since such an entry has no
  // divider, and so is an empty one. Otherwise the last entry is copied and not altered, so
  // whoever holds the old one sees no change.
  const last = entries.at(-1)
  return last && 'divided' in last ? [...entries.slice(0, -1), { ...last, divided: false }] : entries
}

export const buildHomeSearchEntries = (
  items: readonly RemoteSessionListItem[],
  isRunning: (sessionId: string) => boolean,
): HomeListEntry[] =>
  withoutLastDivider(
    items.map((item): HomeTaskEntry => {
      const { session, messagePreview, subtitle } = item
      // The device is part of the key, so that equal session ids on two computers stay apart.
      const key = `search:${session.deviceLinkDeviceId}:${session.id}`
      // With || an empty preview gives way to the subtitle; ?? would have kept the empty string.
      const preview = plainPreview(messagePreview ?? '') || subtitle || null
      const running = isRunning(session.id)
      return { key, kind: 'task', item, source: 'search', depth: 0, divided: true, running, preview }
    }),
  )

/** Gives back the entries of the last list wherever nothing in them changed: only the others are drawn again. */
export function keepUnchangedEntries(
  next: readonly HomeListEntry[],
  last: readonly HomeListEntry[],
): readonly HomeListEntry[] {
  const known = new Map(last.map((entry) => [entry.key, entry]))
  const kept = next.map((entry) => {
    // Looked up by key and not by place, so an entry that only moved keeps its identity.
    const before = known.get(entry.key)
    return before && sameMembers(before, entry) ? before : entry
  })
  // The last array itself comes back only if length, order and entries all agree, so a caller can
  // compare by reference. The length is needed: after [a, b, c], a new [a, b] matches at each of
  // its places.
  return kept.length === last.length && kept.every((entry, at) => entry === last[at]) ? last : kept
}

/**
 * A list that places its lines by these numbers relies on them: a line drawn higher or lower would
 * put all lines after it in the wrong place.
 */
export const HOME_FOLDER_HEIGHT = 56
export const HOME_MORE_HEIGHT = 48
export const HOME_TWO_LINE_HEIGHT = 78
export const HOME_SINGLE_LINE_HEIGHT = 60
export const HOME_BLOCK_GAP = 16

/** What stands below a title: room for it is kept even while it is on its way. */
const hasSecondLine = ({ item, preview }: Pick<HomeTaskEntry, 'item' | 'preview'>): boolean =>
  Boolean(item.automationGroup || preview || item.scheduleInfo || item.session.pinnedAt)

/**
 * In text mode a task has the single-line height even if it has a preview.
 */
export const homeTaskHeight = (entry: HomeTaskEntry, isTextMode: boolean): number =>
  !isTextMode && hasSecondLine(entry) ? HOME_TWO_LINE_HEIGHT : HOME_SINGLE_LINE_HEIGHT

/**
 * The gap is part of the line's own height: a spaced task takes 16 + 78 = 94 with a second line
 * and 16 + 60 = 76 without. There is no default, so a new kind needs a case here.
 */
export function homeEntryHeight(entry: HomeListEntry, isTextMode: boolean): number {
  switch (entry.kind) {
    case 'section':
    case 'folder':
      return HOME_FOLDER_HEIGHT
    case 'more':
      return HOME_MORE_HEIGHT
    case 'sharedTask':
      return HOME_SINGLE_LINE_HEIGHT
    case 'task':
      return (entry.spaced ? HOME_BLOCK_GAP : 0) + homeTaskHeight(entry, isTextMode)
  }
}
