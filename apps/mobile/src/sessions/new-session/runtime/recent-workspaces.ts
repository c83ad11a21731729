/*
 * Turns a computer's sessions into a short list of project folders, the latest activity first.
 * Sessions are filtered, grouped by a normalized form of their folder, and each group becomes one
 * option. Sorting and cutting come last, so the limit counts folders and not sessions.
 */
import { collapseWorktreeDirForGrouping, sessionProjectDirectory } from 'tamber-shared/project-dirs'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { normalizeProjectOrderPath } from '@/labels/projects/project-order-keys'
import { groupBy } from '@/lib/group-by'
import type { RemoteSession } from '../../store/remote-session'

export interface RecentWorkspaceOption {
  workingDir: string
  title: string
  sessionCount: number
  lastActivityAt: string
}

/**
 * Matches a path that ends like `/owners/a/bots/b/workspace`, with either kind of slash; a folder
 * further inside does not match.
 */
const TEAMMATE_WORKSPACE = /[\\/]owners[\\/][^\\/]+[\\/]bots[\\/][^\\/]+[\\/]workspace[\\/]*$/

/**
 * The first stamp that is neither null nor undefined wins; a session with none gives '' and sorts
 * as the oldest.
 */
const activityOf = ({ lastActivityAt, userSendAt, updatedAt, createdAt }: RemoteSession): string =>
  String(lastActivityAt ?? userSendAt ?? updatedAt ?? createdAt ?? '')

/** The folders in which a computer's tasks worked last. */
export function buildRecentWorkspaceOptions(
  sessions: readonly RemoteSession[],
  deviceId: string,
  { limit = 6, aliases }: { limit?: number; aliases?: ProjectAliasMap } = {},
): RecentWorkspaceOption[] {
  const folderOf = (session: RemoteSession) =>
    collapseWorktreeDirForGrouping(sessionProjectDirectory(session as never)?.trim() ?? '')
  // A session without a device id counts for whichever computer is asked about.
  const counted = sessions.filter(
    (session) =>
      (!session.deviceLinkDeviceId || session.deviceLinkDeviceId === deviceId) &&
      session.status !== 'deleted' &&
      session.workspaceKind === 'project' &&
      session.brumeRole !== 'worker' &&
      folderOf(session) !== '' &&
      !TEAMMATE_WORKSPACE.test(folderOf(session)),
  )
  const projects = groupBy(counted, (session) => normalizeProjectOrderPath(folderOf(session)))
  return [...projects.values()]
    .map((members) => {
      const workingDir = folderOf(members[0] as RemoteSession)
      const alias = resolveProjectAliasForSessions(members, aliases, deviceId)
      // Stamps are compared as text, which gives the latest only while they share one sortable
      // format.
      const lastActivityAt = members.map(activityOf).sort().at(-1) ?? ''
      const title = alias ?? (basenameRemotePath(workingDir) || workingDir)
      return { workingDir, title, sessionCount: members.length, lastActivityAt }
    })
    .sort((a, b) => b.lastActivityAt.localeCompare(a.lastActivityAt) || a.workingDir.localeCompare(b.workingDir))
    .slice(0, Math.max(0, limit))
}
