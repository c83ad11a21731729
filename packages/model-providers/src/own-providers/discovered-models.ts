/*
 * Reads model lists whose servers name the same facts differently, and works out who supplies a
 * model that came through the gateway. readModelList folds the many field names into one metadata
 * shape. The source functions check text before it is kept or shown, and modelSupplierLabel runs
 * the full check again because it takes an unknown value.
 */
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { DiscoveredSource } from '../catalog-record.ts'
import { type ModelMetadata, pickModelMetadata } from '../registry/model-metadata.ts'

export interface DiscoveredModel {
  id: string
  name: string
  discoveredMetadata?: ModelMetadata
}

/**
 * Records go before names: any listed name in the first record beats a better-placed name in the
 * second. Null counts as absent, but false and 0 are answers and end the search.
 */
const firstOf = (records: PlainRecord[], names: string[]) => {
  for (const record of records) for (const name of names) if (record[name] != null) return record[name]
  return undefined
}
/**
 * Turns "8192" into 8192. Text such as "8k" stays as it is for pickModelMetadata to judge.
 */
const numberOf = (value: unknown) => (typeof value === 'string' && /^\d+$/.test(value) ? Number(value) : value)

/** The models of an OpenAI-like list, with what the usual servers say of each. */
export function readModelList(body: unknown): DiscoveredModel[] {
  // A body of any other shape reads as an empty list, so a failed request can be passed in as
  // undefined.
  const entries = isRecord(body) && Array.isArray(body.data) ? body.data : []
  return entries.flatMap((entry): DiscoveredModel[] => {
    if (!isRecord(entry) || typeof entry.id !== 'string' || !entry.id) return []
    const info = isRecord(entry.model_info) ? entry.model_info : {}
    const meta = isRecord(entry.meta) ? entry.meta : {}
    // The entry itself is asked first, then model_info, then meta.
    const all = [entry, info, meta]
    const name = firstOf(all, ['display_name', 'name'])
    const sees = firstOf(all, ['supports_vision', 'supportsImageInput', 'vision'])
    const tools = firstOf(all, ['supports_function_calling', 'supports_tools', 'trained_for_tool_use'])
    const discoveredMetadata = pickModelMetadata({
      mode: firstOf(all, ['mode']),
      name,
      contextWindow: numberOf(
        firstOf(all, ['context_window', 'context_length', 'max_input_tokens', 'max_model_len', 'n_ctx', 'n_ctx_train']),
      ),
      contextWindowMax: numberOf(firstOf(all, ['max_context_length'])),
      maxOutputTokens: numberOf(firstOf(all, ['max_output_tokens'])),
      supportsImageInput: sees,
      supportsToolCalls: tools,
    })
    return [
      {
        id: entry.id,
        name: typeof name === 'string' && name.trim() ? name : entry.id,
        ...(Object.keys(discoveredMetadata).length > 0 ? { discoveredMetadata } : {}),
      },
    ]
  })
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const CONTROL = /[\u0000-\u001f\u007f]/

/**
 * Refuses blank text and text with control characters, line breaks included. The limit counts
 * UTF-16 units, as length does.
 */
const isPlainText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= longest && !CONTROL.test(value)

export function validDiscoveredModelSource(value: unknown): value is DiscoveredSource & { providerId: string } {
  return (
    isRecord(value) &&
    value.kind === 'plover' &&
    isPlainText(value.providerId, 256) &&
    (value.label === undefined || isPlainText(value.label, 4_096)) &&
    (value.discoveredName === undefined || isPlainText(value.discoveredName, 1_024)) &&
    (value.snapshotId === undefined || isPlainText(value.snapshotId, 128))
  )
}

/** Who supplies a model that the Plover gateway lists. */
export function discoveredPloverSource(entry: unknown): DiscoveredSource | undefined {
  if (!isRecord(entry)) return undefined
  const { plover_label: label, owned_by: providerId, display_name: discoveredName } = entry
  // Label and provider are both required here, while a bad display name is merely left out.
  if (!isPlainText(label, 4_096) || !isPlainText(providerId, 256)) return undefined
  return { kind: 'plover', providerId, label, ...(isPlainText(discoveredName, 1_024) ? { discoveredName } : {}) }
}

export function modelSupplierLabel(source: unknown): string | undefined {
  if (!validDiscoveredModelSource(source)) return undefined
  const { label, discoveredName, providerId } = source
  // The label is expected to begin with the model's name: "M · North" with the name "M" gives
  // "North". Without that beginning, or with nothing after it, the provider id is shown.
  const start = `${discoveredName} · `
  const supplier = discoveredName && label?.startsWith(start) ? label.slice(start.length).trim() : ''
  return supplier || providerId
}
