/*
 * Decides which models an agent can be given, who delivers the present one, and what changes when
 * another is picked. `buildMobileModelSections` settles the active source first, since both the
 * visibility of models and the sections depend on it. Its sections can be flattened to rows, which
 * `resolveRowSelection` and `isFastRestorable` take. The remaining functions check a remembered
 * choice against the providers, efforts and overrides of the moment. Nothing is stored here: each
 * answer is worked out from the arguments.
 */
import { resolveEffort, resolveProviderSwitchEffort } from 'model-providers/efforts'
import {
  buildProviderSections,
  isModelVisible,
  type ProviderSection,
  type ProviderSectionModel,
  visibilityKey,
} from 'model-providers/model-list'
import {
  actualSourceIdForModel,
  chatEligibleSourcesForModel,
  connectedProvidersForAgent,
  effectiveSourceIdForModel,
  getModel,
  modelSupportsFastMode,
  nativeDefaultSourceId,
  type RegistryProvider,
} from 'model-providers/provider-registry'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { ModelMemory } from '../choices/model-memory'

/** By agent, provider and model; what is missing goes by the model's own default. */
export type VisibilityOverrides = Readonly<Record<string, boolean>>
export type ModelSection = ProviderSection<ProviderSectionModel>

interface SectionsInput {
  providers: readonly RegistryProvider[]
  agentKind: AgentKind
  /** What is in force: it is listed whatever else holds. */
  selectedModelId?: string
  selectedProviderId?: string | null
  /** The choice is for a task that runs, and may stand where no new one could. */
  existingSessionRoute?: boolean
  /**
   * Leaving this out shows every model, whereas an empty record lets each model's default decide.
   */
  visibilityOverrides?: VisibilityOverrides
  query?: string
}

/** The models that an agent can go on with, by who delivers them, and who delivers the present one. */
export function buildMobileModelSections(input: SectionsInput): {
  sections: ModelSection[]
  /**
   * Leaves out a suspended provider, even when `sections` has one for a running task.
   */
  connected: RegistryProvider[]
  /**
   * Null when no provider can be settled on for the present choice.
   */
  activeSourceId: string | null
} {
  const { providers, agentKind, selectedModelId, existingSessionRoute, visibilityOverrides, query } = input
  const connected = connectedProvidersForAgent(providers, agentKind)
  const activeSourceId = activeSourceOf(input, connected)
  const isConnected = connected.some(({ id }) => id === activeSourceId)
  // A running task may use a provider that is connected but not among those open to new choices.
  // It is looked up in the full list, and it must still serve this agent.
  const suspended =
    existingSessionRoute && activeSourceId !== null && !isConnected
      ? providers.find((one) => one.id === activeSourceId && one.connected && one.agents.includes(agentKind))
      : undefined

  const isVisible = (providerId: string, modelId: string) => {
    // This check comes first, so that an override can't hide the running model, and the suspended
    // provider offers nothing besides it.
    if (providerId === suspended?.id) return modelId === selectedModelId
    if (!visibilityOverrides) return true
    const provider = connected.find(({ id }) => id === providerId)
    const model = provider && getModel(provider, modelId, agentKind)
    // The user's own word is looked up per agent, provider and model, as in `codex:a:x`. The
    // model's default is passed along for when there is none.
    return isModelVisible(visibilityOverrides[visibilityKey(agentKind, providerId, modelId)], model?.defaultEnabled)
  }
  const sections = buildProviderSections({
    providers: suspended ? [...connected, suspended] : connected,
    agent: agentKind,
    isVisible,
    selectedProviderId: activeSourceId,
    ...(selectedModelId ? { selectedModelId } : {}),
    ...(query === undefined ? {} : { query }),
  })
  return { sections, connected, activeSourceId }
}

/**
 * With a model chosen, the registry settles its source, by another rule for a running task than
 * for a new one. With only a provider chosen, that one counts if it is connected. With neither,
 * the agent's native default does.
 */
function activeSourceOf(input: SectionsInput, connected: readonly RegistryProvider[]): string | null {
  const { providers, agentKind, selectedModelId, selectedProviderId = null, existingSessionRoute } = input
  if (selectedModelId) {
    const resolve = existingSessionRoute ? actualSourceIdForModel : effectiveSourceIdForModel
    return resolve(providers, selectedProviderId, selectedModelId, agentKind)
  }
  // A chosen provider that isn't connected gives null rather than some other provider the user
  // didn't pick.
  if (selectedProviderId) return connected.some(({ id }) => id === selectedProviderId) ? selectedProviderId : null
  return nativeDefaultSourceId(connected, agentKind)
}

export interface ProviderModelRow {
  provider: RegistryProvider
  model: ProviderSectionModel
}

/**
 * A model delivered by two providers gives two rows, so a row is told apart by both ids, not by
 * the model's alone.
 */
export const flattenProviderSections = (sections: readonly ModelSection[]): ProviderModelRow[] =>
  sections.flatMap(({ provider, models }) => models.map((model) => ({ provider, model })))

