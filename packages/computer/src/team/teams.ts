/*
 * Keeps the teams that tasks on this computer lead, and runs workers for leads here and on other
 * computers. A worker is a session of its own plus an entry in one stored list, and it is reached
 * through the RemoteWorkers interface whether it runs here or at a neighbour. Creating opens the
 * session, saves the entry and then hands over the first task. The way back starts in notice,
 * which sees a worker's status change and bridges its last words or just its state to the lead.
 */
import { type AgentKind, agentKindForSession, rowAgentKind } from 'tamber-shared/agent-kind'
import { asRecord, readName, type UnknownRecord } from 'tamber-shared/read-record'
import type { OpenRecord, SessionRecord } from 'tamber-shared/records'
import {
  type BrumeRemoteWorkerOpenRequest,
  isBrumeRemoteWorkerSessionId,
  parseBrumeRemoteWorkerBridgeRequest,
  parseBrumeRemoteWorkerOpenRequest,
  parseBrumeRemoteWorkerReleaseRequest,
} from 'tamber-shared/team/remote-workers'
import { DEFAULT_BRUME_COLLABORATION_SETTINGS } from 'tamber-shared/team/team'
import {
  brumeWorkerSessionTitle,
  createWorkerLabel,
  normalizeBrumeWorkerLabel,
  normalizeBrumeWorkerRole,
} from 'tamber-shared/team/worker-names'
import type { Desktop } from '../desktop.ts'
import { invalidRequest, Refusal, unknownId } from '../refusal.ts'

interface Worker {
  /**
   * Names the entry in the team, for archiving; messages and status go by sessionId.
   */
  id: string
  leadSessionId: string
  sessionId: string
  role: string
  label: string
  /** The computer that runs it, when that isn't this one. */
  deviceId: string | null
}

/** What the account's other computers ask of this one. Each request is as it came, unchecked. */
export interface RemoteWorkers {
  open(request: unknown, leadDeviceId: string): void
  instruct(sessionId: string, text: string): void
  /**
   * Null when the session isn't known on the computer that is asked.
   */
  status(sessionId: string): { session: OpenRecord; isRunning: boolean } | null
  release(request: unknown): void
  /** A worker there turns to its lead here. */
  bridge(request: unknown): void
}

/**
 * One stored value holds the workers of all teams together.
 */
const WORKERS = 'team workers'
/**
 * A field on the session of a worker whose lead is on another computer; it holds that computer's
 * id and the lead's session id.
 */
const REPORTS_TO = 'brumeRemoteLead'

/** The teams of this computer's tasks, and the workers that it runs for others. */
export class Teams {
  private readonly desktop: Desktop

  constructor(desktop: Desktop) {
    this.desktop = desktop
  }

  enable(leadId: string, options: UnknownRecord): { workerSessionId: string } {
    if (this.workersOf(leadId).length > 0) throw new Refusal('ALREADY_EXISTS', 'This task leads a team already')
    // An absent workerAgent leaves agent undefined, and the worker then gets the lead's kind of
    // agent.
    return this.create(leadId, { ...options, agent: options.workerAgent, initialTask: options.delegateTask })
  }

  create(leadId: string, request: UnknownRecord): { workerSessionId: string } {
    // Throws for an unknown lead. This and the checks below come before anything is opened or
    // stored, so a refused request leaves no trace.
    const lead = this.session(leadId)
    const workers = this.workersOf(leadId)
    const role = normalizeBrumeWorkerRole(String(request.role ?? ''))
    const label = normalizeBrumeWorkerLabel(String(request.label ?? ''))
    if (!role.ok) throw invalidRequest(role.message)
    if (!label.ok) throw invalidRequest(label.message)
    // Compared after normalizing, so w1 and W1 can't both be in a team.
    if (workers.some((worker) => worker.label === label.value))
      throw new Refusal('DUPLICATE_LABEL', 'Another worker is called so')
    if (workers.length >= DEFAULT_BRUME_COLLABORATION_SETTINGS.workerHardLimit)
      throw new Refusal('WORKER_LIMIT_HARD_EXCEEDED', 'The team is full')
    const deviceId = readName(request.executionDeviceId)
    const { agentKind, ...runtime } = runtimeOf(request, lead)
    // The session id is chosen here, so the lead knows it before another computer has created the
    // session. Workers here pass through the same parser. They take the lead's folder, whereas a
    // worker elsewhere takes the folder named in the request.
    const open: BrumeRemoteWorkerOpenRequest = parseBrumeRemoteWorkerOpenRequest({
      ...{ sessionId: globalThis.crypto.randomUUID(), agentKind, ...runtime },
      workingDir: deviceId ? request.workingDir : lead.workingDir,
      title: brumeWorkerSessionTitle(role.value, label.value),
      lead: { leadSessionId: leadId, leadTitle: lead.title, workerLabel: label.value },
    })
    // Opened before the entry is saved: if that computer is away, this throws and the team stays
    // as it was.
    if (deviceId) this.neighbour(deviceId).open(open, this.desktop.options.deviceId)
    else this.openHere(open, null)
    const worker = { id: globalThis.crypto.randomUUID(), leadSessionId: leadId, sessionId: open.sessionId, deviceId }
    this.save([...this.all(), { ...worker, role: role.value, label: label.value }])
    this.desktop.sessions.patch(leadId, { brumeRole: 'lead' })
    this.tellChange(leadId)
    const task = readName(request.initialTask)
    // Comes after saving, because a worker here finds its lead only through the saved entry;
    // without it, its report would be dropped.
    if (task) (deviceId ? this.neighbour(deviceId) : this.forOthers).instruct(worker.sessionId, task)
    return { workerSessionId: open.sessionId }
  }

