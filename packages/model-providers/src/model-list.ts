/*
 * Derives the model lists that pickers show from the providers and their models per agent.
 * Providers are first narrowed by scope, then each model passes exclusion, selectability and
 * visibility checks. The result is either one flat list, normally without duplicates, or a section
 * per provider. A kept selection slips past some checks but not all: exclusion comes first, and
 * the model must still be one an agent can use. Wrappers fix the options for particular callers
 * and reshape the rows.
 */
import type { CatalogModel, ProviderAccess } from './catalog-record.ts'
import { isAgentSelectableModel, isModelSelectableForNewRoute } from './model-categories.ts'
import {
  connectedProvidersForAgent,
  isUserProvider,
  providersForAgent,
  type RegistryProvider,
} from './provider-registry.ts'
import type { AgentKind } from './vocabulary.ts'

export interface ModelListRow extends CatalogModel {
  sourceProviderId: string
  sourceConnected: boolean
  sourceAccess?: ProviderAccess
}

/** The model in use stays listed whatever would hide it. */
export interface KeptSelection {
  /**
   * Null matches the model at whichever provider offers it.
   */
  providerId: string | null
  modelId: string
}

export interface ModelListOptions {
  providers: readonly RegistryProvider[]
  agent: AgentKind
  /**
   * Left out, it means all providers for the agent, connected or not.
   */
  providerScope?: 'connected-for-agent' | 'as-given' | 'all-for-agent'
  isVisible?: (providerId: string, model: CatalogModel) => boolean
  excludeProvider?: (provider: RegistryProvider) => boolean
  excludeModel?: (model: CatalogModel, provider: RegistryProvider) => boolean
  keepSelected?: KeptSelection
  includePaymentRequired?: boolean
}

function providersInScope({ providers, agent, providerScope, excludeProvider }: ModelListOptions): RegistryProvider[] {
  const inScope =
    providerScope === 'as-given'
      ? [...providers]
      : providerScope === 'connected-for-agent'
        ? connectedProvidersForAgent(providers, agent)
        : providersForAgent(providers, agent)
  return excludeProvider ? inScope.filter((provider) => !excludeProvider(provider)) : inScope
}

const isKept = (selection: KeptSelection | undefined, provider: RegistryProvider, model: CatalogModel) =>
  selection !== undefined &&
  selection.modelId === model.id &&
  (selection.providerId === null || selection.providerId === provider.id)

/**
 * A kept model, or one awaiting payment when those are wanted, needs only to suit the agent. The
 * others must also be neither disabled, retired nor waiting for payment.
 */
const isSelectable = (
  model: CatalogModel,
  provider: RegistryProvider,
  isSelected: boolean,
  includePaymentRequired: boolean | undefined,
) =>
  isSelected || (includePaymentRequired && model.availability === 'requires_payment')
    ? isAgentSelectableModel(model, isUserProvider(provider))
    : isModelSelectableForNewRoute(model, isUserProvider(provider))

const listRow = (model: CatalogModel, provider: RegistryProvider): ModelListRow => ({
  ...model,
  sourceProviderId: provider.id,
  sourceConnected: provider.connected,
  ...(provider.access ? { sourceAccess: provider.access } : {}),
})

export interface ListedModel {
  provider: RegistryProvider
  model: CatalogModel
}

