import { buildDraftWorkerInitialTask } from 'tamber-shared/team/worker-names'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { i18n } from '@/i18n/i18n'
import { enableBrumeTeam } from '../actions/team-actions'
import { describeBrumeError } from '../actions/team-errors'
import type { TeamHost } from '../actions/team-host'
import { type BrumeWorkerForm, buildBrumeEnableOptions } from '../actions/worker-fields'
import { brumeCollabDraftTargetKey, rememberBrumeStartFailure } from './start-failures'

interface Place {
  deviceId: string
  sessionId: string
}
export const teamStartKey = ({ deviceId, sessionId }: Place): string =>
  brumeCollabDraftTargetKey(getMobileAuthOwner().accountKey, deviceId, sessionId)

/** Gives a task the team that was wished for with it. The task runs in any case, and tells what went wrong. */
export async function startTeamOfTask(
  host: TeamHost,
  place: Place,
  form: BrumeWorkerForm,
  /** What the task is about, while that is still on its way. */
  pendingLeadInput?: string,
): Promise<void> {
  const key = teamStartKey(place)
  const task = buildDraftWorkerInitialTask(form.initialTask, pendingLeadInput)
  try {
    await enableBrumeTeam(host, place.sessionId, buildBrumeEnableOptions(form, task))
  } catch (error) {
    rememberBrumeStartFailure(key, { form, text: describeBrumeError(error, 'session.collab.errors.startFailed') })
  }
}

/** The app ended between the task and its team. */
export const noteTeamNotStarted = (place: Place, form: BrumeWorkerForm): void =>
  rememberBrumeStartFailure(teamStartKey(place), { form, text: i18n.t('session.collab.errors.startFailed') })
