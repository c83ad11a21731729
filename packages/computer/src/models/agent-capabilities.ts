/*
 * Builds the record that tells what one agent can do: its models, effort levels, permission modes
 * and a set of fixed flags. Efforts and fast mode are derived from the models passed in, so an
 * empty list yields neither, while permission modes and flags are the same for every agent. Each
 * model is copied field by field, so whatever else the catalogue holds of it stays behind.
 */
import type { CatalogModel } from 'model-providers/catalog-record'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { AgentCapabilities } from 'tamber-shared/records'
import { agentName } from './agent-names.ts'

/**
 * The order here is the order in the answer.
 */
const PERMISSION_MODES = {
  default: 'Ask before changes',
  ask: 'Ask every time',
  acceptEdits: 'Accept edits',
  plan: 'Plan first',
  auto: 'Automatic',
  bypassPermissions: 'Never ask',
}

/** What phones read of a model where no provider is told. */
const modelOfAgent = (model: CatalogModel) => ({
  ...{ id: model.id, displayName: model.name, contextWindow: model.contextWindow },
  ...{ efforts: model.efforts, defaultEffort: model.defaultEffort },
  ...(model.description && { description: model.description }),
  ...(model.effortDisplayNames && { effortDisplayNames: model.effortDisplayNames }),
  ...(model.supportsFastMode && { supportsFastMode: true }),
  ...(model.supportsUltrafastMode && { supportsUltrafastMode: true }),
  ...(model.newSessionDefault && { newSessionDefault: model.newSessionDefault }),
})

export function capabilitiesOf(agent: AgentKind, models: readonly CatalogModel[]): AgentCapabilities {
  // Joined in order of first appearance: low, high and then high, max give low, high, max.
  const efforts = [...new Set(models.flatMap((model) => model.efforts))]
  return {
    agentKind: agent,
    displayName: agentName(agent),
    availableModels: models.map(modelOfAgent),
    effortLevels: efforts.map((id) => ({ id })),
    permissionModes: Object.entries(PERMISSION_MODES).map(([id, displayName]) => ({ id, displayName })),
    hasFastMode: models.some((model) => model.supportsFastMode === true),
    planMode: { supported: true },
    planModeSupported: true,
    supportsSessionAgentSwitch: true,
    supportsBrumeWorkerPermissionMode: true,
    supportsBrumeWorkerAgentDevice: true,
    supportsModelWindowSwitchGuard: true,
  }
}
