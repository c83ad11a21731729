/*
 * Moves shared tasks out of the home's pinned, chat and project lists into rows of their own. Rows
 * with a list item come first, newest activity on top; after them come the user's shared tasks for
 * which no session is known, filtered here because the home's lists never held them. Lists,
 * projects and the home itself keep their identity where nothing was taken out, so comparisons by
 * reference still hold.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { compareSessionListStrings } from '../tasks/session-list-collator'
import { listItemSessionCount, type RemoteSessionListItem } from '../tasks/session-list-item'
import type { HomeStatusFilter } from './home-presentation'
import type { MobileHomePresentation } from './home-presentation-types'

/** A task that the user shares with others. */
export interface OwnedSharedTask {
  readonly sharedTaskId: string
  readonly sessionId: string
  readonly hostDeviceId: string
  readonly title: string
  readonly source?: string | null
}

/** A row of the home's shared group; one without an item is known only as a shared task. */
export type HomeSharedRow =
  | {
      readonly key: string
      readonly item: RemoteSessionListItem
      readonly role: 'owned' | 'joined'
      readonly task?: undefined
    }
  | { readonly key: string; readonly task: OwnedSharedTask; readonly role: 'owned'; readonly item?: undefined }

interface SharedGroupOptions {
  sessions: readonly RemoteSession[]
  statusFilter: HomeStatusFilter
  searchQuery: string
}

/** Takes what is shared out of the home's lists and into a group of its own. */
export function splitSharedHomeGroup(
  home: MobileHomePresentation,
  tasks: readonly OwnedSharedTask[],
  options: SharedGroupOptions,
): { rows: HomeSharedRow[]; home: MobileHomePresentation } {
  // A session is matched by id and computer together. One without a computer becomes ["a",null],
  // which matches no owned task, since hostDeviceId is a string.
  const placeOf = (sessionId: string, deviceId: string | undefined) => JSON.stringify([sessionId, deviceId])
  const owned = new Set(tasks.map(({ sessionId, hostDeviceId }) => placeOf(sessionId, hostDeviceId)))
  const isOwned = ({ session }: RemoteSessionListItem) =>
    owned.size > 0 && owned.has(placeOf(session.id, session.deviceLinkDeviceId))
  const isShared = (item: RemoteSessionListItem) => isSharedTaskPeer(item.session.deviceLinkDeviceId) || isOwned(item)
  const shared: RemoteSessionListItem[] = []
  /** The same list where nothing in it is shared. */
  const unshared = (items: readonly RemoteSessionListItem[]) => {
    const others = items.filter((item) => !isShared(item))
    if (others.length === items.length) return items
    // Filling shared is a side effect of each call, so all three kinds of list must be walked
    // before the rows are built.
    shared.push(...items.filter(isShared))
    return others
  }
  const pinned = unshared(home.pinned)
  const chats = unshared(home.chats)
  const projects = home.projects.flatMap((project) => {
    const sessions = unshared(project.sessions)
    // The same array back means that nothing was shared, so a project that was empty before stays;
    // only one emptied here is dropped.
    if (sessions === project.sessions) return [project]
    // Counted again through listItemSessionCount, since one item can stand for several sessions.
    const sessionCount = sessions.reduce((sum, item) => sum + listItemSessionCount(item), 0)
    return sessions.length > 0 ? [{ ...project, sessions, sessionCount }] : []
  })
  // Ownership is asked first for the role: an item that is both owned and on a shared peer is
  // 'owned'.
  const sessionRows = shared
    .sort((a, b) => compareSessionListStrings(b.lastActivityAt, a.lastActivityAt))
    .map((item) => ({
      key: `shared:${item.session.deviceLinkDeviceId}:${item.session.id}`,
      item,
      role: isOwned(item) ? ('owned' as const) : ('joined' as const),
    }))
  const taskRows = tasks
    .filter((task) => isListedAlone(task, home, options))
    .map((task) => ({ key: `shared:${task.sharedTaskId}`, role: 'owned' as const, task }))
  return { rows: [...sessionRows, ...taskRows], home: shared.length > 0 ? { ...home, pinned, chats, projects } : home }
}

function isListedAlone(
  { sessionId, hostDeviceId, title, source }: OwnedSharedTask,
  { selectedDeviceId }: MobileHomePresentation,
  { sessions, statusFilter, searchQuery }: SharedGroupOptions,
): boolean {
  // With the feature off, a task whose source is undefined is held back, while null is put to the
  // check like a known source.
  const isOffered = ZEPHYN_MAKE_ENABLED || (source !== undefined && !isZephynMakeSource(source))
  // A session found in sessions rules the bare row out even if the home's lists do not show it, so
  // a task hidden there does not return under another form. A blank search matches every title.
  return (
    isOffered &&
    !sessions.some(({ id, deviceLinkDeviceId }) => id === sessionId && deviceLinkDeviceId === hostDeviceId) &&
    (!selectedDeviceId || selectedDeviceId === hostDeviceId) &&
    statusFilter !== 'archived' &&
    title.toLocaleLowerCase().includes(searchQuery.trim().toLocaleLowerCase())
  )
}
