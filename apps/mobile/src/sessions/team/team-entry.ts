import type { AgentKind } from 'tamber-shared/agent-kind'
import { readBrumeCollabPolicy } from 'tamber-shared/team/team'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { asRecord, readTrimmed, type UnknownRecord } from '@/lib/read-record'
import { isBrumeUnsupportedError } from './actions/team-errors'

export type TeamEntryStatus = 'ineligible' | 'unsupported' | 'unavailable' | 'ready' | 'disabled'

/** What decides whether a task can lead a team, also of one that has not begun. */
export type TeamWorkplace = UnknownRecord

/** A worker leads nobody; and whoever works needs a place to do it. */
export function isBrumeCollabEligible(session: TeamWorkplace | null | undefined): session is TeamWorkplace {
  if (!session || session.brumeRole === 'worker' || session.brumeRemoteLead) return false
  return (
    session.workspaceKind === 'dialogue' ||
    (session.workspaceKind === 'project' && readTrimmed(session.workingDir) !== null)
  )
}

type Transport = Pick<MobileTamberTransport, 'getCapabilities' | 'brume'>

/** Whether the task may lead a team, as its computer says. Never fails. */
export async function readBrumeCollabEntryStatus(
  { getCapabilities, brume }: Transport,
  session: TeamWorkplace | null,
  agent: AgentKind,
): Promise<TeamEntryStatus> {
  if (!isBrumeCollabEligible(session)) return 'ineligible'
  try {
    const capabilities = asRecord(await getCapabilities(agent))
    if (capabilities?.supportsBrumeWorkerPermissionMode !== true) return 'unsupported'
    if (session.brumeRole === 'lead') return 'ready'
    const kind = session.workspaceKind === 'dialogue' ? 'dialogue' : 'project'
    const folder = session.remoteHostId ? null : readTrimmed(session.workingDir)
    const { enabled, unsupported } = readBrumeCollabPolicy(await brume.getCollabPolicy(folder, kind), kind)
    if (unsupported) return 'unsupported'
    return enabled ? 'ready' : 'disabled'
  } catch (error) {
    return isBrumeUnsupportedError(error) ? 'unsupported' : 'unavailable'
  }
}

const HINTS: Partial<Record<TeamEntryStatus | 'loading', string>> = {
  loading: 'session.collab.loadingHint',
  disabled: 'session.collab.disabledHint',
  unsupported: 'session.collab.errors.unsupported',
  unavailable: 'session.collab.unavailableHint',
}
/** The text that says why there is no team yet. */
export const brumeCollabEntryHint = (status: TeamEntryStatus | 'loading'): string | null => HINTS[status] ?? null
