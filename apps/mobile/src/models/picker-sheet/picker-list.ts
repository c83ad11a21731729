import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import { type Clock, systemClock } from '@/lib/clock'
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

export type PickerItem =
  { kind: 'header'; key: string; source: ProviderModels | null } | { kind: 'row'; row: RowSource; separator: boolean }
export const itemKey = (item: PickerItem): string => (item.kind === 'row' ? item.row.key : item.key)

/*
 * The sheet is drawn several times while it opens, as quotas and other computers answer. What a computer offers is put
 * in order once, and so is what the list shows of each provider.
 */
const offers = new WeakMap<PickerCatalog, ProviderModels[]>()
const wholeItems = new WeakMap<ProviderModels, PickerItem[]>()

/** Its key is put together when it is asked for: most rows of a long list never are. */
class ListedRow implements RowSource {
  readonly catalog: PickerCatalog
  readonly entry: UnifiedModelEntry

  constructor(catalog: PickerCatalog, entry: UnifiedModelEntry) {
    this.catalog = catalog
    this.entry = entry
  }
  get key(): string {
    return rowKey(this.catalog, this.entry)
  }
}

/** What a computer offers, in the order of its providers. Those without a model for anybody here have no place. */
export function modelsByProvider(catalog: PickerCatalog): ProviderModels[] {
  const known = offers.get(catalog)
  if (known) return known
  const byProvider = new Map<string, RowSource[]>(catalog.providers.map(({ id }) => [id, []]))
  for (const entry of catalog.entries) byProvider.get(entry.providerId)?.push(new ListedRow(catalog, entry))
  const offered = [...byProvider].flatMap(([providerId, rows]) =>
    rows.length > 0 ? [{ id: sourceId(catalog, providerId), catalog, providerId, rows }] : [],
  )
  offers.set(catalog, offered)
  return offered
}

function itemsOf(key: string, source: ProviderModels | null, rows: readonly RowSource[]): PickerItem[] {
  if (rows.length === 0) return []
  const items = rows.map((row, index): PickerItem => ({ kind: 'row', row, separator: index > 0 }))
  return [{ kind: 'header', key: `group:${key}`, source }, ...items]
}

function allItemsOf(source: ProviderModels): PickerItem[] {
  const items = wholeItems.get(source) ?? itemsOf(source.id, source, source.rows)
  wholeItems.set(source, items)
  return items
}

/*
 * The next letter of a search mostly finds the same models: they keep their places, and the list has nothing to do.
 */
const foundItems = new WeakMap<ProviderModels, PickerItem[]>()

function foundItemsOf(source: ProviderModels, rows: readonly RowSource[]): PickerItem[] {
  const before = foundItems.get(source) ?? allItemsOf(source)
  const isSame = (row: RowSource, index: number) => {
    const item = before[index + 1]
    return item?.kind === 'row' && item.row === row
  }
  const items =
    rows.length > 0 && rows.length === before.length - 1 && rows.every(isSame)
      ? before
      : itemsOf(source.id, source, rows)
  foundItems.set(source, items)
  return items
}

/** The same list as before while its items are. */
export function steadyItems(before: readonly PickerItem[], items: readonly PickerItem[]): readonly PickerItem[] {
  return before.length === items.length && before.every((item, index) => item === items[index]) ? before : items
}

interface ListInput {
  favorites: readonly RowSource[]
  sources: readonly ProviderModels[]
  filter: string
  /** Null while nobody searches. `nameOf`: how a provider is called in the list; what people read they also look for. */
  search: { text: string; nameOf: (catalog: PickerCatalog, providerId: string) => string } | null
}

/** What the picker shows: favorites first, then this computer's models, then those from elsewhere. */
export function pickerItems({ favorites, sources, filter, search }: ListInput): PickerItem[] {
  const shown = sources.filter(({ id }) => filter === ALL_SOURCES || filter === id)
  const starred = filter === ALL_SOURCES || filter === FAVORITES ? favorites : []
  const wanted = search?.text.trim().toLocaleLowerCase()
  if (!search || !wanted) return [...itemsOf(FAVORITES, null, starred), ...shown.flatMap(allItemsOf)]
  const matching = starred.filter(({ catalog, entry }) =>
    matches(entry, wanted, search.nameOf(catalog, entry.providerId)),
  )
  const found = shown.flatMap((source) => {
    const name = search.nameOf(source.catalog, source.providerId)
    const rows = source.rows.filter(({ entry }) => matches(entry, wanted, name))
    return foundItemsOf(source, rows)
  })
  return [...itemsOf(FAVORITES, null, matching), ...found]
}

/** Every letter typed goes through all models: what can be found of each is put together once. */
const searchTexts = new WeakMap<UnifiedModelEntry, string>()

function searchTextOf(entry: UnifiedModelEntry): string {
  const known = searchTexts.get(entry)
  if (known !== undefined) return known
  const text = [entry.displayName, entry.modelId, entry.description ?? ''].join(' ').toLocaleLowerCase()
  searchTexts.set(entry, text)
  return text
}
const matches = (entry: UnifiedModelEntry, wanted: string, providerName: string): boolean =>
  `${searchTextOf(entry)} ${providerName.toLocaleLowerCase()}`.includes(wanted)

const AT_A_TIME = 50
const PAUSE_MS = 16

/** Gets ready for a search while nobody waits, a few models at a time. The result ends that. */
export function prepareSearch(sources: readonly ProviderModels[], clock: Clock = systemClock): () => void {
  const rows = sources.flatMap((source) => source.rows)
  let at = 0
  const next = () => {
    for (const { entry } of rows.slice(at, at + AT_A_TIME)) searchTextOf(entry)
    at += AT_A_TIME
    if (at < rows.length) timer = clock.setTimeout(next, PAUSE_MS)
  }
  let timer = clock.setTimeout(next, PAUSE_MS)
  return () => clock.clearTimeout(timer)
}
