/*
 * Holds the defaults of a team and reads its workers, limits and policy from unknown values. The
 * readers don't refuse bad input with an error: a worker without its ids is skipped, and other
 * fields fall back to null or a default. `readWorker` combines the worker's own record with its
 * nested session and, if usable, its execution device. The parsed settings then feed
 * `brumeWorkerSlotState`, which compares the number of workers with both limits.
 */
import { type AgentKind, agentKindForSession } from '../agent-kind.ts'
import { asRecord, readFitting, readInteger, readOneOf, readTrimmed } from '../read-record.ts'
import { BRUME_REMOTE_WORKER_PERMISSION_MODES, type BrumePermissionMode } from './remote-workers.ts'

/** One agent leads others: who they are, and how many there may be. */

export const BRUME_PREDEFINED_WORKER_ROLES = ['reviewer', 'developer', 'tester'] as const
/** These come with a first task. */
export const BRUME_STARTER_TASK_WORKER_ROLES = ['reviewer', 'tester'] as const
export const BRUME_WORKER_ROLE_MAX_LENGTH = 32
export const BRUME_WORKER_LABEL_MAX_LENGTH = 32
export const DEFAULT_BRUME_WORKER_AGENT: AgentKind = 'codex'
export const DEFAULT_BRUME_WORKER_EFFORT = 'high'
/**
 * Typed by `AgentKind`, so a new kind doesn't compile until it has a default model here.
 */
export const DEFAULT_BRUME_WORKER_MODELS: Readonly<Record<AgentKind, string>> = {
  codex: 'codex/gpt-5.5',
  'claude-code': 'claude-opus-4-7',
  pi: 'claude-sonnet-4-6',
}
export const DEFAULT_BRUME_WORKER_PERMISSION_MODE: BrumePermissionMode = 'bypassPermissions'
/**
 * Serves both as the source of the settings type and as the fallback for each field, so a field
 * added here must also be returned by `parseBrumeCollaborationSettings`.
 */
export const DEFAULT_BRUME_COLLABORATION_SETTINGS = {
  workerSoftLimit: 5,
  workerHardLimit: 8,
  workerIdleReleaseMinutes: 0,
}
const DEFAULT_ROLE = 'developer'
const STATUSES = ['idle', 'running', 'done', 'error'] as const

export type BrumeWorkerStatus = (typeof STATUSES)[number]
export type BrumeCollaborationSettings = typeof DEFAULT_BRUME_COLLABORATION_SETTINGS
export interface BrumeWorkerExecutionDevice {
  deviceId: string
  remoteSessionId: string
  deviceName: string | null
  /**
   * Null means that the record didn't say, which is not the same as false.
   */
  reachable: boolean | null
}
export interface BrumeTeamWorker {
  workerId: string
  sessionId: string
  role: string
  label: string | null
  status: BrumeWorkerStatus
  focused: boolean
  agentKind: AgentKind
  model: string | null
  effort: string | null
  title: string | null
  agentDeviceId?: string
  /** Where it runs, when that isn't its lead's computer. */
  executionDevice?: BrumeWorkerExecutionDevice
}

export function parseBrumeTeamWorkers(value: unknown): BrumeTeamWorker[] {
  // Anything but an array counts as a team without workers.
  return Array.isArray(value) ? readFitting(value, readWorker) : []
}

function readWorker(value: unknown): BrumeTeamWorker | null {
  const record = asRecord(value)
  const workerId = readTrimmed(record?.id)
  const sessionId = readTrimmed(record?.sessionId)
  // Both ids are required because nothing could stand in for them; a worker with only one is
  // dropped.
  if (!record || !workerId || !sessionId) return null
  // Agent kind, model, effort and title come from the nested session. Without one, the empty
  // record lets the worker stay, with null for the texts.
  const session = asRecord(record.session) ?? {}
  const agentDeviceId = readTrimmed(session.agentDeviceId)
  // An unusable device doesn't drop the worker, but the key is then absent, which reads as running
  // on its lead's computer.
  const executionDevice = readExecutionDevice(record.executionDevice)
  return {
    workerId,
    sessionId,
    role: readTrimmed(record.role) ?? DEFAULT_ROLE,
    label: readTrimmed(record.label),
    status: readOneOf(record.status, STATUSES) ?? 'idle',
    focused: record.focused === true,
    agentKind: agentKindForSession(session.agentKind),
    model: readTrimmed(session.model),
    effort: readTrimmed(session.effort),
    title: readTrimmed(session.title),
    ...(agentDeviceId && { agentDeviceId }),
    ...(executionDevice && { executionDevice }),
  }
}

function readExecutionDevice(value: unknown): BrumeWorkerExecutionDevice | null {
  const record = asRecord(value)
  const deviceId = readTrimmed(record?.deviceId)
  const remoteSessionId = readTrimmed(record?.remoteSessionId)
  // Both ids are needed: a device without the session on it is treated as no device.
  if (!record || !deviceId || !remoteSessionId) return null
  const { reachable } = record
  const deviceName = readTrimmed(record.deviceName)
  return { deviceId, remoteSessionId, deviceName, reachable: typeof reachable === 'boolean' ? reachable : null }
}

export function parseBrumeCollaborationSettings(value: unknown): BrumeCollaborationSettings {
  const record = asRecord(value) ?? {}
  // Each field falls back by itself, so one bad limit leaves the others as given. No check is made
  // that the soft limit lies below the hard one.
  const read = (name: keyof BrumeCollaborationSettings) =>
    readInteger(record[name], 0) ?? DEFAULT_BRUME_COLLABORATION_SETTINGS[name]
  return {
    workerSoftLimit: read('workerSoftLimit'),
    workerHardLimit: read('workerHardLimit'),
    workerIdleReleaseMinutes: read('workerIdleReleaseMinutes'),
  }
}

export function brumeWorkerSlotState(
  workers: readonly unknown[],
  { workerSoftLimit, workerHardLimit }: BrumeCollaborationSettings,
): 'ok' | 'soft' | 'hard' {
  // Tested first, so the hard limit wins when both are reached or when the soft one is set higher.
  // Reaching a limit is enough: with 5 and 8, the fifth worker gives `soft` and the eighth `hard`.
  if (workers.length >= workerHardLimit) return 'hard'
  return workers.length >= workerSoftLimit ? 'soft' : 'ok'
}

/**
 * `unsupported` tells a computer that can't have teams in this kind of workspace from one where
 * they are switched off; both have `enabled` false.
 */
export interface BrumeCollabPolicy {
  enabled: boolean
  unsupported: boolean
}
/** A computer that names no dialogue workspaces doesn't know teams there. */
export function readBrumeCollabPolicy(value: unknown, workspaceKind: 'project' | 'dialogue'): BrumeCollabPolicy {
  const policy = asRecord(value) ?? {}
  // Comes before `effectiveEnabled` is read, so a true there can't enable dialogues. Projects skip
  // this test and need no `collabWorkspaceKind`.
  if (workspaceKind === 'dialogue' && policy.collabWorkspaceKind !== 'dialogue')
    return { enabled: false, unsupported: true }
  // Only a literal true enables teams; a missing policy reads as off, not as unsupported.
  return { enabled: policy.effectiveEnabled === true, unsupported: false }
}

export const readBrumeTeamLeadSessionId = (value: unknown): string | null => readTrimmed(asRecord(value)?.leadSessionId)
export const parseBrumePermissionMode = (value: unknown): BrumePermissionMode | null =>
  readOneOf(value, BRUME_REMOTE_WORKER_PERMISSION_MODES)