  addWorkers(leadId: string, count: number, initialTask?: string): void {
    const role = 'developer'
    // Labels are read anew each round so that the next one differs from those just made. A refusal
    // midway ends the loop and keeps the workers added so far: with room for one and three asked,
    // one is added and the second call throws.
    for (let added = 0; added < count; added++) {
      const taken = this.workersOf(leadId).map((worker) => worker.label)
      const label = createWorkerLabel(role, taken)
      this.create(leadId, { role, label, initialTask, workerPermissionMode: 'auto' })
    }
  }

  archive(leadId: string, workerId: string): void {
    const worker = this.workersOf(leadId).find(({ id }) => id === workerId)
    if (!worker) throw new Refusal('WORKER_NOT_FOUND', 'This worker is not known')
    const request = { sessionId: worker.sessionId }
    // Throws when the worker's computer is away, and the entry then stays, so archiving can be
    // tried again.
    if (worker.deviceId) this.neighbour(worker.deviceId).release(request)
    else this.forOthers.release(request)
    this.save(this.all().filter(({ id }) => id !== workerId))
    // With the last worker gone, the task is no longer a lead.
    if (this.workersOf(leadId).length === 0) this.desktop.sessions.patch(leadId, { brumeRole: null })
    this.tellChange(leadId)
  }

  list(leadId: string) {
    return this.workersOf(leadId).map(({ id, sessionId, role, label, deviceId }) => {
      // Looks the computer up without throwing, so that a team can be listed while some of its
      // computers are away.
      const there = deviceId ? this.findNeighbour(deviceId) : null
      // For a computer that is away the question goes to this one, which gives null for a session
      // it doesn't have; the worker then shows as idle with an empty session.
      const state = (there?.workers ?? this.forOthers).status(sessionId)
      // Running comes before done: a worker on its second task has a finished turn behind it and
      // still shows as running.
      return {
        ...{ id, sessionId, role, label, focused: false, session: state?.session ?? {} },
        status: state?.isRunning ? 'running' : state?.session.lastTurnEndedAt ? 'done' : 'idle',
        ...(deviceId && {
          executionDevice: {
            ...{ deviceId, remoteSessionId: sessionId },
            deviceName: there?.name ?? null,
            reachable: there?.workers !== undefined,
          },
        }),
      }
    })
  }

  /**
   * Two places can know the lead: the list, for teams led here, and the mark on the session, for a
   * worker run for another computer.
   */
  leadOf(workerSessionId: string): { leadSessionId: string } | null {
    const worker = this.all().find(({ sessionId }) => sessionId === workerSessionId)
    const remote = asRecord(this.desktop.store.session(workerSessionId)?.[REPORTS_TO])
    const leadSessionId = worker?.leadSessionId ?? readName(remote?.leadSessionId)
    return leadSessionId ? { leadSessionId } : null
  }

  /** Its workers can be reached again, or no longer. */
  noticeNeighbour(deviceId: string): void {
    const there = this.all().filter((worker) => worker.deviceId === deviceId)
    // The set tells each lead once, even if three of its workers are on that computer.
    for (const leadId of new Set(there.map(({ leadSessionId }) => leadSessionId))) this.tellChange(leadId)
  }

  /** Watches what phones are told: a worker that has ended its turn reports, and its place in the team changes. */
  notice(channel: string, payload: unknown): void {
    // A payload that isn't a record becomes an empty one and fails the check on sessionId.
    const { sessionId, isRunning } = asRecord(payload) ?? {}
    if (channel !== 'tamber:status-changed' || typeof sessionId !== 'string') return
    const session = this.desktop.store.session(sessionId)
    if (session?.brumeRole !== 'worker') return
    const remote = asRecord(session[REPORTS_TO])
    const lead = this.leadOf(sessionId)
    if (!lead) return
    // Stays false while the worker runs and is null when no words are found; in both cases only
    // the state goes to the lead.
    const report = isRunning === false && this.lastWordsOf(sessionId)
    // A turn that ends with the words "All tests pass" becomes send_to_lead with that message; a
    // turn that starts becomes lead_status without arguments.
    const request = {
      ...{ sessionId, ...lead, tool: report ? 'send_to_lead' : 'lead_status' },
      args: report ? { message: report, label: String(session.title) } : {},
    }
    // Set only for a lead on another computer; otherwise the report takes the same bridge on this
    // one.
    const leadDeviceId = readName(remote?.deviceId)
    try {
      if (leadDeviceId) this.neighbour(leadDeviceId).bridge(request)
      else this.forOthers.bridge(request)
    } catch {
      // Its lead's computer is away; the lead sees the worker's state when it is back.
    }
  }

