/*
 * Gives a common `selectionAliasKey` to model IDs that a vendor documents as one model.
 * `projectSelectionAliases` strips old keys, picks the evidence that fits a user's provider,
 * writes the known facts and a tentative key onto the models, and keeps the key only where
 * `selectionAliasGroups` confirms the group. That function can also be called by itself, with
 * other evidence and with preferences, and so checks each record again. No step changes the
 * provider it is given, though the same object may come back when there is nothing to do.
 */
import type { CatalogModel, CatalogProvider } from '../catalog-record.ts'
import { findBaseModel } from '../registry/base-models.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { isCalendarDay, parseHttpUrl, withoutTrailingSlashes } from '../registry/value-checks.ts'
import { areOneModel, type PreferencesOf, type SelectionAliasGroup } from '../selection-aliases.ts'
import { type AgentKind, MODEL_ACCESS_AGENTS } from '../vocabulary.ts'
import { defaultWireProtocol, providerWireProtocolForApi } from '../wire-protocols.ts'

/** Ids that a vendor itself says are one model, at these of its addresses. */
export interface SelectionAliasEvidence {
  /**
   * The registry must lead every one of `modelIds` to this base model, or the record counts for
   * nothing.
   */
  baseModelId: string
  /**
   * Must be one of `modelIds`; it becomes the key that all of them share.
   */
  preferredModelId: string
  modelIds: readonly string[]
  /**
   * A model has to match one entry in address, protocol and request path together. A `requestPath`
   * left out matches only a model that has none either.
   */
  endpoints: readonly { baseUrl: string; wireProtocol: string; requestPath?: string }[]
  officialSource: string
  verifiedAt: string
}

const DEEPSEEK = 'https://api.deepseek.com'

const EVIDENCE: readonly SelectionAliasEvidence[] = [
  {
    baseModelId: 'deepseek/deepseek-v4.1-flash',
    preferredModelId: 'deepseek-flash',
    modelIds: ['deepseek-flash', 'deepseek-v4-flash'],
    endpoints: [
      { baseUrl: DEEPSEEK, wireProtocol: 'openai-chat' },
      { baseUrl: DEEPSEEK, wireProtocol: 'openai-responses' },
      { baseUrl: `${DEEPSEEK}/anthropic`, wireProtocol: 'anthropic-messages' },
    ],
    officialSource: 'https://api-docs.deepseek.com/quick_start/pricing/',
    verifiedAt: '2026-11-04',
  },
]

/**
 * Brings addresses to one form, so that a slash at the end makes no difference. Anything but
 * https, and any address with a query or fragment, gives null, which never counts as a match.
 */
