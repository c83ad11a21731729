/*
 * Groups the sessions into pinned tasks, chats and projects, and reuses whatever the last build
 * already made. Sessions are first assigned to groups and filtered, each group's list is then
 * sorted and turned into rows, and the projects are built from those rows. Reuse is decided by
 * identity at each stage, so an unchanged list hands its very rows on and the project above it can
 * stay as well. This relies on the caller replacing changed sessions and indexes with new objects,
 * never altering them in place. The memory is overwritten at the end and belongs to a single list.
 */
import { i18n } from '@/i18n/i18n'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { appTexts } from '@/labels/presentation-text'
import { resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { isZephynMakeSource } from '@/labels/tasks/make-feature'
import { relativeTimeChangesAt } from '@/labels/tasks/session-times'
import { deepValueEqual, sameElementRefs } from '@/sessions/store/record-equality'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { groupAutomationListItems } from '../tasks/automation-groups'
import { sessionActivityAt } from '../tasks/session-activity'
import { indexedSessionListItem, type SessionIndexes, sessionSearchText } from '../tasks/session-indexes'
import { compareSessionListStrings } from '../tasks/session-list-collator'
import { isDialogueSession, type RemoteSessionListItem, remoteSessionDisplayTitle } from '../tasks/session-list-item'
import { buildDeviceFilters, MOBILE_HOME_ALL_DEVICES, sessionDeviceKey } from './home-device-filters'
import { homeEmptyState } from './home-empty-state'
import type { MobileHomePresentation, MobileHomeProject } from './home-presentation-types'
import { buildHomeProject, type HomeProjectContext, projectGroupKey } from './home-projects'

export type HomeStatusFilter = 'active' | 'archived' | 'all'

export interface HomePresentationInput extends SessionIndexes, HomeProjectContext {
  sessions: readonly RemoteSession[]
  /** Null or "all" for all computers. */
  selectedDeviceId?: string | null
  statusFilter?: HomeStatusFilter
  searchQuery?: string
  now?: number
}

/**
 * What the last presentation was built from. A new one builds only the projects in which something changed, and shares
 * the others with it, so that their rows are not drawn again.
 */
export interface HomePresentationMemory {
  /** The group of each session, at its place in `sessions`. */
  groupKeys: readonly string[]
  /**
   * Already without the workers; otherwise the places would not match those in `groupKeys`.
   */
  sessions: readonly RemoteSession[]
  /**
   * Holds the lists of pinned tasks and chats under their own names, next to one for each project.
   */
  lists: Map<string, KnownList>
  projects: Map<string, KnownProject>
  last: MobileHomePresentation | null
}
interface HomeGroup {
  /**
   * All of the group that aren't deleted, including pinned ones and those that a filter hides.
   */
  members: RemoteSession[]
  /** Those that pass the filters and are not pinned. */
  shown: RemoteSession[]
}
interface KnownList {
  indexes: readonly unknown[]
  /** Until then the ages in it read the same. */
  validUntil: number
  /**
   * The shown sessions in the order of the input, kept to notice a change before anything is
   * sorted.
   */
  members: readonly RemoteSession[]
  sorted: readonly RemoteSession[]
  /**
   * One for each session, while `rows` has the runs of an automation joined.
   */
  items: readonly RemoteSessionListItem[]
  rows: readonly RemoteSessionListItem[]
}
interface KnownProject {
  inputs: readonly unknown[]
  members: readonly RemoteSession[]
  project: MobileHomeProject
}
export const createHomePresentationMemory = (): HomePresentationMemory => ({
  groupKeys: [],
  sessions: [],
  lists: new Map(),
  projects: new Map(),
  last: null,
})

/** Members of a team of agents work behind its lead and are no tasks of their own. */
export const excludeBrumeWorkerSessions = <Session extends RemoteSession>(sessions: readonly Session[]): Session[] =>
  sessions.filter(({ brumeRole }) => brumeRole !== 'worker')

/** One computer's tasks, also those that it listed before it was set up again. */
export const selectVisibleDeviceSessions = (sessions: readonly RemoteSession[], deviceId: string): RemoteSession[] =>
  excludeBrumeWorkerSessions(sessions).filter((session) => sessionDeviceKey(session) === deviceId)

/** The home's tasks: pinned ones, those without a project, and the projects, the most recent first. */
export function buildMobileHomePresentation(
  input: HomePresentationInput,
  memory: HomePresentationMemory = createHomePresentationMemory(),
): MobileHomePresentation {
  const { devices, statusFilter = 'all', now = Date.now(), localizer = appTexts } = input
  const scope = input.selectedDeviceId ?? null
  // The id for all computers and the peer of a shared task both mean no narrowing.
  const selectedDeviceId = scope === MOBILE_HOME_ALL_DEVICES || isSharedTaskPeer(scope) ? null : scope
  const query = input.searchQuery?.trim().toLowerCase() ?? ''
  const sessions = excludeBrumeWorkerSessions(input.sessions)
  const groups = new Map<string, HomeGroup>()
  const pinnedSessions: RemoteSession[] = []
  // Compares place by place. A session inserted at the front shifts the rest, and their keys are
  // worked out again; that costs time but gives the same result, as a key depends on the session
  // alone.
  const groupKeys = sessions.map((session, at) =>
    session === memory.sessions[at] ? (memory.groupKeys[at] as string) : homeGroupKey(session),
  )
  for (const [at, session] of sessions.entries()) {
    // Skipped here and not removed earlier, since the keys go by place and the device filters
    // still learn computers from deleted sessions.
    if (session.status === 'deleted') continue
    const key = groupKeys[at] as string
    let group = groups.get(key)
    if (!group) {
      group = { members: [], shown: [] }
      groups.set(key, group)
    }
    // Stands before the filters, so a project is built with knowledge of its hidden members, too.
    group.members.push(session)
    const isShown =
      (statusFilter === 'all' || session.status === statusFilter) &&
      (!selectedDeviceId || sessionDeviceKey(session) === selectedDeviceId) &&
      (!query || homeSearchText(session, input).includes(query))
    // A pinned task moves out of its project's rows but remains one of its members.
    if (isShown) (session.pinnedAt ? pinnedSessions : group.shown).push(session)
  }

  // Everything besides the sessions and the clock that can alter a row. The entries are compared
  // by identity, so an index that is rebuilt on each call defeats the reuse even if its content is
  // equal.
  const indexes = [
    ...[input.pendingInteractionIndex, input.liveActivityIndex, input.messagePreviewIndex, input.scheduleIndex],
    ...[input.unnamedLabel, input.localizer, i18n.language],
  ]
  const lists: typeof memory.lists = new Map()
  const rowsOf = (key: string, shown: readonly RemoteSession[]) => {
    const known = memory.lists.get(key)
    const isSame =
      known &&
      now < known.validUntil &&
      sameElementRefs(shown, known.members) &&
      sameElementRefs(indexes, known.indexes)
    // `indexes` is spread last because `buildList` may return the known list with its outdated
    // ones. In the pinned list, automations aren't grouped.
    const list = isSame ? known : { ...buildList(key !== PINNED, shown, known, input, now), indexes }
    lists.set(key, list)
    return list.rows
  }
  const pinned = rowsOf(PINNED, pinnedSessions)
  const chats = rowsOf(CHATS, groups.get(CHATS)?.shown ?? [])
  const projects: typeof memory.projects = new Map()
  for (const [key, { members, shown }] of groups) {
    // A project whose tasks are all pinned or filtered out isn't listed.
    if (key === CHATS || shown.length === 0) continue
    projects.set(key, keepProject(key, rowsOf(key, shown), members, memory.projects.get(key), input))
  }
  Object.assign(memory, { sessions, groupKeys })
  // The new maps replace the old ones, so groups that have vanished don't pile up in memory.
  memory.lists = lists
  memory.projects = projects

  const last = memory.last
  // Device filters are built anew each time, so they are compared by value, and the old object is
  // kept if nothing differs.
  const keep = <Value>(next: Value, known: Value | undefined): Value =>
    deepValueEqual(next, known) ? (known as Value) : next
  const deviceFilters = keep(
    buildDeviceFilters(devices, sessions, input.pendingInteractionIndex, selectedDeviceId, localizer),
    last?.deviceFilters as ReturnType<typeof buildDeviceFilters> | undefined,
  )
  // With a selection this is the selected computer, even one that isn't available; without, the
  // first available one. The entry for all computers has no `deviceId` and is passed over.
  const primaryDevice =
    deviceFilters.find(({ deviceId, selected, available }) => deviceId && (selectedDeviceId ? selected : available)) ??
    null
  const ordered = [...projects.values()]
    .map(({ project }) => project)
    .sort((a, b) => compareSessionListStrings(b.latestActivityAt, a.latestActivityAt))
  const presentation: MobileHomePresentation = {
    selectedDeviceId,
    deviceFilters,
    primaryDevice,
    pinned,
    chats,
    projects: last && sameElementRefs(ordered, last.projects) ? last.projects : ordered,
    ...homeEmptyState(devices, { isSearch: query !== '', isArchive: statusFilter === 'archived' }, localizer),
  }
  memory.last = presentation
  return presentation
}

const PINNED = 'pinned'
const CHATS = 'chats'
const homeGroupKey = (session: RemoteSession): string =>
  isDialogueSession(session) && !isZephynMakeSource(session.source) ? CHATS : projectGroupKey(session)

function buildList(
  groupsAutomations: boolean,
  members: readonly RemoteSession[],
  known: KnownList | undefined,
  input: HomePresentationInput,
  now: number,
): Omit<KnownList, 'indexes'> {
  // The order depends only on the sessions, so a mere change of an index or of the time needs no
  // new sorting.
  const sorted =
    known && sameElementRefs(members, known.members)
      ? known.sorted
      : [...members].sort(compareSessionsByStatusThenActivityDesc)
  const items = sorted.map((session) => indexedSessionListItem(session, now, input))
  // The item whose age changes first decides: with changes due in 25 and 30 minutes, the list
  // holds for 25. For an empty list `Math.min` gives Infinity, so it never expires.
  const validUntil = Math.min(...items.map(({ lastActivityAt }) => relativeTimeChangesAt(lastActivityAt, now)))
  // No item became a new object, so the grouped rows are still right and only the time limit is
  // renewed.
  if (known && sameElementRefs(items, known.items)) return { ...known, members, sorted, validUntil }
  const rows = groupAutomationListItems(items, now, groupsAutomations, computerOf, input.localizer)
  return { members, sorted, items, rows, validUntil }
}

/** Two computers may have the same automation; each has its own runs. */
const computerOf = ({ session }: RemoteSessionListItem) => sessionDeviceKey(session)

function keepProject(
  key: string,
  rows: readonly RemoteSessionListItem[],
  members: readonly RemoteSession[],
  known: KnownProject | undefined,
  context: HomePresentationInput,
): KnownProject {
  // `rows` works as one entry, because an unchanged list returns the same array. The language is
  // included since texts can change while the localizer stays the same object.
  const inputs = [rows, context.devices, context.projectAliases, context.localizer, i18n.language]
  // The members are checked as well, since one that a filter hides can change without touching the
  // rows.
  if (known && sameElementRefs(inputs, known.inputs) && sameElementRefs(members, known.members)) return known
  return { inputs, members, project: buildHomeProject(key, rows, members, context) }
}

/**
 * Any other status ranks last, as 2.
 */
const STATUS_ORDER: Record<string, number> = { active: 0, archived: 1 }

/**
 * An active task always precedes an archived one, however old it is: 0 - 1 is negative. Only for
 * equal ranks does `||` go on to the activity, where `b` comes first to put the latest on top.
 */
export const compareSessionsByStatusThenActivityDesc = (a: RemoteSession, b: RemoteSession): number =>
  (STATUS_ORDER[a.status] ?? 2) - (STATUS_ORDER[b.status] ?? 2) ||
  compareSessionListStrings(sessionActivityAt(b), sessionActivityAt(a))

function homeSearchText(session: RemoteSession, input: HomePresentationInput): string {
  // Lets a search for a project's alias find its tasks, even if none of them contains that name.
  const alias = resolveProjectAliasForSessions([session], input.projectAliases)
  const more = [alias, session.workspaceKind, session.deviceLinkDeviceName]
  return sessionSearchText(session, remoteSessionDisplayTitle(session, input.unnamedLabel), more, input)
}
