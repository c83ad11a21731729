import { AGENT_KINDS, type AgentKind } from '../agent-kind.ts'
import { asRecord, type UnknownRecord } from '../read-record.ts'
import { BRUME_REMOTE_WORKER_PERMISSION_MODES, type BrumePermissionMode } from './remote-workers.ts'

/** What a computer remembers of the workers that its user has made, so that every phone offers the same. */
export const BRUME_WORKER_ROLES_GET = 'tamber:worker-roles:get'
export const BRUME_WORKER_ROLES_APPLY = 'tamber:worker-roles:apply'
export const BRUME_WORKER_ROLE_NAME_MAX_LENGTH = 32
export const BRUME_WORKER_ROLE_TASK_MAX_LENGTH = 2_000
export const BRUME_WORKER_ROLES_MAX = 32
const MAX_MODEL_FIELD_LENGTH = 512

export interface BrumeAgentModelChoice {
  model: string
  /** Empty: the model's own. */
  effort: string
  fast: boolean | 'ultrafast'
  providerId: string | null
}
export interface BrumeWorkerRoleRoute extends BrumeAgentModelChoice {
  agent: AgentKind
  agentDeviceId: string | null
}
export interface BrumeWorkerRoleEntry {
  role: string
  task?: string
  permission?: BrumePermissionMode
  model?: BrumeWorkerRoleRoute
}
export interface BrumeWorkerRoleDefaults {
  agent: AgentKind
  permission: BrumePermissionMode
  agents: Record<AgentKind, BrumeAgentModelChoice>
  model?: BrumeWorkerRoleRoute
}
export interface BrumeWorkerRoles {
  roles: BrumeWorkerRoleEntry[]
  defaults?: BrumeWorkerRoleDefaults
}
export type BrumeWorkerRolesMutation =
  | { kind: 'forget'; role: string }
  | ({
      kind: 'remember'
      choice?: { agent: AgentKind; agentModel?: BrumeAgentModelChoice; route?: BrumeWorkerRoleRoute | null }
    } & BrumeWorkerRoleEntry)

const refuse = (message: string): never => {
  throw new Error(message)
}
const recordOf = (value: unknown): UnknownRecord => asRecord(value) ?? refuse('Invalid worker roles payload')
const INVALID_MODEL = 'Invalid worker role model'
const modelTextOf = (value: unknown, mayBeEmpty = false): string =>
  typeof value === 'string' && value.length <= MAX_MODEL_FIELD_LENGTH && (mayBeEmpty || value.trim())
    ? value
    : refuse(INVALID_MODEL)
const nullableTextOf = (value: unknown): string | null => (value === null ? null : modelTextOf(value))
const agentOf = (value: unknown): AgentKind => AGENT_KINDS.find((kind) => kind === value) ?? refuse(INVALID_MODEL)
const permissionOf = (value: unknown) => BRUME_REMOTE_WORKER_PERMISSION_MODES.find((mode) => mode === value)

function modelChoiceOf(value: unknown): BrumeAgentModelChoice {
  const { model, effort, fast, providerId } = recordOf(value)
  return {
    model: modelTextOf(model),
    effort: modelTextOf(effort, true),
    fast: fast === 'ultrafast' ? fast : fast === true,
    providerId: nullableTextOf(providerId),
  }
}
function routeOf(value: unknown): BrumeWorkerRoleRoute {
  const { agent, agentDeviceId } = recordOf(value)
  return { agent: agentOf(agent), agentDeviceId: nullableTextOf(agentDeviceId), ...modelChoiceOf(value) }
}
const optionalRoute = ({ model }: UnknownRecord) => model !== undefined && model !== null && { model: routeOf(model) }

function roleNameOf(value: unknown): string {
  const role = typeof value === 'string' ? value.trim() : ''
  return role && role.length <= BRUME_WORKER_ROLE_NAME_MAX_LENGTH ? role : refuse('Invalid worker role')
}

function entryOf(value: unknown): BrumeWorkerRoleEntry {
  const record = recordOf(value)
  const { task } = record
  const role = roleNameOf(record.role)
  const permission = permissionOf(record.permission)
  const hasTask = typeof task === 'string' && task.trim() && task.length <= BRUME_WORKER_ROLE_TASK_MAX_LENGTH
  return { role, ...(hasTask && { task: task as string }), ...(permission && { permission }), ...optionalRoute(record) }
}

function defaultsOf(value: unknown): BrumeWorkerRoleDefaults {
  const record = recordOf(value)
  const agents = recordOf(record.agents)
  return {
    agent: agentOf(record.agent),
    permission: permissionOf(record.permission) ?? refuse('Invalid worker permission'),
    agents: {
      codex: modelChoiceOf(agents.codex),
      'claude-code': modelChoiceOf(agents['claude-code']),
      pi: modelChoiceOf(agents.pi),
    },
    ...optionalRoute(record),
  }
}

export function parseBrumeWorkerRoles(value: unknown): BrumeWorkerRoles {
  const { roles: given, defaults } = recordOf(value)
  if (!Array.isArray(given) || given.length > BRUME_WORKER_ROLES_MAX) return refuse('Invalid worker roles payload')
  const roles = given.map(entryOf)
  if (new Set(roles.map(({ role }) => role)).size < roles.length) refuse('Duplicate worker role')
  try {
    return { roles, defaults: defaultsOf(defaults) }
  } catch {
    // Without them the phone falls back on its own.
    return { roles }
  }
}

export function parseBrumeWorkerRolesMutation(value: unknown): BrumeWorkerRolesMutation {
  const record = recordOf(value)
  if (record.kind === 'forget') return { kind: 'forget', role: roleNameOf(record.role) }
  if (record.kind !== 'remember') return refuse('Invalid worker roles mutation')
  const entry = entryOf(record)
  if (record.choice === undefined) return { kind: 'remember', ...entry }
  const { agent, agentModel, route } = recordOf(record.choice)
  const choice = {
    agent: agentOf(agent),
    ...(agentModel !== undefined && { agentModel: modelChoiceOf(agentModel) }),
    ...(route !== undefined && { route: route === null ? null : routeOf(route) }),
  }
  return { kind: 'remember', ...entry, choice }
}

/** The roles after a change, the last used first. The oldest make room: a longer list is refused as a whole. */
export function withRememberedBrumeRole(
  entries: readonly BrumeWorkerRoleEntry[],
  mutation: BrumeWorkerRolesMutation,
): BrumeWorkerRoleEntry[] {
  const { role } = mutation
  const others = entries.filter((entry) => entry.role !== role)
  if (mutation.kind === 'forget') return others
  const earlier = entries.find((entry) => entry.role === role)
  const { task, permission = earlier?.permission, model = earlier?.model } = mutation
  const entry = { role, ...(task && { task }), ...(permission && { permission }), ...(model && { model }) }
  return [entry, ...others].slice(0, BRUME_WORKER_ROLES_MAX)
}
