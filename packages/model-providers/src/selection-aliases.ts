/*
 * Groups different ids of one provider's model, so that they can be offered as a single choice.
 * Models that carry the same alias key are collected per agent, and the group is kept only if
 * their facts and the user's preferences are compatible. Facts are compared through a canonical
 * text that leaves out presentation, with some leeway for one known pair of ids. The remaining
 * functions work on a finished group: they pick the member to use, list its targets and derive the
 * preferences that members share.
 */
import type { CatalogModel, CatalogProvider } from './catalog-record.ts'
import { isModelSelectableForNewRoute } from './model-categories.ts'
import { canonicalJson } from './registry/value-checks.ts'
import { type AgentKind, MODEL_ACCESS_AGENTS } from './vocabulary.ts'

/** What the user chose for one model of one provider and agent. */
export interface ModelPreferences {
  engine?: string
  effort?: string
  fast?: boolean | 'ultrafast'
  visible?: boolean
  /**
   * Either this or customThinking on any member is enough to break up a group, even if the members
   * agree on it.
   */
  customPrice?: boolean
  customThinking?: boolean
}

/** Ids of one provider that name the same model, as its agents list them. */
export interface SelectionAliasGroup {
  providerId: string
  /**
   * Must also be the id of at least one member, under whichever agent, or no group is formed from
   * the marks.
   */
  keyModelId: string
  members: Partial<Record<AgentKind, CatalogModel[]>>
}

export type PreferencesOf = (agent: AgentKind, modelId: string) => ModelPreferences | undefined

/** Fields in which two names of one model may differ. */
const PRESENTATION: readonly string[] = [
  'id',
  'name',
  'description',
  'group',
  'sortOrder',
  'icon',
  'discoveredMetadata',
  'userModelConfig',
]
const UNSTATED_CONFIG: readonly string[] = ['id', 'name', 'discoveredMetadata', 'discoveredCost']

const without = (record: object, names: readonly string[]) =>
  Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name)))

/** The two names of this model are reported with slightly different figures. */
const FLASH_KEY = 'deepseek-flash'
const FLASH_IDS = [FLASH_KEY, 'deepseek-v4-flash']
/**
 * Each row holds input, output and cache read price, in the order in which flashCost compares
 * them.
 */
const FLASH_PRICES = [
  [0.3, 1.2, 0.006],
  [0.15, 0.6, 0.003],
]

/**
 * Gives the cost of the key model only if it is in USD, has no cache write price and equals one of
 * the known rows. Otherwise it is undefined, and a missing cost stays a difference between the two
 * names.
 */
function flashCost(models: readonly CatalogModel[]): CatalogModel['cost'] {
  const flash = models.find((model) => model.id === FLASH_KEY && model.selectionAliasKey === FLASH_KEY)
  if (!flash?.cost || (flash.currency ?? 'USD') !== 'USD' || flash.cost.cacheWrite) return undefined
  const { input, output, cacheRead } = flash.cost
  return FLASH_PRICES.some((prices) => prices[0] === input && prices[1] === output && prices[2] === cacheRead)
    ? flash.cost
    : undefined
}

/**
 * Two models count as one when these texts are equal. The whole list is needed because a model
 * without a cost may borrow that of the key model beside it.
 */
function signature(model: CatalogModel, models: readonly CatalogModel[]): string {
  const facts: Partial<CatalogModel> = without(model, PRESENTATION)
  if (model.selectionAliasKey === FLASH_KEY && FLASH_IDS.includes(model.id)) {
    // 1_048_576 and 1_000_000 are read as the same window, unless the window was stated
    // explicitly.
    if (!model.contextWindowExplicit && [1_000_000, 1_048_576].includes(model.contextWindow))
      facts.contextWindow = 1_000_000
    const cost = model.id !== FLASH_KEY && !model.cost ? flashCost(models) : undefined
    if (cost) facts.cost = cost
  }
  const explicit = model.userModelConfig && without(model.userModelConfig, UNSTATED_CONFIG)
  // Names normally don't count, but an explicit one does: it differs from another explicit name
  // and also from a name that isn't explicit.
  return canonicalJson([facts, explicit ?? null, model.nameExplicit ? model.name : null])
}

const areCompatible = (models: readonly CatalogModel[]) =>
  new Set(models.map((model) => signature(model, models))).size <= 1

/**
 * Undefined is no opinion: low beside undefined doesn't differ, low beside high does.
 */
const differ = (values: readonly unknown[]) => new Set(values.filter((value) => value !== undefined)).size > 1

const doConflict = (preferences: readonly ModelPreferences[]) =>
  preferences.some(({ customPrice, customThinking }) => customPrice || customThinking) ||
  (['engine', 'effort', 'fast', 'visible'] as const).some((field) => differ(preferences.map((own) => own[field])))

/**
 * A preference that is unset, or fast mode switched off, asks nothing of the model.
 */
const fits = ({ effort, fast }: ModelPreferences, model: CatalogModel) =>
  (effort === undefined || model.efforts.includes(effort)) &&
  (fast !== true || model.supportsFastMode === true) &&
  (fast !== 'ultrafast' || model.supportsUltrafastMode === true)

