/*
 * Turns one computer's sessions into the headed sections of its task list. Sessions are filtered
 * by status and by query, sorted, made into list items and only then split, so the split starts
 * from sorted rows. Pinned is tested before dialogue and dialogue before project, which puts each
 * item under one heading. The status test and the project directory also matter to the overview
 * counts, which have to agree with what the list shows.
 */
import { collapseWorktreeDirForGrouping, sessionProjectDirectory } from 'tamber-shared/project-dirs'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { appTexts, presentationText } from '@/labels/presentation-text'
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { normalizeProjectOrderPath } from '@/labels/projects/project-order-keys'
import { sessionCollaborationLabel, sessionWorktreeLabel } from '@/labels/tasks/session-labels'
import { groupBy } from '@/lib/group-by'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { groupAutomationListItems } from './automation-groups'
import { sessionActivityAt } from './session-activity'
import { indexedSessionListItem, type SessionIndexes, sessionSearchText } from './session-indexes'
import { compareSessionListStrings } from './session-list-collator'
import {
  isAutomationTitled,
  isDialogueSession,
  type RemoteSessionListItem,
  remoteSessionDisplayTitle,
} from './session-list-item'

export type RemoteSessionStatusFilter = 'all' | 'active' | 'waiting' | 'automation' | 'archived'

/** A computer's tasks under one heading. */
export interface RemoteSessionSection {
  /** "pinned", "dialogue", or "project:" and the project. */
  readonly key: string
  readonly title: string
  readonly data: readonly RemoteSessionListItem[]
}
export interface RemoteSessionSectionOptions extends SessionIndexes {
  statusFilter?: RemoteSessionStatusFilter
  /**
   * On unless set to false. It governs the dialogue and project sections; pinned rows are not
   * passed through the grouping.
   */
  groupAutomations?: boolean
  /**
   * May come as typed: buildRemoteSessionSections trims it and puts it in lower case before
   * matching.
   */
  searchQuery?: string
  projectAliases?: ProjectAliasMap
  projectAliasDeviceId?: string
}

export const projectDirectoryOf = (session: RemoteSession): string | null =>
  sessionProjectDirectory(session as Parameters<typeof sessionProjectDirectory>[0])
/**
 * Sessions without a directory share the key made from "unknown", so they land in one common
 * section instead of dropping out of the list.
 */
const projectKeyOf = (session: RemoteSession) => normalizeProjectOrderPath(projectDirectoryOf(session) ?? 'unknown')

/** The query comes trimmed and in lower case. */
export function matchesSearchQuery(session: RemoteSession, query: string, indexes: SessionIndexes = {}): boolean {
  if (!query) return true
  const { brumeRole } = session
  // Details beyond the title by which a task can also be found. The collaboration label depends on
  // the localizer, so the same query may match differently in another language.
  const more = [brumeRole, sessionWorktreeLabel(session), sessionCollaborationLabel(session, indexes.localizer)]
  const title = remoteSessionDisplayTitle(session, indexes.unnamedLabel)
  // The query is looked for as a whole, not word by word.
  return sessionSearchText(session, title, more, indexes).includes(query)
}

/**
 * Decides whether a session belongs under a filter. "active" and "archived" compare the status
 * itself, which already shuts out deleted sessions; the other three filters need the check that
 * follows. summarizeRemoteSessionOverview applies the same conditions for its counts, so change
 * both together or a label's number will differ from its list.
 */
function passesStatusFilter(session: RemoteSession, filter: RemoteSessionStatusFilter, indexes: SessionIndexes) {
  if (filter === 'active' || filter === 'archived') return session.status === filter
  if (session.status === 'deleted') return false
  // Without an index, or without an entry for the session, nothing counts as pending.
  if (filter === 'waiting') return (indexes.pendingInteractionIndex?.get(session.id) ?? 0) > 0
  // "all" passes at the first condition. For "automation" either an automation title or a schedule
  // entry is enough.
  return filter !== 'automation' || isAutomationTitled(session) || indexes.scheduleIndex?.has(session.id) === true
}

/**
 * Pinned sessions come first: with a pinned and b not, 0 - 1 gives -1 and a leads. On a tie the
 * activity strings are compared with b before a, so the one that sorts later stands higher.
 */
