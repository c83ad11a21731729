/*
 * Enables a team, adds a worker or archives one on another computer, and finds out what happened
 * when the answer gets lost. Enabling and adding first check that the computer supports the wanted
 * options, then send the change. A clear refusal is thrown as it came, while an open outcome is
 * settled by reading the list of workers. What the list can't confirm ends in an error instead of
 * a second request.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import { type BrumeTeamWorker, parseBrumeTeamWorkers } from 'tamber-shared/team/team'
import { createWorkerLabel } from 'tamber-shared/team/worker-names'
import { isInFlightDeviceLinkError } from '@/device-link/client/device-link-error'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readName } from '@/lib/read-record'
import { isTransientRemoteError } from '@/lib/remote-error'
import { isBrumeAmbiguousTimeout, isBrumeDuplicateLabelError, isTeamThereAlready } from './team-errors'
import { type Attempt, TEAM, type TeamHost } from './team-host'
import { type BrumeWorkerForm, brumeWorkerRole, formWireFields } from './worker-fields'

/**
 * Four reads have three pauses, 9 seconds in all, so this limit matters only when the reads
 * themselves are slow.
 */
const PROBE_DEADLINE_MS = 30_000
const PROBE_READS = 4
const PROBE_PAUSE_MS = 3_000
const MAX_LABELS = 20

/**
 * The code is put into the message too, for callers that have only the text.
 */
const fail = (code: string, text: string): never => {
  throw new CodedError(code, `[${code}] ${text}`)
}
/**
 * The id is null when the change was done but its answer named no session.
 */
export interface StartedWorker {
  workerSessionId: string | null
}
const startedWorker = (answer: unknown): StartedWorker => ({
  workerSessionId: readName(asRecord(answer)?.workerSessionId),
})

/** Whatever isn't the computer's own refusal leaves open what became of the change, once it was sent. */
const isOpen = ({ error, wasSent }: Extract<Attempt<unknown>, { outcome: 'failed' }>): boolean =>
  wasSent && (isInFlightDeviceLinkError(error) || isBrumeAmbiguousTimeout(error) || isTransientRemoteError(error))

/** Older computers would give the worker other rights, or run it elsewhere, without a word. */
async function assertWorkerPermissionSupported(
  { reads }: TeamHost,
  agent: AgentKind,
  fields: Pick<BrumeWorkerForm, 'agentDeviceId' | 'executionDeviceId'>,
): Promise<void> {
  const isElsewhere = Boolean(fields.executionDeviceId) || typeof fields.agentDeviceId === 'string'
  // For a worker that runs elsewhere, the first agent this computer lists is asked instead of the
  // chosen one. An empty list leaves no capabilities, and the check below fails.
  const asked = isElsewhere ? (await reads.listAvailableAgents())[0] : agent
  const capabilities = asked && asRecord(await reads.getCapabilities(asked))
  if (capabilities?.supportsBrumeWorkerPermissionMode !== true)
    fail('DEVICE_LINK_CHANNEL_NOT_ALLOWED', 'controlled device does not support Brume Worker permission mode')
  // Null is a choice as well and needs the support; only undefined leaves the location open.
  if (fields.agentDeviceId !== undefined && capabilities?.supportsBrumeWorkerAgentDevice !== true)
    fail('DEVICE_LINK_CHANNEL_NOT_ALLOWED', 'controlled device does not support choosing the Worker agent location')
}

/** Looks whether a change that nobody has confirmed was made after all. */
async function probeCommittedWorker(
  { reads }: TeamHost,
  leadSessionId: string,
  fits: (worker: BrumeTeamWorker) => boolean,
  clock: Clock,
): Promise<BrumeTeamWorker | null> {
  const deadline = clock.monotonic() + PROBE_DEADLINE_MS
  for (let read = 0; read < PROBE_READS; read++) {
    if (read > 0) await sleep(PROBE_PAUSE_MS, clock)
    // Looked at only between reads: one that began in time may end later, and its result still
    // counts.
    if (clock.monotonic() > deadline) return null
    try {
      const found = parseBrumeTeamWorkers(await reads.listWorkers(leadSessionId)).find(fits)
      if (found) return found
    } catch (error) {
      // A passing fault uses up one of the reads. Any other error ends the search, which for the
      // caller is the same as finding nothing.
      if (!isTransientRemoteError(error)) return null
    }
  }
  return null
}

