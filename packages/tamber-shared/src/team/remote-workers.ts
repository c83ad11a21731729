/*
 * Names the channels and checks the messages with which one computer runs a worker for a team led
 * from another. The request parsers take an unknown value and return a new object of known fields,
 * or throw an error that starts with `[INVALID_PARAMS]`. Helpers such as `idOf` and `oneOf` throw
 * by themselves, so the code after them can rely on the narrowed type. The device list is read
 * more leniently: an entry without a usable id is skipped rather than failing the list.
 */
import { AGENT_KINDS, type AgentKind } from '../agent-kind.ts'
import { asRecord, readFitting, readName, type UnknownRecord } from '../read-record.ts'

/** How one computer runs a worker for a team that another one leads. */
export const BRUME_REMOTE_WORKER_CAPS_CHANNEL = 'tamber:brume:remote-worker:caps'
export const BRUME_REMOTE_WORKER_MODELS_CHANNEL = 'tamber:brume:remote-worker:models'
export const BRUME_REMOTE_WORKER_OPEN_CHANNEL = 'tamber:brume:remote-worker:open'
export const BRUME_REMOTE_WORKER_RELEASE_CHANNEL = 'tamber:brume:remote-worker:release'
export const BRUME_REMOTE_WORKER_BRIDGE_CHANNEL = 'tamber:brume:remote-worker:bridge'
export const BRUME_EXECUTION_DEVICES_CHANNEL = 'tamber:brume:execution-devices'
export const BRUME_REMOTE_WORKER_VERSION = 1
export const BRUME_REMOTE_WORKER_OPEN_TIMEOUT_MS = 60_000
export const BRUME_REMOTE_WORKER_AGENT_KINDS = AGENT_KINDS
export const BRUME_REMOTE_WORKER_PERMISSION_MODES = ['auto', 'bypassPermissions'] as const
export const BRUME_REMOTE_WORKER_BRIDGE_TOOLS = [
  'send_to_lead',
  'read_lead_history',
  'read_lead',
  'lead_status',
] as const

export type BrumePermissionMode = (typeof BRUME_REMOTE_WORKER_PERMISSION_MODES)[number]
const MAX_REPORTED_INPUTS = 64

/**
 * Typed as `never`, so it can stand after `??` or in a conditional without widening the type of
 * the result.
 */
const invalid = (reason: string): never => {
  throw new Error(`[INVALID_PARAMS] ${reason}`)
}
const recordOf = (value: unknown, reason: string): UnknownRecord => asRecord(value) ?? invalid(reason)
/**
 * Compares without trimming or changing case, so the value must match an allowed one exactly.
 */
const oneOf = <const Value extends string>(value: unknown, allowed: readonly Value[], reason: string): Value =>
  allowed.includes(value as Value) ? (value as Value) : invalid(reason)

/**
 * A guard that doesn't throw, used where a caller has its own message. The id is not trimmed here:
 * `a b` and ` a` both fail.
 */
export const isBrumeRemoteWorkerSessionId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9_.:-]{1,128}$/.test(value)
const idOf = (value: unknown, name: string): string =>
  isBrumeRemoteWorkerSessionId(value) ? value : invalid(`${name} must be a safe id`)

/**
 * Missing, null and blank text all become undefined, so a caller decides with `??` whether that is
 * a fault. The length is measured after trimming.
 */
function optionalText(value: unknown, maxLength: number): string | undefined {
  if (value === undefined || value === null) return undefined
  if (typeof value !== 'string') return invalid('expected string')
  const text = value.trim()
  return text.length > maxLength ? invalid('value too long') : text || undefined
}

/** Null: where the worker runs. */
function agentDeviceOf({ agentDeviceId }: UnknownRecord): { agentDeviceId?: string | null } {
  // Left out and null stay different in the result, because null carries a meaning of its own.
  if (agentDeviceId === undefined) return {}
  if (agentDeviceId === null) return { agentDeviceId }
  // A value that is not a string becomes empty text, which the id pattern refuses, so a number and
  // a blank id end in the same message.
  const id = typeof agentDeviceId === 'string' ? agentDeviceId.trim() : ''
  return isBrumeRemoteWorkerSessionId(id)
    ? { agentDeviceId: id }
    : invalid('agentDeviceId must be a device or shared provider id')
}

export interface BrumeRemoteWorkerOpenRequest {
  sessionId: string
  agentKind: AgentKind
  model?: string
  providerId?: string
  agentDeviceId?: string | null
  effort?: string
  /**
   * Three settings besides absence: `'ultrafast'` is the only string that the parser accepts.
   */
  fastMode?: boolean | 'ultrafast'
  permissionMode: BrumePermissionMode
  workingDir?: string
  title: string
  lead: { leadSessionId: string; leadTitle: string; workerLabel: string }
}

