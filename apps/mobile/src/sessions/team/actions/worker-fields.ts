import type { AgentKind } from 'tamber-shared/agent-kind'
import type { BrumePermissionMode } from 'tamber-shared/team/remote-workers'
import { BRUME_WORKER_ROLE_MAX_LENGTH, DEFAULT_BRUME_WORKER_AGENT } from 'tamber-shared/team/team'
import { createWorkerLabel } from 'tamber-shared/team/worker-names'
import type { BrumeAgentModelChoice } from 'tamber-shared/team/worker-roles'
import { CodedError } from '@/lib/coded-error'

export interface BrumeWorkerModelChoice {
  id: string
  providerId: string | null
  effort: string | null
  fast: boolean | 'ultrafast'
}

/** What the user wants of a new worker. */
export interface BrumeWorkerForm {
  role: string
  agent: AgentKind
  model: BrumeWorkerModelChoice | null
  /** The user has picked the model. */
  modelSelectionExplicit?: boolean
  permissionMode: BrumePermissionMode
  initialTask: string
  /** Where its agent gets its model from: another computer or a lent provider; null is the lead's own computer. */
  agentDeviceId?: string | null
  /** The computer that runs the worker, when that isn't the lead's. */
  executionDeviceId?: string | null
  remoteDirMode?: 'path' | 'none'
  remoteDir?: string
}

/** The choices that a form begins with. */
export interface BrumeWorkerCreationPrefs {
  lastAgent: AgentKind
  agents: Record<AgentKind, BrumeAgentModelChoice>
  workerPermissionMode: BrumePermissionMode
}

export const DEFAULT_BRUME_WORKER_ROLE = 'developer'
export const brumeWorkerRole = ({ role }: Pick<BrumeWorkerForm, 'role'>): string =>
  role.trim() || DEFAULT_BRUME_WORKER_ROLE

export function brumeWorkerFormFromPrefs(
  { agents, workerPermissionMode: permissionMode }: BrumeWorkerCreationPrefs,
  agent: AgentKind = DEFAULT_BRUME_WORKER_AGENT,
): BrumeWorkerForm {
  const { model: id, providerId, effort, fast } = agents[agent]
  return {
    role: DEFAULT_BRUME_WORKER_ROLE,
    agent,
    model: { id, providerId, effort, fast },
    permissionMode,
    initialTask: '',
  }
}

export const brumeWorkerAgentElsewhere = ({ agentDeviceId }: BrumeWorkerForm): boolean =>
  typeof agentDeviceId === 'string'

/** From the root of a disk or of a network share: what a path leads on from is another computer's business. */
export const isAbsoluteBrumeWorkerDir = (text: string): boolean => /^(?:\/|[A-Za-z]:[\\/]|\\\\)/.test(text.trim())

export function canSubmitBrumeWorkerForm(form: BrumeWorkerForm): boolean {
  const role = form.role.trim()
  const needsFolder = Boolean(form.executionDeviceId) && form.remoteDirMode === 'path'
  return (
    role.length > 0 &&
    role.length <= BRUME_WORKER_ROLE_MAX_LENGTH &&
    (!needsFolder || isAbsoluteBrumeWorkerDir(form.remoteDir ?? ''))
  )
}

/** The form as computers take it; what was left open isn't sent. */
export function formWireFields(form: BrumeWorkerForm): Record<string, unknown> {
  const { model, executionDeviceId, remoteDirMode, remoteDir = '', permissionMode } = form
  const hasFolder = Boolean(executionDeviceId) && remoteDirMode === 'path'
  if (hasFolder && !isAbsoluteBrumeWorkerDir(remoteDir))
    throw new CodedError('INVALID_PARAMS', '[INVALID_PARAMS] execution device working directory must be absolute')
  return {
    ...(model && { model: model.id, fast: model.fast }),
    ...(model?.effort && { effort: model.effort }),
    ...(model?.providerId && { providerId: model.providerId }),
    workerPermissionMode: permissionMode,
    ...(executionDeviceId && { executionDeviceId }),
    ...(hasFolder && { workingDir: remoteDir.trim() }),
    ...(form.agentDeviceId !== undefined && { agentDeviceId: form.agentDeviceId }),
  }
}

export function buildBrumeEnableOptions(form: BrumeWorkerForm, delegateTask = ''): Record<string, unknown> {
  const role = brumeWorkerRole(form)
  const task = delegateTask.trim()
  return {
    ...{ workerAgent: form.agent, role, label: createWorkerLabel(role, []) },
    ...formWireFields(form),
    ...(task && { delegateTask: task }),
  }
}