/**
 * Only the worker's label is put in lower case, so the wanted one has to be in lower case already.
 */
const hasLabel =
  (label: unknown) =>
  (worker: BrumeTeamWorker): boolean =>
    worker.label?.toLowerCase() === label

/** Makes the session the lead of a team, with its first worker. */
export async function enableBrumeTeam(
  host: TeamHost,
  leadSessionId: string,
  options: Record<string, unknown>,
  clock: Clock = systemClock,
): Promise<StartedWorker> {
  const form = options as unknown as Pick<BrumeWorkerForm, 'agentDeviceId' | 'executionDeviceId'>
  await assertWorkerPermissionSupported(host, options.workerAgent as AgentKind, form)
  const attempt = await host.change(TEAM.enable, leadSessionId, options)
  if (attempt.outcome === 'done') return startedWorker(attempt.result)
  // A team that was there before has workers of its own: only the one that was asked for counts.
  const fits = isTeamThereAlready(attempt.error) ? hasLabel(options.label) : isOpen(attempt) ? () => true : null
  // After a plain refusal, or when nothing was sent, there is no test to apply: the list isn't
  // read and the error goes out unchanged.
  const worker = fits && (await probeCommittedWorker(host, leadSessionId, fits, clock))
  if (!worker) throw attempt.error
  return { workerSessionId: worker.sessionId }
}

/** Adds one worker, once: a second press after a lost answer must not find that there are two. */
export async function createBrumeWorker(
  host: TeamHost,
  leadSessionId: string,
  form: BrumeWorkerForm,
  currentWorkers: readonly BrumeTeamWorker[],
  clock: Clock = systemClock,
): Promise<StartedWorker> {
  await assertWorkerPermissionSupported(host, form.agent, form)
  const role = brumeWorkerRole(form)
  const initialTask = form.initialTask.trim()
  const fields = { agent: form.agent, ...formWireFields(form), ...(initialTask && { initialTask }) }
  // A new array, so the labels added below don't touch the caller's list. Workers without a label
  // drop out.
  const taken = currentWorkers.flatMap(({ label }) => label ?? [])
  // Only a refused label leads to another round; every other outcome returns or throws. If the
  // phone's list is old and lacks a tester, the first try is refused and the next one avoids that
  // name.
  for (let count = 0; count < MAX_LABELS; count++) {
    const label = createWorkerLabel(role, taken, clock.now())
    const attempt = await host.change(TEAM.createWorker, { leadSessionId, role, label, ...fields })
    if (attempt.outcome === 'done') return startedWorker(attempt.result)
    if (isBrumeDuplicateLabelError(attempt.error)) {
      taken.push(label)
      continue
    }
    if (!isOpen(attempt)) throw attempt.error
    // Looks for the label just sent, so a worker that someone else added under another name isn't
    // taken for this one.
    const worker = await probeCommittedWorker(host, leadSessionId, hasLabel(label), clock)
    if (worker) return { workerSessionId: worker.sessionId }
    // No new try here: the request may still have been carried out, and another label would make a
    // second worker.
    fail('BRUME_CREATE_UNCONFIRMED', 'worker creation timed out and could not be confirmed')
  }
  return fail('DUPLICATE_LABEL', 'no unique worker label available')
}

/**
 * Archives a worker and returns only if the computer confirmed it or a list no longer has the
 * worker.
 */
export async function archiveBrumeWorker(host: TeamHost, leadSessionId: string, workerId: string): Promise<void> {
  const attempt = await host.change(TEAM.archiveWorker, leadSessionId, workerId)
  if (attempt.outcome === 'done') return
  if (!isOpen(attempt)) throw attempt.error
  // An answer that is no list says nothing of who is gone.
  const answer = await host.reads.listWorkers(leadSessionId).catch(() => null)
  // An empty list proves that the worker is gone, while a failed read became null and proves
  // nothing. The list is read just once here.
  const isGone = Array.isArray(answer) && !parseBrumeTeamWorkers(answer).some((worker) => worker.workerId === workerId)
  if (!isGone) fail('BRUME_ACTION_UNCONFIRMED', 'worker archive timed out and could not be confirmed')
}
