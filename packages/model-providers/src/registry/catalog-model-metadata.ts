import type { CatalogModel } from '../catalog-record.ts'
import { type ModelMetadata, mergeModelMetadata, pickModelMetadata } from './model-metadata.ts'
import type { ResolvedMetadata } from './resolve-metadata.ts'

export function applyModelMetadata<T extends CatalogModel>(model: T, metadata: ResolvedMetadata): T {
  const { maxOutputTokens, ...fields } = pickModelMetadata(metadata)
  const applied: T = { ...model, ...fields }
  if (fields.contextWindow !== undefined) applied.contextWindowVerified = !metadata.inheritedContextWindow
  if (maxOutputTokens !== undefined) applied.maxOutput = maxOutputTokens
  if (applied.contextWindowMax !== undefined && applied.contextWindowMax < applied.contextWindow)
    delete applied.contextWindowMax
  const { efforts, defaultEffort } = applied
  if (efforts.length === 0 || (defaultEffort && !efforts.includes(defaultEffort))) applied.defaultEffort = null
  return applied
}

export function catalogModelMetadata(model: CatalogModel): ResolvedMetadata {
  const metadata: ResolvedMetadata = pickModelMetadata(model)
  if (model.contextWindowVerified === false && model.contextWindow !== undefined) metadata.inheritedContextWindow = true
  if (model.maxOutput !== undefined) metadata.maxOutputTokens = model.maxOutput
  return metadata
}

/** A model as a user keeps it: typed by hand, or found in the provider's list. */
export interface RuntimeModel extends ModelMetadata {
  id: string
  name: string
  nameExplicit?: boolean
  discoveredMetadata?: ModelMetadata
  discoveredSource?: unknown
  opaqueModelId?: boolean
  discoverySnapshotId?: string
  discoveredCost?: unknown
  supportsUltrafastMode?: boolean
  defaultEnabled?: boolean
  reasoning?: boolean
  reasoningEfforts?: string[]
  reasoningDefaultEffort?: string
}

/** The models that a list reported, joined with those that the user has. */
export function mergeDiscoveredRuntimeModels(
  existing: readonly RuntimeModel[],
  discovered: readonly Partial<RuntimeModel>[],
  disableNew = false,
): RuntimeModel[] {
  const known = new Map(existing.map((model) => [model.id, { ...model }]))
  const seen = new Set<string>()
  const added: RuntimeModel[] = []
  for (const found of discovered) {
    const { id, name } = found
    if (!id || !name || seen.has(id)) continue
    seen.add(id)
    const old = known.get(id)
    const discoveredMetadata = mergeModelMetadata(
      old?.discoveredMetadata,
      found.discoveredMetadata ?? pickModelMetadata(found),
    )
    if ((discoveredMetadata.contextWindowMax ?? Infinity) < (discoveredMetadata.contextWindow ?? 0))
      delete discoveredMetadata.contextWindowMax
    const ultrafast =
      found.supportsUltrafastMode !== undefined || old?.supportsUltrafastMode !== undefined
        ? { supportsUltrafastMode: found.supportsUltrafastMode === true }
        : {}
    const facts = {
      ...ultrafast,
      ...(found.discoverySnapshotId === undefined ? {} : { discoverySnapshotId: found.discoverySnapshotId }),
      ...(found.discoveredCost === undefined ? {} : { discoveredCost: found.discoveredCost }),
      ...(found.opaqueModelId || old?.opaqueModelId ? { opaqueModelId: true } : {}),
      ...(found.discoveredSource === undefined ? {} : { discoveredSource: found.discoveredSource }),
      discoveredMetadata,
    }
    if (!old) added.push({ id, name, ...facts, ...(disableNew ? { defaultEnabled: false } : {}) })
    else {
      if (!old.discoveredMetadata) old.nameExplicit = true
      if (found.discoveredSource === undefined) delete old.discoveredSource
      Object.assign(old, facts)
    }
  }
  return [...added, ...known.values()]
}

/** What the user's own settings of a model state. */
export function runtimeUserModelMetadata(model: RuntimeModel): ModelMetadata {
  const { name, ...stated } = pickModelMetadata(model)
  const efforts = model.reasoning === false ? [] : model.reasoningEfforts
  return pickModelMetadata({
    ...stated,
    ...(model.discoveredMetadata && !model.nameExplicit ? {} : { name }),
    ...(efforts ? { efforts } : {}),
    ...(model.reasoningDefaultEffort === undefined ? {} : { defaultEffort: model.reasoningDefaultEffort }),
  })
}