  /**
   * Serves this computer's own teams as well, so a worker here and one elsewhere are instructed,
   * asked and released by the same steps.
   */
  readonly forOthers: RemoteWorkers = {
    open: (request, leadDeviceId) => this.openHere(parseBrumeRemoteWorkerOpenRequest(request), leadDeviceId),
    instruct: (sessionId, text) => {
      // The input has to be in the queue before the agent is told to go on.
      this.desktop.inputs.add(sessionId, { clientId: globalThis.crypto.randomUUID(), text })
      this.desktop.agents.advance(sessionId)
    },
    status: (sessionId) => {
      const session = this.desktop.store.session(sessionId)
      return session ? { session, isRunning: this.desktop.agents.isRunning(sessionId) } : null
    },
    release: (request) => {
      const { sessionId } = parseBrumeRemoteWorkerReleaseRequest(request)
      // Not waited for: the session is archived at once, while the agent may still be stopping.
      void this.desktop.agents.stop(sessionId)
      this.desktop.sessions.patch(sessionId, { status: 'archived' })
    },
    bridge: (request) => {
      const { leadSessionId, sessionId, tool, args } = parseBrumeRemoteWorkerBridgeRequest(request)
      // The lead's team view changes with either tool, but only send_to_lead puts a message before
      // the lead's agent.
      this.tellChange(leadSessionId)
      if (tool !== 'send_to_lead') return
      const { inputs, agents } = this.desktop
      const senderSessionTitle = readName(args.label) ?? ''
      const origin = { kind: 'brume', senderSessionId: sessionId, senderSessionTitle }
      inputs.add(leadSessionId, { clientId: globalThis.crypto.randomUUID(), text: String(args.message ?? ''), origin })
      agents.advance(leadSessionId)
    },
  }

  private openHere(request: BrumeRemoteWorkerOpenRequest, leadDeviceId: string | null): void {
    // Takes lead out of the rest, so it doesn't end up as a field of the session; what is needed
    // of it is stored under REPORTS_TO, and only for a lead elsewhere.
    const { sessionId: id, agentKind, workingDir, fastMode = false, lead, ...more } = request
    this.desktop.sessions.create({
      ...{ ...more, id, fastMode, agentKind: rowAgentKind(agentKind), brumeRole: 'worker' },
      ...(workingDir ? { workingDir, workspaceKind: 'project' } : { workspaceKind: 'dialogue' }),
      ...(leadDeviceId && { [REPORTS_TO]: { deviceId: leadDeviceId, leadSessionId: lead.leadSessionId } }),
    })
  }

  private lastWordsOf(sessionId: string): string | null {
    // Looks no further than five messages; if none of them is text from the assistant, the result
    // is null.
    const rows = this.desktop.store.latestMessages(sessionId, 5)
    const words = rows.find(({ role, content }) => role === 'assistant' && typeof content === 'string')?.content
    return typeof words === 'string' ? words : null
  }

  private session(id: string): SessionRecord {
    // An id of the wrong form isn't looked up and ends in the same refusal as an unknown one.
    const session = isBrumeRemoteWorkerSessionId(id) ? this.desktop.store.session(id) : null
    if (!session) throw unknownId('session')
    return session
  }
  private findNeighbour(deviceId: string) {
    return this.desktop.options.neighbours?.().find((other) => other.deviceId === deviceId) ?? null
  }
  private neighbour(deviceId: string): RemoteWorkers {
    // A computer that is listed but offers no workers counts as away too.
    const workers = this.findNeighbour(deviceId)?.workers
    if (!workers) throw new Refusal('REMOTE_AGENT_DEVICE_UNREACHABLE', 'That computer is away')
    return workers
  }
  private tellChange(leadSessionId: string): void {
    this.desktop.push('tamber:brume:worker-changed', { leadSessionId })
  }
  private all(): Worker[] {
    return this.desktop.store.value<Worker[]>(WORKERS, [])
  }
  private workersOf(leadId: string): Worker[] {
    return this.all().filter(({ leadSessionId }) => leadSessionId === leadId)
  }
  /**
   * Replaces the list for all teams, so callers must pass on the entries from all(); saving those
   * of workersOf would lose every other team.
   */
  private save(workers: Worker[]): void {
    this.desktop.store.setValue(WORKERS, workers)
  }
}

/**
 * Model and provider fall back to the lead's, while effort, speed and permission mode are taken
 * from the request alone.
 */
function runtimeOf(request: UnknownRecord, lead: SessionRecord) {
  const agentKind = (readName(request.agent) ?? agentKindForSession(lead.agentKind)) as AgentKind
  return {
    agentKind,
    ...{ model: request.model ?? lead.model, providerId: request.providerId ?? lead.providerId },
    ...{ effort: request.effort, fastMode: request.fast, permissionMode: request.workerPermissionMode },
    ...(request.agentDeviceId !== undefined && { agentDeviceId: request.agentDeviceId }),
  }
}
