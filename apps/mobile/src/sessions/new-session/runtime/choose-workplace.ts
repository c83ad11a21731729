import type { NewSessionDraft } from '../draft/new-session-draft'
import type { NewSessionPreferences } from '../draft/new-session-preferences'
import type { RecentWorkspaceOption } from './recent-workspaces'
import type { Computer } from './use-computers'

export type Workspace = Pick<NewSessionDraft, 'workspaceKind' | 'workingDir'>
type Named = Pick<Computer, 'deviceId' | 'name'>

/** The user's own choice, else the last one as long as it can be reached, else one that can. */
export function chooseComputer(
  chosen: Named | null,
  preferred: Named | null,
  computers: readonly Computer[] | null,
): Named | null {
  if (chosen) return computers?.find(({ deviceId }) => deviceId === chosen.deviceId) ?? chosen
  if (!computers) return preferred
  const known = computers.find(({ deviceId }) => deviceId === preferred?.deviceId)
  if (known && known.isAvailable !== false) return known
  return computers.find(({ isAvailable }) => isAvailable !== false) ?? known ?? computers[0] ?? null
}

/** A folder belongs to its computer: what was chosen by itself for one never goes along to another. */
export function chooseWorkspace(
  chosen: Workspace | null,
  preferences: NewSessionPreferences | null,
  deviceId: string,
  recent: readonly RecentWorkspaceOption[],
): Workspace {
  if (chosen) return chosen
  const remembered = preferences?.workingDirByDevice[deviceId] ?? recent[0]?.workingDir
  const isProject = preferences?.workspaceKind === 'project' && remembered !== undefined
  return isProject
    ? { workspaceKind: 'project', workingDir: remembered }
    : { workspaceKind: 'dialogue', workingDir: '' }
}
