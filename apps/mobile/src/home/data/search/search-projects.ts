/*
 * Derives the projects that a search can be narrowed to from the known sessions, and applies a
 * choice of them to the computers to search. Sessions are grouped by computer and folder, and the
 * resulting key is what a selection stores. Scoping turns chosen keys back into folders for each
 * computer, and reconciling drops keys that are no longer offered. The remaining functions handle
 * a search locked to one project and count the active filters.
 */
import { collapseWorktreeDirForGrouping } from 'tamber-shared/project-dirs'
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { withPlainSlashes } from '@/labels/projects/project-order-keys'
import { groupBy } from '@/lib/group-by'
import { readName } from '@/lib/read-record'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { toggleProjectFilter } from '../preferences/home-filters'
import { folderTitle } from '../tasks/session-sections'
import type { ConversationSearchOrigin } from './search-types'

/** A project by which a search can be narrowed. */
export interface ConversationSearchProject {
  /**
   * The device id, a colon and workingDir. The same folder on two computers therefore makes two
   * projects that can be chosen apart.
   */
  readonly key: string
  readonly deviceId: string
  readonly deviceName: string | null
  readonly workingDir: string
  readonly title: string
  /** How many tasks it has. */
  readonly count: number
}
/**
 * Either the word 'all' or a list of project keys. Code must test for 'all' before it treats the
 * value as a list, since a string has length and includes too.
 */
export type ConversationSearchProjectSelection = 'all' | readonly string[]

/** The folder in which a companion works is no project of the user's. */
const TEAMMATE_WORKSPACE = /(^|[/\\])owners[/\\][^/\\]+[/\\]bots[/\\][^/\\]+[/\\]workspace[/\\]*$/
export const isTeammateProjectPath = (path: string): boolean => TEAMMATE_WORKSPACE.test(path)

export function listConversationSearchProjects(
  sessions: readonly RemoteSession[],
  selectedDeviceIds?: ReadonlySet<string>,
  projectAliases?: ProjectAliasMap | null,
): ConversationSearchProject[] {
  // Keeps the sessions that can stand for a project and notes where each belongs. Sessions without
  // a device or folder, workers, dialogues and companion workspaces fall out here, so they are not
  // counted either.
  const placed = sessions.flatMap((session) => {
    const deviceId = session.canonicalDeviceId || session.deviceLinkDeviceId
    const folder = withPlainSlashes((readName(session.projectDir) ?? readName(session.workingDir) ?? '').trim())
    const isProject = session.brumeRole !== 'worker' && session.workspaceKind !== 'dialogue'
    if (!deviceId || !folder || !isProject || isTeammateProjectPath(folder)) return []
    if (selectedDeviceIds && !selectedDeviceIds.has(deviceId)) return []
    // Worktree folders are collapsed before grouping, so tasks in worktrees of a project are
    // counted with it and do not appear as projects of their own.
    return [{ deviceId, workingDir: collapseWorktreeDirForGrouping(folder), session }]
  })
  const projects = [...groupBy(placed, ({ deviceId, workingDir }) => `${deviceId}:${workingDir}`)].flatMap(
    ([key, [first, ...others]]) => {
      // Groups are not expected to be empty, but the type allows it; this check lets first be used
      // below.
      if (!first) return []
      const members = [first, ...others].map(({ session }) => session)
      const { deviceId, workingDir, session } = first
      // An alias is looked up with all sessions of the group and wins over the title made from the
      // folder. The device name, in contrast, comes from the first session alone.
      const title = resolveProjectAliasForSessions(members, projectAliases) ?? folderTitle(workingDir)
      const deviceName = session.deviceLinkDeviceName ?? null
      return [{ key, deviceId, deviceName, workingDir, title, count: members.length }]
    },
  )
  // Titles may repeat, so the device id and then the key settle the order. It does not depend on
  // the order in which sessions arrive.
  return projects.sort(
    (a, b) => a.title.localeCompare(b.title) || a.deviceId.localeCompare(b.deviceId) || a.key.localeCompare(b.key),
  )
}

/** Only the computers that hold a chosen project, each with its folders. */
export function scopedConversationSearchOrigins(
  origins: readonly ConversationSearchOrigin[],
  selection: ConversationSearchProjectSelection,
  projects: readonly ConversationSearchProject[],
): ConversationSearchOrigin[] {
  if (selection === 'all') return [...origins]
  const chosen = projects.filter(({ key }) => selection.includes(key))
  // A computer without a chosen project is dropped, not searched in full. With "d1:/a" and "d1:/b"
  // chosen, d1 is searched in /a and /b and d2 is left out. If no chosen key is among the
  // projects, no computer remains.
  return origins.flatMap((origin) => {
    const own = chosen.filter(({ deviceId }) => deviceId === origin.deviceId).map(({ workingDir }) => workingDir)
    return own.length > 0 ? [{ ...origin, workingDirs: [...new Set(own)] }] : []
  })
}

export const nextConversationSearchProjectSelection = toggleProjectFilter

/** The same selection while every project in it is still offered. */
export function reconcileConversationSearchProjectSelection(
  selection: ConversationSearchProjectSelection,
  offered: readonly string[],
): ConversationSearchProjectSelection {
  if (selection === 'all') return selection
  const left = selection.filter((key) => offered.includes(key))
  // The same object is returned when nothing was dropped, so setting it as state causes no further
  // change. If nothing is left of a choice, it becomes 'all', since an empty list would search no
  // computer.
  if (left.length === selection.length) return selection
  return left.length > 0 ? left : 'all'
}

/** The folders of the one project that is searched, or null. */
export const conversationSearchWorkingDirs = (place: { lockedWorkingDirs?: readonly string[] | null }) =>
  place.lockedWorkingDirs?.length ? [...place.lockedWorkingDirs] : null

export function conversationSearchActiveFilterCount(filters: {
  status?: string
  agentKind?: string
  lastActivity?: string
  lockedWorkingDirs?: readonly string[] | null
  projectSelection: ConversationSearchProjectSelection
}): number {
  const { status, agentKind, lastActivity, lockedWorkingDirs, projectSelection } = filters
  // Missing values and 'all' do not count. The status 'archived' with two projects chosen gives 1
  // + 1 = 2, as projects count once however many there are; with locked folders the same choice
  // gives 1.
  const chosen = [status, agentKind, lastActivity].filter((value) => value && value !== 'all').length
  return chosen + (projectSelection !== 'all' && !lockedWorkingDirs?.length ? 1 : 0)
}
