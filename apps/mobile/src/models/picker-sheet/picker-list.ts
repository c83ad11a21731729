import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import { remoteFilterId } from '../pickers/model-row-texts'
import type { PickerCatalog } from '../unified/picker-types'
import { type RowSource, rowKey } from '../unified/rows'

/** The models of one provider on one computer. */
export interface ProviderModels {
  /** As the filter by source names it. */
  id: string
  catalog: PickerCatalog
  providerId: string
  rows: RowSource[]
}

export const ALL_SOURCES = 'all'
export const FAVORITES = 'favorites'

export const sourceId = ({ deviceId }: PickerCatalog, providerId: string): string =>
  deviceId === null ? providerId : remoteFilterId(deviceId, providerId)

/** What a computer offers, in the order of its providers. Those without a model for anybody here have no place. */
export function modelsByProvider(catalog: PickerCatalog): ProviderModels[] {
  const byProvider = new Map<string, RowSource[]>(catalog.providers.map(({ id }) => [id, []]))
  for (const entry of catalog.entries)
    byProvider.get(entry.providerId)?.push({ key: rowKey(catalog, entry), catalog, entry })
  return [...byProvider].flatMap(([providerId, rows]) =>
    rows.length > 0 ? [{ id: sourceId(catalog, providerId), catalog, providerId, rows }] : [],
  )
}

export type PickerItem =
  | { kind: 'header'; key: string; source: ProviderModels | null }
  | { kind: 'row'; key: string; row: RowSource; separator: boolean }

interface ListInput {
  favorites: readonly RowSource[]
  sources: readonly ProviderModels[]
  filter: string
  query: string
  /** How a provider is called in the list; what people read they also search for. */
  nameOf: (catalog: PickerCatalog, providerId: string) => string
}

/** What the picker shows: favorites first, then this computer's models, then those from elsewhere. */
export function pickerItems({ favorites, sources, filter, query, nameOf }: ListInput): PickerItem[] {
  const wanted = query.trim().toLocaleLowerCase()
  const shows = (id: string) => filter === ALL_SOURCES || filter === id
  const items: PickerItem[] = []
  const add = (key: string, source: ProviderModels | null, rows: readonly RowSource[]) => {
    if (rows.length === 0) return
    items.push({ kind: 'header', key: `group:${key}`, source })
    for (const [index, row] of rows.entries()) items.push({ kind: 'row', key: row.key, row, separator: index > 0 })
  }
  if (shows(FAVORITES)) {
    const matching = wanted
      ? favorites.filter(({ catalog, entry }) => matches(entry, wanted, nameOf(catalog, entry.providerId)))
      : favorites
    add(FAVORITES, null, matching)
  }
  for (const source of sources) {
    if (!shows(source.id)) continue
    if (!wanted) {
      add(source.id, source, source.rows)
      continue
    }
    const name = nameOf(source.catalog, source.providerId)
    add(
      source.id,
      source,
      source.rows.filter(({ entry }) => matches(entry, wanted, name)),
    )
  }
  return items
}

/** Every letter typed goes through all models: what can be found of each is put together once. */
const searchTexts = new WeakMap<UnifiedModelEntry, string>()

function matches(entry: UnifiedModelEntry, wanted: string, providerName: string): boolean {
  let text = searchTexts.get(entry)
  if (text === undefined) {
    text = [entry.displayName, entry.modelId, entry.description ?? ''].join(' ').toLocaleLowerCase()
    searchTexts.set(entry, text)
  }
  return `${text} ${providerName.toLocaleLowerCase()}`.includes(wanted)
}