const comparePinnedThenActivity = (a: RemoteSession, b: RemoteSession): number =>
  Number(Boolean(b.pinnedAt)) - Number(Boolean(a.pinnedAt)) ||
  compareSessionListStrings(sessionActivityAt(b), sessionActivityAt(a))

/** The task list of one computer: pinned tasks, those without a project, then one section for each project. */
export function buildRemoteSessionSections(
  sessions: readonly RemoteSession[],
  now: number = Date.now(),
  options: RemoteSessionSectionOptions = {},
): RemoteSessionSection[] {
  const { statusFilter = 'all', groupAutomations = true, localizer = appTexts } = options
  const query = options.searchQuery?.trim().toLowerCase() ?? ''
  // The filters return new arrays, so sort, which works in place, leaves the caller's list as it
  // was. Sorting comes before the mapping because the comparison reads sessions, not items.
  const items = sessions
    .filter((session) => passesStatusFilter(session, statusFilter, options))
    .filter((session) => matchesSearchQuery(session, query, options))
    .sort(comparePinnedThenActivity)
    .map((session) => indexedSessionListItem(session, now, options))
  const group = (rows: readonly RemoteSessionListItem[]) =>
    groupAutomationListItems(rows, now, groupAutomations, undefined, localizer)
  const heading = (key: string, fallback: string) =>
    presentationText(localizer, `devices.presentation.sessionList.section.${key}`, fallback)

  // Uses the same truthiness of pinnedAt as the sort. Whatever is pinned is left out of the
  // sections below, even if it belongs to a project.
  const pinned = items.filter(({ session }) => session.pinnedAt)
  const others = items.filter(({ session }) => !session.pinnedAt)
  const dialogues = others.filter(({ session }) => isDialogueSession(session))
  const projects = groupBy(
    others.filter(({ session }) => !isDialogueSession(session)),
    ({ session }) => projectKeyOf(session),
  )
  // Takes the unfiltered sessions, so a project's alias is looked up from all its tasks and its
  // heading doesn't change with the filter or the search.
  const titleOf = projectTitles(sessions, options)
  const sections = [
    { key: 'pinned', title: heading('pinned', '置顶'), data: pinned },
    { key: 'dialogue', title: heading('dialogue', '对话'), data: group(dialogues) },
    ...[...projects.keys()].sort(compareSessionListStrings).map((key) => {
      // Projects are ordered by key rather than by activity, so new activity in a task doesn't
      // move its project's section.
      const rows = projects.get(key) ?? []
      return { key: `project:${key}`, title: titleOf(key, rows), data: group(rows) }
    }),
  ]
  // The pinned and dialogue sections are built even when they have no rows, so empty ones are
  // taken out here and show no heading.
  return sections.filter(({ data }) => data.length > 0)
}

/** The user's name for a project, else its folder's. */
function projectTitles(sessions: readonly RemoteSession[], options: RemoteSessionSectionOptions) {
  const { projectAliases, projectAliasDeviceId } = options
  const inProjects = sessions.filter((session) => session.status !== 'deleted' && !isDialogueSession(session))
  // Grouped once, outside the returned function, so that naming many projects doesn't scan the
  // sessions again for each. It must use projectKeyOf, as the sections do, or the lookup by key
  // finds nothing.
  const members = projectAliases ? groupBy(inProjects, projectKeyOf) : null
  return (key: string, rows: readonly RemoteSessionListItem[]): string => {
    const alias = resolveProjectAliasForSessions(members?.get(key) ?? [], projectAliases, projectAliasDeviceId)
    // Without an alias the first row's directory gives the name. If that row has no directory, the
    // key takes its place.
    return alias ?? folderTitle((rows[0] && projectDirectoryOf(rows[0].session)) ?? key)
  }
}

/**
 * Names a directory by its last part, after a worktree's path has been collapsed for grouping. If
 * no last part results, the whole collapsed path is returned.
 */
export function folderTitle(directory: string): string {
  const folder = collapseWorktreeDirForGrouping(directory.trim())
  return basenameRemotePath(folder) || folder
}
