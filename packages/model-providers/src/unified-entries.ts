/*
 * Turns the model lists that each agent has of each provider into one list with an entry per model
 * and provider. Models are gathered agent by agent in priority order under a shared key, then
 * wrapped in entries that look up their details when read. If the caller passes aliasPreferences,
 * entries that the provider marks as names of one model are merged last. Providers with gateway
 * ids skip the shared key, and their entries carry a preference id to store choices under.
 */
import { type AgentModelCapability, capabilityOf } from './agent-capability.ts'
import { unifiedModelKeyId } from './catalog-models.ts'
import type { CatalogModel, PerAgent } from './catalog-record.ts'
import { type ListedModel, listModels } from './model-list.ts'
import { connectedProvidersForAgent, getModel, providersForAgent, type RegistryProvider } from './provider-registry.ts'
import { nativeAgentForProviderModel, pickRecommendedAgent, UNIFIED_AGENT_PRIORITY } from './recommended-agent.ts'
import { type ModelPreferences, markedSelectionAliasGroups, type SelectionAliasGroup } from './selection-aliases.ts'
import type { AgentKind } from './vocabulary.ts'

/** One model of one provider, whoever can run it. */
export interface UnifiedModelEntry {
  providerId: string
  /**
   * The key that the agents' names have in common, or the unchanged id where the provider has
   * gateway models. It need not be an id that an agent accepts; that one is the wireModelId of a
   * capability.
   */
  modelId: string
  /** Under which choices of this model are stored, where its id alone could mean several. */
  enginePreferenceId?: string
  /**
   * The shared key that older choices were stored under. It is set when exactly one id of the
   * provider has that key, since otherwise it could mean several models.
   */
  legacyEnginePreferenceId?: string
  displayName: string
  description?: string
  group?: string
  sortOrder?: number
  icon?: string
  availability?: string
  /**
   * Stands in the order of UNIFIED_AGENT_PRIORITY.
   */
  candidates: AgentKind[]
  recommended: AgentKind
  nativeAgent: AgentKind | null
  /**
   * May lack an agent that is among the candidates, so look before reading.
   */
  capabilities: Partial<Record<AgentKind, AgentModelCapability>>
  /** What this entry stands for, when it is more than one name of the model. */
  aliasEntries?: UnifiedModelEntry[]
}

export interface KeptModel {
  agent: AgentKind
  /**
   * Null means that the provider is not known, and any that offers the model will do.
   */
  providerId: string | null
  /**
   * The id as this agent knows it: it is compared with the records of its own list and with
   * wireModelId, not with the shared key.
   */
  modelId: string
}

export interface UnifiedEntryOptions {
  providers: readonly RegistryProvider[]
  /**
   * Left out, every agent of UNIFIED_AGENT_PRIORITY is asked.
   */
  agents?: readonly AgentKind[]
  isVisible?: (providerId: string, model: CatalogModel, agent: AgentKind) => boolean
  excludeProvider?: (provider: RegistryProvider, agent: AgentKind) => boolean
  excludeModel?: (model: CatalogModel, provider: RegistryProvider, agent: AgentKind) => boolean
  includePaymentRequired?: boolean
  /** The model in use, which stays listed though its provider may be gone. */
  keepModel?: KeptModel
  /** Without it, two names of one model stay two entries. */
  aliasPreferences?: (providerId: string, agent: AgentKind, modelId: string) => ModelPreferences | undefined
}

/**
 * This word is part of stored ids, and displayNameOfStoredModelId in stored-model.ts compares with
 * its own copy of it. Changing one alone would make stored choices show as raw JSON.
 */
const PLOVER_ROUTE = 'plover-route'

/** Ids of this gateway are no names: two that look alike may be two models. */
const isPloverModel = (model: CatalogModel) => model.opaqueModelId === true || model.discoveredSource?.kind === 'plover'