/** One flat list for an agent; a model that several providers offer stands in it once, unless told otherwise. */
export function listModels(options: ModelListOptions & { dedupe?: 'first-wins' | 'none' }): ListedModel[] {
  const { agent, isVisible, excludeModel, keepSelected, includePaymentRequired, dedupe = 'first-wins' } = options
  const listed: ListedModel[] = []
  // Maps a model id to its index in the list, so a later copy can replace the first without moving
  // it.
  const places = new Map<string, number>()
  for (const provider of providersInScope(options)) {
    for (const model of provider.models[agent] ?? []) {
      if (excludeModel?.(model, provider)) continue
      const isSelected = isKept(keepSelected, provider, model)
      // An alias provider shows nothing but the kept model, and only if the selection names that
      // provider. A selection with a null provider isn't enough.
      if (provider.subscriptionPoolAlias && !(isSelected && keepSelected?.providerId === provider.id)) continue
      if (!isSelectable(model, provider, isSelected, includePaymentRequired)) continue
      const place = dedupe === 'first-wins' ? places.get(model.id) : undefined
      if (place !== undefined) {
        const { provider: first } = listed[place] as ListedModel
        // The provider in use takes over the row of an earlier one. If the earlier row already
        // fits the selection, as with a null provider, it stays.
        if (isSelected && !isKept(keepSelected, first, model)) listed[place] = { provider, model }
        continue
      }
      // A hidden model claims no place, so a later provider that shows the same id can still list
      // it.
      if (!isSelected && isVisible && !isVisible(provider.id, model)) continue
      if (dedupe === 'first-wins') places.set(model.id, listed.length)
      listed.push({ provider, model })
    }
  }
  return listed
}

export const deriveModelList = (options: ModelListOptions & { dedupe?: 'first-wins' | 'none' }): ModelListRow[] =>
  listModels(options).map(({ provider, model }) => listRow(model, provider))

export interface ProviderSection<M = ModelListRow> {
  provider: RegistryProvider
  models: M[]
}

/**
 * Nothing is deduplicated here, so one model can stand under several providers. Sections left
 * without models are dropped.
 */
export function deriveModelSections(options: ModelListOptions & { query?: string }): ProviderSection[] {
  const { agent, isVisible, excludeModel, keepSelected, includePaymentRequired } = options
  const query = (options.query ?? '').trim().toLowerCase()
  const matches = (model: CatalogModel) =>
    model.name.toLowerCase().includes(query) || model.id.toLowerCase().includes(query)
  return providersInScope(options).flatMap((provider) => {
    // The search applies to the kept model too, so a query that doesn't match hides it.
    const models = (provider.models[agent] ?? []).filter((model) => {
      if (excludeModel?.(model, provider)) return false
      const isSelected = isKept(keepSelected, provider, model)
      return (
        isSelectable(model, provider, isSelected, includePaymentRequired) &&
        (isSelected || !isVisible || isVisible(provider.id, model)) &&
        (query === '' || matches(model))
      )
    })
    return models.length > 0 ? [{ provider, models: models.map((model) => listRow(model, provider)) }] : []
  })
}

const isNoAgentModel = (model: CatalogModel, provider: RegistryProvider) =>
  !isAgentSelectableModel(model, isUserProvider(provider))

/**
 * A model appears if at least one connected provider shows it, and its row carries the first such
 * provider.
 */
export const visibleModelUnion = (
  providers: readonly RegistryProvider[],
  agent: AgentKind,
  isVisible: (providerId: string, model: CatalogModel) => boolean,
): ModelListRow[] =>
  deriveModelList({
    providers,
    agent,
    providerScope: 'connected-for-agent',
    isVisible,
    excludeModel: isNoAgentModel,
  })

/**
 * These fields are copied only when defined. An absent one leaves no key, so consumers can tell it
 * from a stated false or null.
 */
const COPIED_WHEN_PRESENT = [
  'displayEfforts',
  'description',
  'effortDisplayNames',
  'supportsFastMode',
  'supportsUltrafastMode',
  'thinkingToggle',
  'newSessionDefault',
  'codexCompatibilityWireProtocol',
  'icon',
  'availability',
] as const

export type ProviderSectionModel = Pick<CatalogModel, 'id' | 'efforts' | 'contextWindow'> &
  Pick<CatalogModel, (typeof COPIED_WHEN_PRESENT)[number]> & { displayName: string; defaultEffort: string | null }

