import type { CatalogModel, CatalogProvider } from './catalog-record.ts'
import { CHATGPT_MODEL_PREFIX, SUBSCRIPTION_DIRECT_MODEL_PREFIXES, XAI_MODEL_PREFIX } from './model-categories.ts'
import { getModel } from './provider-registry.ts'

/** One model has an id for each agent: with or without the prefix of its subscription. This part is common to all. */
export function unifiedModelKeyId(modelId: string): string {
  const prefix = SUBSCRIPTION_DIRECT_MODEL_PREFIXES.find((known) => modelId.startsWith(known))
  return prefix ? modelId.slice(prefix.length) : modelId
}

const withoutLongWindowMark = (modelId: string) => modelId.replace(/\[1m\]$/, '')

export const normalizeModelIdForClassification = (modelId: string) => withoutLongWindowMark(unifiedModelKeyId(modelId))

interface Match {
  /** With the mark of the long window, if the id has it. */
  exact?: boolean
}

export function catalogModelIdCandidates(modelId: string, stripPrefix?: string, { exact }: Match = {}): string[] {
  const key = unifiedModelKeyId(modelId)
  const candidates = [modelId, key, CHATGPT_MODEL_PREFIX + key, XAI_MODEL_PREFIX + key]
  if (!exact) candidates.push(withoutLongWindowMark(modelId))
  if (stripPrefix && modelId.startsWith(stripPrefix)) {
    const rest = modelId.slice(stripPrefix.length)
    candidates.push(rest)
    if (!exact) candidates.push(withoutLongWindowMark(rest))
  }
  return [...new Set(candidates)]
}

type Listing = Pick<CatalogProvider, 'models' | 'routing'> | null | undefined

export function findCatalogModel(
  provider: Listing,
  modelId: string,
  agent: string,
  options?: Match,
): CatalogModel | undefined {
  if (!provider?.models[agent]) return undefined
  const same = getModel(provider, modelId, agent)
  if (same) return same
  const stripPrefix = provider.routing[agent]?.modelIdRewrite?.stripPrefix
  for (const candidate of catalogModelIdCandidates(modelId, stripPrefix, options)) {
    const model = getModel(provider, candidate, agent)
    if (model) return model
  }
  return undefined
}

export const resolveWireModelId = (provider: Listing, modelId: string, agent: string): string | null =>
  findCatalogModel(provider, modelId, agent, { exact: true })?.id ?? null

/** A session's model that the provider now lists under another prefix, when only one can be meant. */
export function uniqueRenamedSessionModelId(provider: Listing, modelId: string, agent: string): string | null {
  if (!provider || getModel(provider, modelId, agent)) return null
  const key = unifiedModelKeyId(modelId)
  const renamed = (provider.models[agent] ?? []).filter(({ id }) => unifiedModelKeyId(id) === key)
  return renamed.length === 1 ? (renamed[0]?.id ?? null) : null
}