/** How many ids of the provider share each key. */
function ploverKeys(provider: RegistryProvider): Map<string, Set<string>> | null {
  const lists = Object.values(provider.models)
  // Null tells the callers that the ids are plain names. A single gateway model in any agent's
  // list makes the whole provider count as a gateway.
  if (!lists.some((models) => models?.some(isPloverModel))) return null
  const keys = new Map<string, Set<string>>()
  // The same id in the lists of several agents counts once, because the values are sets; just
  // different ids with one key raise the size above 1.
  for (const { id } of lists.flatMap((models) => models ?? [])) {
    const key = unifiedModelKeyId(id)
    const ids = keys.get(key)
    if (ids) ids.add(id)
    else keys.set(key, new Set([id]))
  }
  return keys
}

/**
 * For "grok-4" at pi and "xai/grok-4" at codex, modelId is "grok-4" and wireIds holds both names,
 * each under its agent.
 */
interface Gathered {
  provider: RegistryProvider
  modelId: string
  /** The agents that can run it, each with its own id of the model. */
  wireIds: PerAgent<string>
}

export function unifiedModelEntries(options: UnifiedEntryOptions): UnifiedModelEntry[] {
  const { providers, agents, aliasPreferences } = options
  const plover = new Map(providers.map((provider) => [provider.id, ploverKeys(provider)]))
  const gathered = new Map<string, Map<string, Gathered>>()
  // This order decides the order of the candidates, and with it the fallback for the recommended
  // agent.
  for (const agent of UNIFIED_AGENT_PRIORITY) {
    if (agents && !agents.includes(agent)) continue
    for (const { provider, model } of modelsForAgent(options, agent)) {
      // Of two records with one id the first holds.
      if (getModel(provider, model.id, agent) !== model) continue
      // Taking the shared key for a gateway would melt two different models into one entry.
      const modelId = plover.get(provider.id) ? model.id : unifiedModelKeyId(model.id)
      const ofProvider = gathered.get(provider.id) ?? new Map<string, Gathered>()
      gathered.set(provider.id, ofProvider)
      const entry = ofProvider.get(modelId)
      // If one agent lists two ids with the same key, the first stays and the second gets no entry
      // of its own.
      if (entry) entry.wireIds[agent] ??= model.id
      else ofProvider.set(modelId, { provider, modelId, wireIds: { [agent]: model.id } })
    }
  }
  const entries: UnifiedModelEntry[] = []
  // Entries come out provider by provider, in the order in which the providers were first met.
  for (const [providerId, ofProvider] of gathered)
    for (const found of ofProvider.values()) entries.push(new ListedEntry(found, plover.get(providerId) ?? null))
  return aliasPreferences ? mergeAliases(entries, options) : entries
}

/** The connected providers' models, and the one in use from a provider that is away. */
function modelsForAgent(options: UnifiedEntryOptions, agent: AgentKind): ListedModel[] {
  const { providers, keepModel, isVisible, excludeProvider, excludeModel, includePaymentRequired } = options
  // The model in use matters to its own agent alone; for the others the listing runs as if nothing
  // were kept.
  const kept = keepModel?.agent === agent ? keepModel : undefined
  const connected = connectedProvidersForAgent(providers, agent)
  const rejoined = new Set(kept ? awayProvidersOf(kept, providers, connected, agent) : [])
  // Rejoined providers are filtered in from the full list and not appended, so they keep their
  // place among the others.
  return listModels({
    providers:
      rejoined.size === 0
        ? connected
        : providers.filter((provider) => connected.includes(provider) || rejoined.has(provider)),
    agent,
    providerScope: 'as-given',
    dedupe: 'none',
    includePaymentRequired: includePaymentRequired === true,
    // A provider that came back for the model in use must not bring its other models along.
    excludeModel: (model, provider) =>
      (rejoined.has(provider) && model.id !== kept?.modelId) || excludeModel?.(model, provider, agent) === true,
    ...(isVisible ? { isVisible: (providerId, model) => isVisible(providerId, model, agent) } : {}),
    ...(excludeProvider ? { excludeProvider: (provider) => excludeProvider(provider, agent) } : {}),
    ...(kept ? { keepSelected: kept } : {}),
  })
}

/**
 * Finds the disconnected providers that have to be listed again for the model in use.
 */