/**
 * Groups of the models that the computer marked as one. A group holds only while its members agree in every fact and
 * nobody prefers different things for them.
 */
export function markedSelectionAliasGroups(
  provider: CatalogProvider,
  preferencesOf: PreferencesOf,
): SelectionAliasGroup[] {
  // A map keeps the order of insertion, so groups come out in the order in which their keys first
  // appear, agent by agent.
  const byKey = new Map<string, SelectionAliasGroup['members']>()
  for (const agent of MODEL_ACCESS_AGENTS)
    for (const model of provider.models[agent] ?? []) {
      if (!model.selectionAliasKey) continue
      const members = byKey.get(model.selectionAliasKey) ?? {}
      byKey.set(model.selectionAliasKey, members)
      const list = members[agent]
      if (list) list.push(model)
      else members[agent] = [model]
    }
  return [...byKey].flatMap(([keyModelId, members]) => {
    const hasKey = Object.values(members).some((models) => models.some(({ id }) => id === keyModelId))
    return hasKey && areOneModel(provider, members, preferencesOf)
      ? [{ providerId: provider.id, keyModelId, members }]
      : []
  })
}

/** Whether these are several names of one model, for which nobody prefers different things. */
export function areOneModel(
  provider: CatalogProvider,
  members: SelectionAliasGroup['members'],
  preferencesOf: PreferencesOf,
): boolean {
  // Gathered across the agents, since the engine must agree in the whole group, while effort,
  // speed and visibility are compared only within one agent.
  const engines: (string | undefined)[] = []
  const ids = new Set<string>()
  for (const [agent, models] of Object.entries(members) as [AgentKind, CatalogModel[]][]) {
    const preferences = models.map((model) => preferencesOf(agent, model.id) ?? {})
    // Each preference is tested against every model of the agent, not just its own, because in a
    // group a choice made for one name applies to the others. An id listed twice for one agent
    // also rules the group out.
    const isSound =
      provider.agents.includes(agent) &&
      new Set(models.map((model) => model.id)).size === models.length &&
      !doConflict(preferences) &&
      preferences.every((preference) => models.every((model) => fits(preference, model))) &&
      areCompatible(models)
    if (!isSound) return false
    for (const model of models) ids.add(model.id)
    engines.push(...preferences.map(({ engine }) => engine))
  }
  // An engine that the user chose must be one of the group's agents, with cc standing for
  // claude-code; otherwise the choice would lead out of the group.
  const hasMember = (engine: string | undefined) =>
    engine === undefined || Object.hasOwn(members, engine === 'cc' ? 'claude-code' : engine)
  // The ids are counted over all agents: two agents that list the same single id make no group,
  // but two agents with one different id each can.
  return ids.size > 1 && !differ(engines) && engines.every(hasMember)
}

/**
 * A given id is returned even if it is hidden or can't be selected. Without one, the key model is
 * preferred among those on offer, then the first in the list; undefined means that the agent has
 * nothing to offer.
 */
export function selectionAliasMember(
  { keyModelId, members }: SelectionAliasGroup,
  agent: AgentKind,
  modelId?: string,
  isVisible: (model: CatalogModel) => boolean = (model) => model.defaultEnabled !== false,
): CatalogModel | undefined {
  const own = members[agent] ?? []
  if (modelId !== undefined) return own.find(({ id }) => id === modelId)
  const offered = own.filter((model) => isVisible(model) && isModelSelectableForNewRoute(model, { userProvider: true }))
  return offered.find(({ id }) => id === keyModelId) ?? offered[0]
}

/**
 * Follows the order of the agent vocabulary, not that in which members were added.
 */
export const selectionAliasTargets = (
  { members }: SelectionAliasGroup,
  only?: AgentKind,
): { agent: AgentKind; modelId: string }[] =>
  MODEL_ACCESS_AGENTS.filter((agent) => only === undefined || agent === only).flatMap((agent) =>
    (members[agent] ?? []).map(({ id }) => ({ agent, modelId: id })),
  )

/** What the group's members inherit from those of them that the user has set. */
export function inheritSelectionAliasPreferences(
  list: readonly { modelId: string; preferences: ModelPreferences }[],
): { preferences: Pick<ModelPreferences, 'engine' | 'effort' | 'fast'>; sourceModelIds: string[] } | undefined {
  // Undefined means that the members conflict; if none of them has set anything, the result is an
  // empty record with no sources.
  if (doConflict(list.map(({ preferences }) => preferences))) return undefined
  const preferences: Pick<ModelPreferences, 'engine' | 'effort' | 'fast'> = {}
  const sources = new Set<string>()
  for (const { modelId, preferences: own } of list)
    for (const field of ['engine', 'effort', 'fast'] as const)
      if (own[field] !== undefined) {
        // Members that set the same field have the same value at this point, so overwriting
        // changes nothing, and each of them is named as a source.
        Object.assign(preferences, { [field]: own[field] })
        sources.add(modelId)
      }
  // Sorted so that the order of the input doesn't show in the result.
  return { preferences, sourceModelIds: [...sources].sort() }
}
