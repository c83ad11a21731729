import type { RegistryProvider } from 'model-providers/provider-registry'
import type { AgentKind } from 'tamber-shared/agent-kind'
import { brumeWorkerTaskAfterRoleChange } from 'tamber-shared/team/worker-names'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import { type BrumeWorkerForm, DEFAULT_BRUME_WORKER_ROLE } from '../actions/worker-fields'
import { type BrumeHostMemory, brumePrefsFromHostDefaults, brumeRoleDefaultTask } from '../roles/worker-roles'
import { convergeBrumeWorkerModel, narrowBrumeWorkerProvider } from './worker-model'

/** What arrives bit by bit, in any order. */
export interface WorkerFormSources {
  memory: BrumeHostMemory | null
  /** Null: not known yet. */
  offeredAgents: readonly AgentKind[] | null
  capabilitiesOf: (agent: AgentKind) => MobileAgentCapabilities | null
  /** Of the lead's computer. */
  providers: readonly RegistryProvider[] | null
}
/** What the user has set themselves: nothing that arrives later changes it. */
export type TouchedFields = Partial<BrumeWorkerForm>

const AGENT_ORDER: readonly AgentKind[] = ['claude-code', 'codex', 'pi']

export const agentsForWorkers = (offered: readonly AgentKind[] | null): readonly AgentKind[] => {
  const known = AGENT_ORDER.filter((agent) => offered?.includes(agent))
  return known.length > 0 ? known : AGENT_ORDER
}

/** The form as it stands: what the user has touched, then what the role did last, then the computer's defaults. */
export function makeWorkerForm(
  { memory, offeredAgents, capabilitiesOf, providers }: WorkerFormSources,
  touched: TouchedFields,
): BrumeWorkerForm {
  const prefs = memory?.prefs ?? brumePrefsFromHostDefaults()
  const entries = memory?.entries ?? []
  const role = touched.role ?? DEFAULT_BRUME_WORKER_ROLE
  const remembered = entries.find((entry) => entry.role === role)
  const agents = agentsForWorkers(offeredAgents)
  const wanted = touched.agent ?? remembered?.model?.agent ?? prefs.lastAgent
  const isKept = touched.agent || remembered?.model?.agentDeviceId || agents.includes(wanted)
  const agent = isKept ? wanted : (agents[0] as AgentKind)
  const form = {
    ...{ role, agent, permissionMode: remembered?.permission ?? prefs.workerPermissionMode },
    initialTask: brumeRoleDefaultTask(role, entries),
    ...touched,
    model: touched.model ?? null,
  }
  // Another computer has models of its own.
  if (touched.model !== undefined || touched.agentDeviceId || touched.executionDeviceId) return form
  const route = remembered?.model?.agent === agent ? remembered.model : null
  const { model: id, providerId, effort, fast } = route ?? prefs.agents[agent]
  const model = { id, providerId, effort: effort || null, fast }
  if (route?.agentDeviceId) return { ...form, model, agentDeviceId: route.agentDeviceId }
  return narrowBrumeWorkerProvider(
    { ...form, model: convergeBrumeWorkerModel(model, capabilitiesOf(agent)) },
    providers,
  )
}

/** Another role brings its own task, unless the user has written one. */
export function withWorkerRole(touched: TouchedFields, role: string, memory: BrumeHostMemory | null): TouchedFields {
  const entries = memory?.entries ?? []
  const { initialTask, ...rest } = touched
  if (initialTask === undefined) return { ...rest, role }
  const before = brumeRoleDefaultTask(touched.role ?? DEFAULT_BRUME_WORKER_ROLE, entries)
  const after = brumeRoleDefaultTask(role, entries)
  const task = brumeWorkerTaskAfterRoleChange(initialTask, before, after)
  return { ...rest, role, ...(task !== after && { initialTask: task }) }
}