export interface RowSelection {
  model: string
  providerId: string
  /**
   * Empty for a model that offers no efforts.
   */
  effort: string
  fastMode: FastMode
}

/** What picking a row brings: the row's own remembered speed, and the present effort unless only the provider changes. */
export function resolveRowSelection({
  row: { provider, model },
  agentKind,
  memory,
  currentModelId,
  currentProviderId,
  currentEffort,
  hasFastModeCap,
}: {
  row: ProviderModelRow
  agentKind: AgentKind
  memory?: Pick<ModelMemory, 'getEffort' | 'getFast'>
  currentModelId: string
  currentProviderId: string | null
  currentEffort: string
  hasFastModeCap: boolean
}): RowSelection {
  const { efforts, defaultEffort } = model
  const providerEffort = memory?.getEffort(agentKind, provider.id, model.id)
  // Without a known present provider this isn't a switch, and the present effort is then taken
  // into account.
  const isProviderSwitch =
    model.id === currentModelId && currentProviderId !== null && provider.id !== currentProviderId
  // On a switch the present effort isn't handed over at all. With `low` in force, a default of
  // `medium` and nothing remembered, the same model at another provider gets `medium`, while a
  // different model keeps `low`.
  const effort = isProviderSwitch
    ? resolveProviderSwitchEffort({ efforts, defaultEffort, providerEffort, fallbackEffort: '' })
    : resolveEffort({ efforts, defaultEffort, providerEffort, activeEffort: currentEffort })
  const remembered = memory?.getFast(agentKind, provider.id, model.id) ?? false
  // A remembered speed that the row doesn't offer becomes false. `ultrafast` isn't lowered to
  // ordinary fast mode.
  return {
    model: model.id,
    providerId: provider.id,
    effort: efforts.length === 0 ? '' : effort,
    fastMode: hasFastModeCap && offersSpeed({ provider, model }, agentKind, remembered) ? remembered : false,
  }
}

/**
 * `ultrafast` needs more than fast mode as such: the agent must be `codex` and the model must
 * state its support with a plain true.
 */
const offersSpeed = ({ provider, model }: ProviderModelRow, agentKind: AgentKind, fastMode: FastMode): boolean =>
  modelSupportsFastMode(provider, model.id, agentKind) &&
  (fastMode !== 'ultrafast' || (agentKind === 'codex' && model.supportsUltrafastMode === true))

export function isFastRestorable(
  agentKind: AgentKind,
  providerId: string,
  modelId: string,
  rows: readonly ProviderModelRow[],
  hasFastMode: boolean,
  fastMode: FastMode,
): boolean {
  // A model that isn't among the given rows can't get its speed back, whatever it supports.
  const row = rows.find(({ provider, model }) => provider.id === providerId && model.id === modelId)
  return row !== undefined && hasFastMode && offersSpeed(row, agentKind, fastMode)
}

/** The chosen provider no longer delivers the model. Switched off by its owner it still counts. */
export const isSelectedSourceDisconnected = ({
  providerId,
  loading,
  error,
  providers,
  modelId,
  agentKind,
}: {
  providerId: string | null
  loading: boolean
  /**
   * Only null means that loading went well. With anything else the provider isn't reported as
   * gone, because the list may be incomplete.
   */
  error: unknown
  providers: readonly RegistryProvider[]
  modelId: string
  agentKind: AgentKind
}): boolean =>
  !loading &&
  error === null &&
  !!providerId &&
  !chatEligibleSourcesForModel(providers, modelId, agentKind, { includeDisabled: true }).some(
    ({ id }) => id === providerId,
  )

export function reconcileEffortForModel(
  { efforts, defaultEffort }: { efforts: readonly string[]; defaultEffort?: string | null },
  wanted: string,
): string {
  // Tries the wanted effort, then the default, then the first on offer. With `low` and `high` on
  // offer, a default of `medium` and `max` wanted, the result is `low`. A model without efforts
  // gives an empty text.
  return [wanted, defaultEffort].find((effort) => effort && efforts.includes(effort)) ?? efforts[0] ?? ''
}

/** The user has hidden a remembered model everywhere it could come from. */
export function modelNeedsReselection(
  overrides: VisibilityOverrides | undefined,
  agentKind: AgentKind,
  modelId: string,
  providerId?: string | null,
): boolean {
  if (!overrides || !modelId) return false
  // Only an explicit false counts here. A model without an entry isn't reported, even if it is
  // hidden by default.
  if (providerId) return overrides[visibilityKey(agentKind, providerId, modelId)] === false
  // Without a provider, the entries of this agent for this model are gathered from all providers,
  // by the start and the end of their keys.
  const said = Object.entries(overrides).filter(
    ([key]) => key.startsWith(`${agentKind}:`) && key.endsWith(`:${modelId}`),
  )
  // The length check matters because `every` is true for an empty list, which would report a model
  // the user has said nothing about.
  return said.length > 0 && said.every(([, isShown]) => !isShown)
}