function sectionModel(model: CatalogModel): ProviderSectionModel {
  const copied = COPIED_WHEN_PRESENT.filter((field) => model[field] !== undefined)
  // A missing default effort becomes null, so this field is always present, unlike the copied
  // ones.
  return {
    id: model.id,
    displayName: model.name,
    efforts: model.efforts,
    defaultEffort: model.defaultEffort ?? null,
    contextWindow: model.contextWindow,
    ...Object.fromEntries(copied.map((field) => [field, model[field]])),
  }
}

export function buildProviderSections({
  providers,
  agent,
  isVisible,
  selectedModelId,
  selectedProviderId,
  query,
  includePaymentRequired,
}: {
  providers: readonly RegistryProvider[]
  agent: AgentKind
  isVisible: (providerId: string, modelId: string) => boolean
  selectedModelId?: string
  selectedProviderId?: string | null
  query?: string
  includePaymentRequired?: boolean
}): ProviderSection<ProviderSectionModel>[] {
  // The providers are used as given, so the caller settles their choice and order. A selection is
  // kept only when both model and provider are named.
  const sections = deriveModelSections({
    providers,
    agent,
    providerScope: 'as-given',
    excludeModel: isNoAgentModel,
    isVisible: (providerId, model) => isVisible(providerId, model.id),
    includePaymentRequired: includePaymentRequired === true,
    ...(query === undefined ? {} : { query }),
    ...(selectedModelId && selectedProviderId
      ? { keepSelected: { modelId: selectedModelId, providerId: selectedProviderId } }
      : {}),
  })
  return sections.map(({ provider, models }) => ({ provider, models: models.map(sectionModel) }))
}

/**
 * An explicit choice wins either way. Without one, a model is shown unless its default is exactly
 * false, so undefined means shown.
 */
export const isModelVisible = (override: boolean | undefined, defaultEnabled: boolean | undefined): boolean =>
  override ?? defaultEnabled !== false

/** Under this key the computer says whether a model is shown. */
export const visibilityKey = (agent: string, providerId: string, modelId: string) => `${agent}:${providerId}:${modelId}`

export function resolveModelIconKind(word: string | null | undefined): 'claude' | 'codex' | 'zephyn' | null {
  switch (word?.trim().toLowerCase()) {
    case 'claude':
    case 'anthropic':
      return 'claude'
    case 'codex':
    case 'openai':
    case 'gpt':
      return 'codex'
    case 'zephyn':
    case 'zq':
      return 'zephyn'
    default:
      return null
  }
}

export interface AvailableModel {
  id: string
  efforts: string[]
  defaultEffort?: string | null
}

export function availableModelsFor(
  agent: AgentKind,
  {
    providers,
    getCapabilityModels,
    isVisible,
  }: {
    providers: readonly RegistryProvider[] | null
    getCapabilityModels?: (agent: AgentKind) => readonly AvailableModel[] | null | undefined
    isVisible?: (providerId: string, model: CatalogModel) => boolean
  },
): AvailableModel[] | null {
  // Without a provider list the reported capabilities stand in, copied so that changes to the
  // array don't reach the source. Null means that neither is known, while an empty array means
  // that nothing is on offer.
  if (!providers) {
    const reported = getCapabilityModels?.(agent)
    return reported ? [...reported] : null
  }
  const models = new Map<string, AvailableModel>()
  for (const provider of connectedProvidersForAgent(providers, agent))
    for (const model of provider.models[agent] ?? []) {
      // The first provider that passes every check supplies the efforts. A refused copy isn't
      // recorded, so a later provider may still offer the same id.
      const isOffered =
        !models.has(model.id) &&
        isModelSelectableForNewRoute(model, isUserProvider(provider)) &&
        (!isVisible || isVisible(provider.id, model))
      if (isOffered)
        models.set(model.id, { id: model.id, efforts: model.efforts, defaultEffort: model.defaultEffort ?? null })
    }
  return [...models.values()]
}