/** The order of the checks is part of the protocol: peers are told the first fault. */
export function parseBrumeRemoteWorkerOpenRequest(value: unknown): BrumeRemoteWorkerOpenRequest {
  const request = recordOf(value, 'open request must be an object')
  const sessionId = idOf(request.sessionId, 'sessionId')
  const agentKind = oneOf(request.agentKind, AGENT_KINDS, 'invalid agentKind')
  const permissionMode = oneOf(request.permissionMode, BRUME_REMOTE_WORKER_PERMISSION_MODES, 'invalid permissionMode')
  const { fastMode } = request
  if (fastMode !== undefined && typeof fastMode !== 'boolean' && fastMode !== 'ultrafast')
    return invalid('fastMode must be boolean')
  const lead = recordOf(request.lead, 'lead is required')
  const leadSessionId = idOf(lead.leadSessionId, 'lead.leadSessionId')
  const workingDir = optionalText(request.workingDir, 4_096)
  // Runs on the trimmed path: `/a` followed by a line break has already become `/a` and passes,
  // while a break inside the path is refused.
  if (workingDir && /[\r\n\0]/.test(workingDir)) return invalid('workingDir contains control characters')
  const model = optionalText(request.model, 200)
  const providerId = optionalText(request.providerId, 200)
  const effort = optionalText(request.effort, 32)
  const agentDevice = agentDeviceOf(request)
  // The title is checked before the lead's texts, so a request that lacks both the title and the
  // worker label is told `title is required`.
  const title = optionalText(request.title, 200) ?? invalid('title is required')
  // A missing lead title is no fault and becomes empty text, unlike the title and the worker
  // label.
  const leadTitle = optionalText(lead.leadTitle, 200) ?? ''
  const workerLabel = optionalText(lead.workerLabel, 32) ?? invalid('lead.workerLabel is required')
  // Optional texts without a value leave no key behind. `fastMode` is compared with undefined
  // instead of tested for truth, or an explicit `false` would be lost.
  return {
    ...{ sessionId, agentKind, permissionMode, title, lead: { leadSessionId, leadTitle, workerLabel } },
    ...agentDevice,
    ...(model && { model }),
    ...(providerId && { providerId }),
    ...(effort && { effort }),
    ...(fastMode !== undefined && { fastMode }),
    ...(workingDir && { workingDir }),
  }
}

export function parseBrumeRemoteWorkerModelsRequest(value: unknown): {
  agent?: AgentKind
  agentDeviceId?: string | null
} {
  const request = recordOf(value, 'models request must be an object')
  // Only a missing agent means that none was named; null goes to `oneOf` and throws.
  const agent = request.agent === undefined ? undefined : oneOf(request.agent, AGENT_KINDS, 'invalid Agent kind')
  return { ...(agent && { agent }), ...agentDeviceOf(request) }
}

export function parseBrumeRemoteWorkerReleaseRequest(value: unknown): { sessionId: string } {
  // A value that is no record yields an undefined id, so it gets the same message as a bad id.
  return { sessionId: idOf(asRecord(value)?.sessionId, 'sessionId') }
}

export interface BrumeRemoteWorkerBridgeRequest {
  sessionId: string
  leadSessionId: string
  tool: (typeof BRUME_REMOTE_WORKER_BRIDGE_TOOLS)[number]
  args: UnknownRecord
  reportedInputClientIds?: string[]
}
/** A worker that turns to its lead. */
export function parseBrumeRemoteWorkerBridgeRequest(value: unknown): BrumeRemoteWorkerBridgeRequest {
  // A value that is no record is read as an empty one and then fails the id checks. Unlike the
  // open request, all faults here share one message.
  const { sessionId, leadSessionId, tool, args, reportedInputClientIds: ids } = asRecord(value) ?? {}
  const known = BRUME_REMOTE_WORKER_BRIDGE_TOOLS.find((name) => name === tool)
  const given = asRecord(args)
  // The limit applies to the list as sent, before repeats are removed: 65 ids are refused even
  // when some are equal. One bad id refuses the whole request.
  const hasIds =
    ids === undefined ||
    (Array.isArray(ids) && ids.length <= MAX_REPORTED_INPUTS && ids.every(isBrumeRemoteWorkerSessionId))
  if (
    !isBrumeRemoteWorkerSessionId(sessionId) ||
    !isBrumeRemoteWorkerSessionId(leadSessionId) ||
    !known ||
    !given ||
    !hasIds
  )
    return invalid('invalid remote worker bridge request')
  // The cast holds because `hasIds` has checked every element. The set below keeps the first of
  // each id in order, so `a, b, a` becomes `a, b`.
  const reported = ids as string[] | undefined
  return {
    ...{ sessionId, leadSessionId, tool: known, args: given },
    ...(reported && { reportedInputClientIds: [...new Set(reported)] }),
  }
}

/** A computer on which a worker may run. */
export interface BrumeExecutionDeviceOption {
  deviceId: string
  name: string
  platform: string | null
  supported: boolean
  supportsAgentDevice?: true
}
export function parseBrumeExecutionDevices(value: unknown): BrumeExecutionDeviceOption[] {
  return readFitting(asRecord(value)?.devices, (entry) => {
    const device = asRecord(entry)
    const deviceId = readName(device?.deviceId)
    // Without an id the entry can't be addressed, so null drops it. A missing name is no reason to
    // drop it: the id is shown instead.
    if (!device || !deviceId) return null
    return {
      deviceId,
      name: readName(device.name) ?? deviceId,
      platform: typeof device.platform === 'string' ? device.platform : null,
      supported: device.supported === true,
      ...(device.supportsAgentDevice === true && { supportsAgentDevice: true as const }),
    }
  })
}