function awayProvidersOf(
  { providerId, modelId }: KeptModel,
  providers: readonly RegistryProvider[],
  connected: readonly RegistryProvider[],
  agent: AgentKind,
): RegistryProvider[] {
  const offers = (provider: RegistryProvider) => getModel(provider, modelId, agent) !== undefined
  const away = providersForAgent(providers, agent).filter((provider) => !connected.includes(provider))
  // A named provider comes back without a look at its models; if it lacks the model, the listing
  // has nothing to take from it.
  if (providerId !== null) return away.filter(({ id }) => id === providerId)
  // Without a name, a connected provider that offers the model makes the others needless;
  // otherwise all that are away and offer it come back.
  return connected.some(offers) ? [] : away.filter(offers)
}

/** An entry that is worked out when somebody looks at it: of thousands in a list, most are never seen. */
class ListedEntry implements UnifiedModelEntry {
  readonly providerId: string
  readonly modelId: string
  readonly candidates: AgentKind[]
  readonly enginePreferenceId?: string
  readonly legacyEnginePreferenceId?: string
  private readonly found: Gathered
  /**
   * Kept after the first reading, so later readers get the same object, and a change to it would
   * be seen by all of them.
   */
  private knownCapabilities: UnifiedModelEntry['capabilities'] | undefined
  private knownRecommended: AgentKind | undefined

  /**
   * Sets what lookups and grouping need for every entry. The costlier fields are getters on the
   * prototype, so spreading an entry into a new object would lose them.
   */
  constructor(found: Gathered, plover: Map<string, Set<string>> | null) {
    this.found = found
    this.providerId = found.provider.id
    this.modelId = found.modelId
    this.candidates = Object.keys(found.wireIds) as AgentKind[]
    if (!plover) return
    // For the id "m/1" this gives ["plover-route","m/1"] as JSON text, which
    // displayNameOfStoredModelId can take apart again.
    this.enginePreferenceId = JSON.stringify([PLOVER_ROUTE, found.modelId])
    const key = unifiedModelKeyId(found.modelId)
    if (plover.get(key)?.size === 1) this.legacyEnginePreferenceId = key
  }

  get capabilities(): UnifiedModelEntry['capabilities'] {
    if (this.knownCapabilities) return this.knownCapabilities
    const { provider, wireIds, modelId } = this.found
    // One map serves all agents of this entry, so capabilityOf can share its work between them.
    const comparisons: Parameters<typeof capabilityOf>[3] = new Map()
    const capabilities: UnifiedModelEntry['capabilities'] = {}
    for (const agent of this.candidates) {
      const capability = capabilityOf(provider, wireIds[agent] ?? modelId, agent, comparisons)
      if (capability) capabilities[agent] = capability
    }
    this.knownCapabilities = capabilities
    return capabilities
  }
  get recommended(): AgentKind {
    // If no agent is picked, the first candidate stands in, which is the one of highest priority.
    this.knownRecommended ??=
      pickRecommendedAgent(this.found.provider, this.modelId, this.candidates) ?? (this.candidates[0] as AgentKind)
    return this.knownRecommended
  }
  get nativeAgent(): AgentKind | null {
    return nativeAgentForProviderModel(this.found.provider, this.modelId)
  }
  /**
   * The record is the one in the recommended agent's list, so name, group, icon and the rest
   * follow that agent when the lists differ.
   */
  private get model(): CatalogModel | undefined {
    const { provider, wireIds, modelId } = this.found
    return getModel(provider, wireIds[this.recommended] ?? modelId, this.recommended)
  }
  get displayName(): string {
    return this.model?.name ?? this.modelId
  }
  get description(): string | undefined {
    return this.model?.description
  }
  get group(): string | undefined {
    return this.model?.group
  }
  get sortOrder(): number | undefined {
    return this.model?.sortOrder
  }
  get icon(): string | undefined {
    return this.model?.icon
  }
  get availability(): string | undefined {
    return this.model?.availability
  }
}

/**
 * Joins entries whose names belong to one alias group. Groups are first looked up by provider and
 * model id, then the entries are collected per group, and at last each group is put where its
 * first name stood.
 */
