import type { MobileModelOption } from '@/device-link/provider/catalogs/agent-capabilities'
import { i18n } from '@/i18n/i18n'
import type { PickerModel, PickerRow } from './model-picker-list'

/** What the picker's sheet shows. */
export type ModelPickerPage =
  | { kind: 'models' }
  /** Without a provider it is about a model of a computer that tells of none. */
  | { kind: 'options'; providerId: string | null; modelId: string }
  | { kind: 'permission' }

export interface OptionsTarget {
  model: PickerModel
  provider: PickerRow['provider'] | null
  displayName: string
  contextWindow: number
}

/** Back leads to the models, and from there out of the sheet. */
export const settleModelPickerSheetBack = (page: ModelPickerPage): { next: ModelPickerPage; close: boolean } =>
  page.kind === 'models' ? { next: page, close: true } : { next: { kind: 'models' }, close: false }

/** What an options page is about; null once the model has left the list. */
export function findOptionsTarget(
  page: ModelPickerPage,
  providerRows: readonly PickerRow[],
  flatOptions: readonly MobileModelOption[],
): OptionsTarget | null {
  if (page.kind !== 'options') return null
  const { providerId, modelId } = page
  if (providerId === null) {
    const option = flatOptions.find(({ id }) => id === modelId)
    if (!option) return null
    const displayName = option.label
    return { model: { ...option, displayName }, provider: null, displayName, contextWindow: 0 }
  }
  const row = providerRows.find(({ provider, model }) => provider.id === providerId && model.id === modelId)
  if (!row) return null
  const { provider, model } = row
  return { model, provider, displayName: model.displayName, contextWindow: model.contextWindow ?? 0 }
}

export function modelPickerSheetTitle(
  page: ModelPickerPage,
  providerRows: readonly PickerRow[],
  flatOptions: readonly MobileModelOption[],
): string {
  if (page.kind === 'options') return findOptionsTarget(page, providerRows, flatOptions)?.displayName ?? page.modelId
  return i18n.t(page.kind === 'permission' ? 'models.picker.permissionTitle' : 'models.picker.title')
}

export function filterFlatModelOptions(options: readonly MobileModelOption[], search: string): MobileModelOption[] {
  const wanted = search.trim().toLowerCase()
  return options.filter(({ id, label }) => [label, id].some((text) => text.toLowerCase().includes(wanted)))
}

interface FlatFallbackInput {
  /** The computer refuses to tell of its providers. */
  providersUnsupported: boolean
  loading: boolean
  providersReady: boolean
  providers: readonly unknown[]
  browsingOtherAgent: boolean
}
/** Whether the agent's own list may stand for that of the providers. */
export const canUseFlatModelFallback = (state: FlatFallbackInput): boolean =>
  state.providersUnsupported &&
  !state.loading &&
  !state.providersReady &&
  state.providers.length === 0 &&
  !state.browsingOtherAgent