function normalizedAddress(address: string | undefined): string | null {
  const url = address === undefined || /[?#]/.test(address) ? null : parseHttpUrl(address)
  return url?.protocol === 'https:' ? url.origin + withoutTrailingSlashes(url.pathname) : null
}

const namesOneModel = ({ modelIds, baseModelId }: SelectionAliasEvidence, registry: ModelRegistry) =>
  modelIds.every((id) => findBaseModel(registry, id)?.id === baseModelId)

function isAtItsVendor(
  provider: CatalogProvider,
  agent: AgentKind,
  { route, api, piApi }: CatalogModel,
  { endpoints }: SelectionAliasEvidence,
): boolean {
  const routing = provider.routing[agent]
  // With a rewrite the ID that is sent may differ from the one listed, so the listed ID proves
  // nothing about the model.
  if (!routing || routing.disabled || routing.modelIdRewrite) return false
  // What a model's own route states goes before the provider's routing, here and in the two lines
  // below.
  const address = normalizedAddress(route?.baseUrl ?? routing.upstream)
  const wireProtocol = route?.wireProtocol ?? routing.wireProtocol ?? defaultWireProtocol(agent)
  const requestPath = route?.requestPath ?? routing.requestPath
  // `piApi` counts only for `pi`, and names that aren't set are ignored. Each one that is set must
  // mean the same protocol as the route, or the model isn't taken to be at its vendor.
  const stated = [api, agent === 'pi' ? piApi : undefined].filter((name) => name !== undefined)
  return (
    address !== null &&
    stated.every((name) => providerWireProtocolForApi(name) === wireProtocol) &&
    endpoints.some(
      (endpoint) =>
        normalizedAddress(endpoint.baseUrl) === address &&
        endpoint.wireProtocol === wireProtocol &&
        endpoint.requestPath === requestPath,
    )
  )
}

const namedModels = (provider: CatalogProvider, agent: AgentKind, { modelIds }: SelectionAliasEvidence) =>
  (provider.models[agent] ?? []).filter(({ id }) => modelIds.includes(id))

export function selectionAliasGroups({
  provider,
  registry,
  preferences,
  evidence = EVIDENCE,
}: {
  provider: CatalogProvider
  registry: ModelRegistry
  preferences: PreferencesOf
  evidence?: readonly SelectionAliasEvidence[]
}): SelectionAliasGroup[] {
  // Each record yields one group or none; a record that fails doesn't affect the others.
  return evidence.flatMap((record) => {
    const { modelIds, preferredModelId } = record
    // A record needs at least two different IDs, a proper source and day, and no ID in common with
    // another record. Two records that share an ID both fall away, as neither could claim it
    // alone.
    const isSound =
      modelIds.length > 1 &&
      new Set(modelIds).size === modelIds.length &&
      modelIds.includes(preferredModelId) &&
      normalizedAddress(record.officialSource) !== null &&
      isCalendarDay(record.verifiedAt) &&
      namesOneModel(record, registry) &&
      evidence.every((other) => other === record || !other.modelIds.some((id) => modelIds.includes(id)))
    if (!isSound) return []
    const members: SelectionAliasGroup['members'] = {}
    for (const agent of MODEL_ACCESS_AGENTS) {
      const models = namedModels(provider, agent, record)
      // One model at another address drops the record for the whole provider, not just for this
      // agent. An agent without any of the IDs passes and is left out of `members`.
      if (!models.every((model) => isAtItsVendor(provider, agent, model, record))) return []
      // Sorted by ID, so the group doesn't depend on the order in which the provider lists its
      // models.
      if (models.length > 0) members[agent] = models.toSorted((a, b) => (a.id < b.id ? -1 : 1))
    }
    return areOneModel(provider, members, preferences)
      ? [{ providerId: provider.id, keyModelId: preferredModelId, members }]
      : []
  })
}

/** What a user may state of a model that the evidence would overrule. */
const OVERRULED = [
  'contextWindow',
  'maxOutputTokens',
  'mode',
  'modalities',
  'supportsImageInput',
  'reasoning',
  'reasoningDefaultEffort',
  'route',
  'api',
  'piApi',
]

/** The vendor's own list still carries its old price. */
const isOutdatedCost = (cost: CatalogModel['cost']) =>
  cost?.input === 0.14 && cost.output === 0.28 && [undefined, 0.0028].includes(cost.cacheRead) && !cost.cacheWrite

/**
 * Fills in what is known of the model. A `maxOutput` that is missing or 384,000 becomes 393,216,
 * while another value such as 8,192 stays. A cost stays unless it is the outdated one, which is
 * removed and not replaced.
 */
function projected(model: CatalogModel, preferredModelId: string): CatalogModel {
  const { cost, ...rest } = model
  return {
    ...rest,
    ...(cost && !isOutdatedCost(cost) ? { cost } : {}),
    supportsImageInput: true,
    modalities: { input: ['text', 'image'], output: ['text'] },
    maxOutput: model.maxOutput === undefined || model.maxOutput === 384_000 ? 393_216 : model.maxOutput,
    selectionAliasKey: preferredModelId,
  }
}

/**
 * Applies the change to each model of each agent and copies the objects around them. An agent
 * whose list is undefined keeps it so.
 */
const withModels = (
  provider: CatalogProvider,
  change: (model: CatalogModel, agent: AgentKind) => CatalogModel,
): CatalogProvider => ({
  ...provider,
  models: Object.fromEntries(
    Object.entries(provider.models).map(([agent, models]) => [
      agent,
      models?.map((model) => change(model, agent as AgentKind)),
    ]),
  ),
})

function withoutKey({ selectionAliasKey, ...model }: CatalogModel): CatalogModel {
  return model
}

/** Marks the ids of a user's provider that name one model, so that pickers show it once. */
export function projectSelectionAliases(
  provider: CatalogProvider,
  registry: ModelRegistry,
  { hasUserMetadata }: { hasUserMetadata?: (agent: AgentKind, model: CatalogModel) => boolean } = {},
): CatalogProvider {
  // Copies are made only if some model carries a key; otherwise the provider goes on as the same
  // object.
  const isMarked = Object.values(provider.models).some((models) => models?.some((model) => model.selectionAliasKey))
  const unmarked = isMarked ? withModels(provider, withoutKey) : provider
  // Providers from other sources lose any old keys but never gain new ones.
  if (provider.source !== 'user') return unmarked
  const evidence = EVIDENCE.filter((record) => {
    // Collects the named models over all agents, so what the user states for one agent counts
    // against the record everywhere.
    const models = MODEL_ACCESS_AGENTS.flatMap((agent) =>
      namedModels(unmarked, agent, record).map((model) => ({ agent, model })),
    )
    // At least two different IDs must be present; the same ID under two agents counts once.
    // `userModelConfig` has to exist, and a single field set by the user that the facts would
    // overrule is enough to drop the record.
    return (
      namesOneModel(record, registry) &&
      new Set(models.map(({ model }) => model.id)).size > 1 &&
      models.every(
        ({ agent, model }) =>
          isAtItsVendor(unmarked, agent, model, record) &&
          !model.contextWindowExplicit &&
          !model.nameExplicit &&
          model.userModelConfig &&
          !OVERRULED.some((field) => model.userModelConfig?.[field] !== undefined) &&
          !hasUserMetadata?.(agent, model),
      )
    )
  })
  if (evidence.length === 0) return unmarked
  // Facts go on before the groups are formed, so the models are compared as they will be shown and
  // not as they first came.
  const changed = withModels(unmarked, (model) => {
    const record = evidence.find(({ modelIds }) => modelIds.includes(model.id))
    return record ? projected(model, record.preferredModelId) : model
  })
  // Only the records that passed above are handed on, and no preference is stated for any model.
  const groups = selectionAliasGroups({ provider: changed, registry, preferences: () => undefined, evidence })
  // Models outside a confirmed group lose the tentative key, but keep the facts that were filled
  // in.
  return withModels(changed, (model, agent) =>
    groups.some(({ members }) => members[agent]?.some(({ id }) => id === model.id)) ? model : withoutKey(model),
  )
}
