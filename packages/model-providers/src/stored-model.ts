import { unifiedModelKeyId } from './catalog-models.ts'
import type { UnifiedModelEntry } from './unified-entries.ts'

interface StoredIds {
  byPreferenceId: Map<string, UnifiedModelEntry>
  /** Entries with preference ids, by what an older choice would have called them. */
  byOldKey: Map<string, UnifiedModelEntry[]>
  byKey: Map<string, UnifiedModelEntry>
  merged: UnifiedModelEntry[]
}

/** Thousands of favorites look for their entry among thousands: each list is indexed when it is first asked. */
const indexes = new WeakMap<readonly UnifiedModelEntry[], Map<string, StoredIds>>()

function indexOf(entries: readonly UnifiedModelEntry[]): Map<string, StoredIds> {
  const known = indexes.get(entries)
  if (known) return known
  const index = new Map<string, StoredIds>()
  const addFirst = (map: Map<string, UnifiedModelEntry>, id: string, entry: UnifiedModelEntry) => {
    if (!map.has(id)) map.set(id, entry)
  }
  for (const entry of entries) {
    let ids = index.get(entry.providerId)
    if (!ids) {
      ids = { byPreferenceId: new Map(), byOldKey: new Map(), byKey: new Map(), merged: [] }
      index.set(entry.providerId, ids)
    }
    if (entry.enginePreferenceId !== undefined) {
      addFirst(ids.byPreferenceId, entry.enginePreferenceId, entry)
      const oldKey = unifiedModelKeyId(entry.modelId)
      ids.byOldKey.set(oldKey, [...(ids.byOldKey.get(oldKey) ?? []), entry])
    }
    addFirst(ids.byKey, entry.modelId, entry)
    if (entry.aliasEntries) ids.merged.push(entry)
  }
  indexes.set(entries, index)
  return index
}

/** An agent's own name of a model leads to its entry: what the agents' names have in common is its key. */
function entryOfWireId({ byKey }: StoredIds, wireId: string): UnifiedModelEntry | undefined {
  const entry = byKey.get(unifiedModelKeyId(wireId))
  return entry && Object.values(entry.capabilities).some(({ wireModelId }) => wireModelId === wireId)
    ? entry
    : undefined
}

/** Finds what a favorite or a remembered choice means, by whichever of the model's names it was stored. */
export function resolveStoredModelEntry(
  entries: readonly UnifiedModelEntry[],
  providerId: string,
  storedId: string,
): UnifiedModelEntry | undefined {
  const ids = indexOf(entries).get(providerId)
  if (!ids) return undefined
  const preferred = ids.byPreferenceId.get(storedId)
  if (preferred) return preferred
  const meant = ids.byOldKey.get(storedId)
  if (meant) return meant.length === 1 && meant[0]?.legacyEnginePreferenceId === storedId ? meant[0] : undefined
  return (
    ids.byKey.get(storedId) ??
    entryOfWireId(ids, storedId) ??
    ids.merged.find((entry) => resolveStoredModelEntry(entry.aliasEntries ?? [], providerId, storedId))
  )
}

export function displayNameOfStoredModelId(storedId: string): string {
  try {
    const [tag, modelId, ...rest] = JSON.parse(storedId) as unknown[]
    if (tag === 'plover-route' && typeof modelId === 'string' && modelId && rest.length === 0) return modelId
  } catch {
    // Most ids are plain names.
  }
  return storedId
}