function mergeAliases(
  entries: readonly UnifiedModelEntry[],
  { providers, aliasPreferences, keepModel }: UnifiedEntryOptions,
): UnifiedModelEntry[] {
  const groupsOf = new Map<string, Map<string, SelectionAliasGroup>>()
  for (const provider of providers) {
    const preferencesOf = (agent: AgentKind, modelId: string) => aliasPreferences?.(provider.id, agent, modelId)
    const groupOfModel = new Map<string, SelectionAliasGroup>()
    for (const group of markedSelectionAliasGroups(provider, preferencesOf))
      for (const { id } of Object.values(group.members).flat()) if (!groupOfModel.has(id)) groupOfModel.set(id, group)
    if (groupOfModel.size > 0 && !groupsOf.has(provider.id)) groupsOf.set(provider.id, groupOfModel)
  }
  // No group means no merging; the copy spares the caller from sharing the array.
  if (groupsOf.size === 0) return [...entries]

  const groupOfEntry = (entry: UnifiedModelEntry) => groupsOf.get(entry.providerId)?.get(entry.modelId)
  // Keyed by the group object itself, so all names of a group must lead to the same instance.
  const joined = new Map<SelectionAliasGroup, UnifiedModelEntry[]>()
  for (const entry of entries) {
    const group = groupOfEntry(entry)
    if (group) joined.set(group, [...(joined.get(group) ?? []), entry])
  }
  return entries.flatMap((entry) => {
    const group = groupOfEntry(entry)
    const names = group && joined.get(group)
    // A group of which just one name is listed stays a plain entry, without aliasEntries.
    if (!names || names.length < 2) return [entry]
    // The first name gives way to the merged entry and the later ones vanish: [a, b, c] with a and
    // c joined becomes [ac, b].
    return names[0] === entry ? [mergedEntry(group, names, keepModel)] : []
  })
}

function mergedEntry(
  { providerId, keyModelId }: SelectionAliasGroup,
  names: UnifiedModelEntry[],
  keepModel: KeptModel | undefined,
): UnifiedModelEntry {
  // The name equal to the group's key lends its display fields and preference ids; if it is not
  // listed, the first name does.
  const base = names.find(({ modelId }) => modelId === keyModelId) ?? (names[0] as UnifiedModelEntry)
  const capabilities: UnifiedModelEntry['capabilities'] = {}
  for (const agent of UNIFIED_AGENT_PRIORITY) {
    // Null matches no wireModelId, so without a model in use from this very provider the choice
    // falls to the next step.
    const inUse = keepModel?.agent === agent && keepModel.providerId === providerId ? keepModel.modelId : null
    const kept = names.find((name) => name.capabilities[agent]?.wireModelId === inUse)
    // The name in use comes first, so that merging does not switch a running agent to another id.
    // After it come the base and then the other names, in list order.
    const capability = (kept ?? [base, ...names].find((name) => name.capabilities[agent]))?.capabilities[agent]
    if (capability) capabilities[agent] = { ...capability }
  }
  // Picked out by name because these are getters on a listed entry; reading them works out the
  // base's details at once.
  const { displayName, description, group, sortOrder, icon, availability, recommended, nativeAgent } = base
  const { enginePreferenceId, legacyEnginePreferenceId } = base
  return {
    ...{ providerId, displayName, description, group, sortOrder, icon, availability, recommended, nativeAgent },
    ...{ enginePreferenceId, legacyEnginePreferenceId },
    modelId: keyModelId,
    candidates: UNIFIED_AGENT_PRIORITY.filter((agent) => capabilities[agent]),
    capabilities,
    aliasEntries: names,
  }
}

/**
 * Splits the entries by whether they suit the agent natively. An entry with no native agent counts
 * as native for everyone, so "compatible" holds just those that belong to another agent.
 */
export function partitionEntriesByNativeAgent(entries: readonly UnifiedModelEntry[], agent: AgentKind) {
  const isNative = ({ nativeAgent }: UnifiedModelEntry) => nativeAgent === null || nativeAgent === agent
  return { native: entries.filter(isNative), compatible: entries.filter((entry) => !isNative(entry)) }
}

/**
 * Nothing is compared beyond that split: within each half the given order stays, and sortOrder is
 * not looked at.
 */
export function sortEntriesForAgent(entries: readonly UnifiedModelEntry[], agent: AgentKind): UnifiedModelEntry[] {
  const { native, compatible } = partitionEntriesByNativeAgent(entries, agent)
  return [...native, ...compatible]
}
