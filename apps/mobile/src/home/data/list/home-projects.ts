import { collapseWorktreeDirForGrouping } from 'tamber-shared/project-dirs'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { appTexts, joinParts, presentationText, type TextSource } from '@/labels/presentation-text'
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { deviceProjectKeyPrefix, normalizeProjectOrderPath } from '@/labels/projects/project-order-keys'
import { isZephynMakeSource } from '@/labels/tasks/make-feature'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { compareSessionListStrings } from '../tasks/session-list-collator'
import { listItemSessionCount, type RemoteSessionListItem } from '../tasks/session-list-item'
import { projectDirectoryOf } from '../tasks/session-sections'
import { type HomeDeviceInput, sessionDeviceKey } from './home-device-filters'
import type { MobileHomeProject } from './home-presentation-types'

const UNKNOWN_PROJECT = '__unknown_project__'

/** One project of one computer; the key under which its order and its name are kept too. */
export function projectGroupKey(session: RemoteSession): string {
  // An id of nothing but spaces counts as missing too, so such sessions share one group instead of
  // getting a key with a blank device part.
  const deviceId = sessionDeviceKey(session)?.trim() || '__unknown_device__'
  // The folder is left out here, so these sessions form one project per computer wherever they
  // ran. Encoding the id keeps a colon inside it from looking like the separator.
  if (isZephynMakeSource(session.source)) return `zephyn-make:${encodeURIComponent(deviceId)}`
  return deviceProjectKeyPrefix(deviceId) + normalizeProjectOrderPath(projectDirectoryOf(session) ?? UNKNOWN_PROJECT)
}

/** A session, or a path, against the folder of a project. */
export function sessionMatchesProjectDir(
  sessionOrPath: RemoteSession | string | null,
  projectDir: string | null | undefined,
): boolean {
  const path = typeof sessionOrPath === 'object' && sessionOrPath ? projectDirectoryOf(sessionOrPath) : sessionOrPath
  const fold = (directory: string | null | undefined) => normalizeProjectOrderPath(directory || UNKNOWN_PROJECT)
  return fold(path) === fold(projectDir)
}

export interface HomeProjectContext {
  devices: readonly HomeDeviceInput[]
  projectAliases?: ProjectAliasMap
  localizer?: TextSource
}

/** The record of one project from its rows. `members` are all its sessions, shown or not. */
export function buildHomeProject(
  key: string,
  sessions: readonly RemoteSessionListItem[],
  members: readonly RemoteSession[],
  { devices, projectAliases, localizer = appTexts }: HomeProjectContext,
): MobileHomeProject {
  // Needs at least one row: with an empty list this destructuring throws. The first row speaks for
  // the whole project in computer, kind and folder.
  const { session: first, lastActivityAt } = sessions[0] as RemoteSessionListItem
  const text = (name: string, fallback: string) =>
    presentationText(localizer, `devices.presentation.home.${name}`, fallback)
  const isMake = isZephynMakeSource(first.source)
  const deviceId = sessionDeviceKey(first) ?? null
  const workingDir = isMake ? '' : shownDirectory(projectDirectoryOf(first) ?? '')
  const name = first.deviceLinkDeviceName ?? devices.find((device) => device.deviceId === deviceId)?.name
  const deviceName = name === undefined ? text('unknownComputer', '未知电脑') : deviceDisplayName(deviceId ?? '', name)
  // A function, so that the alias lookup is skipped for make projects. The alias wins, then the
  // last part of the path, then the whole path where it has no last part.
  const ownTitle = () =>
    resolveProjectAliasForSessions(members, projectAliases) ??
    (basenameRemotePath(workingDir) || workingDir || text('uncategorizedProject', '未分类项目'))
  return {
    key,
    ...(isMake && { kind: 'zephyn-make' as const }),
    deviceId,
    deviceName,
    title: isMake ? text('zephynMake', 'Zephyn Make') : ownTitle(),
    subtitle: joinParts([deviceName, workingDir]),
    workingDir,
    latestActivityAt: sessions.reduce(
      (latest, item) => (compareSessionListStrings(item.lastActivityAt, latest) > 0 ? item.lastActivityAt : latest),
      lastActivityAt,
    ),
    pendingInteractionCount: sessions.reduce((sum, item) => sum + item.pendingInteractionCount, 0),
    sessionCount: sessions.reduce((sum, item) => sum + listItemSessionCount(item), 0),
    sessions,
  }
}

/** Without separators at its end, unless it is a root. */
function shownDirectory(directory: string): string {
  const path = directory.trim()
  // For "/" the strip leaves nothing, so the path itself is kept; "/home/a/" becomes "/home/a".
  const short = path.replace(/[/\\]+$/, '') || path
  // "C:\" is stripped to "C:", which would no longer name the root, so the first three characters
  // of the unstripped path are taken again.
  return collapseWorktreeDirForGrouping(/^[a-z]:$/i.test(short) ? path.slice(0, 3) : short)
}
