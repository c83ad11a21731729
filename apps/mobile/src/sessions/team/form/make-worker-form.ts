import type { AgentKind } from 'tamber-shared/agent-kind'
import { brumeWorkerTaskAfterRoleChange } from 'tamber-shared/team/worker-names'
import type { MobileAgentCapabilities } from '@/device-link/provider/catalogs/agent-capabilities'
import type { BrumeWorkerForm, BrumeWorkerModelChoice } from '../actions/worker-fields'
import { type BrumeHostMemory, brumePrefsFromHostDefaults, brumeRoleDefaultTask } from '../roles/worker-roles'

/** What arrives bit by bit, in any order. */
export interface WorkerFormSources {
  memory: BrumeHostMemory | null
  /** Null: not known yet. */
  offeredAgents: readonly AgentKind[] | null
  capabilitiesOf: (agent: AgentKind) => MobileAgentCapabilities | null
}
/** What the user has set themselves: nothing that arrives later changes it. */
export type TouchedFields = Partial<BrumeWorkerForm>

const AGENT_ORDER: readonly AgentKind[] = ['claude-code', 'codex', 'pi']
const FIRST_ROLE = 'developer'

export const agentsForWorkers = (offered: readonly AgentKind[] | null): readonly AgentKind[] => {
  const known = AGENT_ORDER.filter((agent) => offered?.includes(agent))
  return known.length > 0 ? known : AGENT_ORDER
}

/** The form as it stands: what the user has touched, then what the role did last, then the computer's defaults. */
export function makeWorkerForm(
  { memory, offeredAgents, capabilitiesOf }: WorkerFormSources,
  touched: TouchedFields,
): BrumeWorkerForm {
  const prefs = memory?.prefs ?? brumePrefsFromHostDefaults()
  const entries = memory?.entries ?? []
  const role = touched.role ?? FIRST_ROLE
  const remembered = entries.find((entry) => entry.role === role)
  const agents = agentsForWorkers(offeredAgents)
  const wanted = touched.agent ?? remembered?.model?.agent ?? prefs.lastAgent
  const agent = touched.agent || agents.includes(wanted) ? wanted : (agents[0] as AgentKind)
  const route = remembered?.model?.agent === agent && !remembered.model.agentDeviceId ? remembered.model : null
  const { model: id, ...choice } = route ?? prefs.agents[agent]
  const ownModel =
    touched.agentDeviceId || touched.executionDeviceId ? null : { id, ...choice, effort: choice.effort || null }
  return {
    ...{ role, agent, permissionMode: remembered?.permission ?? prefs.workerPermissionMode },
    initialTask: brumeRoleDefaultTask(role, entries),
    ...touched,
    model: touched.model !== undefined ? touched.model : convergeBrumeWorkerModel(ownModel, capabilitiesOf(agent)),
  }
}

/** Another role brings its own task, unless the user has written one. */
export function withWorkerRole(touched: TouchedFields, role: string, memory: BrumeHostMemory | null): TouchedFields {
  const entries = memory?.entries ?? []
  const { initialTask, ...rest } = touched
  if (initialTask === undefined) return { ...rest, role }
  const before = brumeRoleDefaultTask(touched.role ?? FIRST_ROLE, entries)
  const after = brumeRoleDefaultTask(role, entries)
  const task = brumeWorkerTaskAfterRoleChange(initialTask, before, after)
  return { ...rest, role, ...(task !== after && { initialTask: task }) }
}

/** The remembered model as the agent can run it now; null when it no longer can. */
export function convergeBrumeWorkerModel(
  choice: BrumeWorkerModelChoice | null,
  capabilities: MobileAgentCapabilities | null,
): BrumeWorkerModelChoice | null {
  if (!choice || !capabilities) return choice
  const model = capabilities.availableModels.find(({ id }) => id === choice.id)
  if (!model) return null
  if (choice.providerId) return choice
  const isKnown = choice.effort !== null && model.efforts.includes(choice.effort)
  const canHurry = model.supportsFastMode && capabilities.hasFastMode
  const isUltra = choice.fast === 'ultrafast'
  return {
    ...choice,
    effort: isKnown ? choice.effort : (model.defaultEffort ?? model.efforts[0] ?? null),
    fast: canHurry && (!isUltra || model.supportsUltrafastMode) ? choice.fast : false,
  }
}
