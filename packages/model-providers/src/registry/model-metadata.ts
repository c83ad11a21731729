/*
 * Holds one check for each metadata field and builds strict validation, filtering and layered
 * merging on that table. validModelMetadata refuses a record for a single bad field, while
 * pickModelMetadata only drops that field. Merging picks from each layer first, so an invalid
 * value in a higher layer does not hide a valid one below it.
 */
import { hasOnly, isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { MODEL_ACCESS_EFFORTS, MODEL_NATIVE_APIS } from '../vocabulary.ts'
import { isPlainHttpsUrl } from './value-checks.ts'

/** What is known of one model, whoever says it: registry, provider, interface or user. */
export interface ModelMetadata {
  /**
   * Null is a value of its own here, not the same as absent: in a merge it replaces what a lower
   * layer said.
   */
  nativeApi?: string | null
  mode?: string
  modalities?: { input: string[]; output: string[] }
  officialDocs?: string
  name?: string
  description?: string
  group?: string
  contextWindow?: number
  contextWindowMax?: number
  maxOutputTokens?: number
  efforts?: string[]
  defaultEffort?: string | null
  supportsFastMode?: boolean
  supportsImageInput?: boolean
  supportsToolCalls?: boolean
  reasoningRequired?: boolean
}

const WORD = /^[a-z][a-z0-9_]{0,63}$/

const isWord = (value: unknown) => typeof value === 'string' && WORD.test(value)
const isBoolean = (value: unknown) => typeof value === 'boolean'
const isCount = (value: unknown) => Number.isSafeInteger(value) && (value as number) > 0
const textUpTo = (length: number) => (value: unknown) =>
  typeof value === 'string' && value.trim() !== '' && value.length <= length
const isDistinct = (list: unknown[]) => new Set(list).size === list.length
/**
 * An empty list passes.
 */
const isWordList = (value: unknown) =>
  Array.isArray(value) && value.length <= 16 && value.every(isWord) && isDistinct(value)

export const isEffort = (value: unknown) => (MODEL_ACCESS_EFFORTS as readonly unknown[]).includes(value)
const isNativeApi = (value: unknown) => (MODEL_NATIVE_APIS as readonly unknown[]).includes(value)

/**
 * The Record type makes the compiler demand a check for each field of ModelMetadata, and the field
 * list below follows from these keys.
 */
const FIELD_CHECKS: Record<keyof ModelMetadata, (value: unknown) => boolean> = {
  nativeApi: (value) => value === null || isNativeApi(value),
  mode: isWord,
  modalities: (value) =>
    isRecord(value) && hasOnly(value, ['input', 'output']) && isWordList(value.input) && isWordList(value.output),
  officialDocs: (value) => typeof value === 'string' && value.length <= 2_048 && isPlainHttpsUrl(value),
  name: textUpTo(256),
  description: textUpTo(2_000),
  group: textUpTo(128),
  contextWindow: isCount,
  contextWindowMax: isCount,
  maxOutputTokens: isCount,
  efforts: (value) => Array.isArray(value) && value.every(isEffort) && isDistinct(value),
  defaultEffort: (value) => value === null || isEffort(value),
  supportsFastMode: isBoolean,
  supportsImageInput: isBoolean,
  supportsToolCalls: isBoolean,
  reasoningRequired: isBoolean,
}

export const MODEL_METADATA_FIELDS = Object.keys(FIELD_CHECKS) as (keyof ModelMetadata)[]

export const isValidMetadataField = (field: keyof ModelMetadata, value: unknown) => FIELD_CHECKS[field](value)

export function validModelMetadata(value: unknown): value is ModelMetadata {
  // A field that is present but undefined is still checked, so { name: undefined } fails whereas
  // {} passes.
  return (
    isRecord(value) &&
    hasOnly(value, MODEL_METADATA_FIELDS) &&
    MODEL_METADATA_FIELDS.every((field) => !Object.hasOwn(value, field) || FIELD_CHECKS[field](value[field]))
  )
}

/** The valid fields alone; whatever else the value has is dropped. */
export function pickModelMetadata(value: unknown): ModelMetadata {
  // { name: 'a', contextWindow: 0 } gives { name: 'a' }, since a count has to be above zero. Lists
  // and objects are taken over by reference, so they are shared with the source.
  const picked: PlainRecord = {}
  if (isRecord(value))
    for (const field of MODEL_METADATA_FIELDS)
      if (Object.hasOwn(value, field) && FIELD_CHECKS[field](value[field])) picked[field] = value[field]
  return picked
}

/** Layers, lowest first. Whole values are replaced, never joined. */
export function mergeModelMetadata(...layers: unknown[]): ModelMetadata {
  // Merging { contextWindow: 8000, mode: 'chat' } with { contextWindow: 16000 } gives 16000 and
  // keeps the mode, as a layer replaces only the fields it names.
  const merged: ModelMetadata = {}
  for (const layer of layers) {
    const picked = pickModelMetadata(layer)
    // This comes before the image test, which needs the modalities gathered so far. They may be
    // shared with a lower layer, so the filter builds a new object and leaves that layer
    // unchanged.
    Object.assign(merged, picked)
    // Who says "no pictures" without naming kinds of input takes them out of what a lower layer named.
    if (picked.supportsImageInput === false && !picked.modalities && merged.modalities?.input.includes('image'))
      merged.modalities = {
        ...merged.modalities,
        input: merged.modalities.input.filter((kind) => kind !== 'image'),
      }
  }
  return merged
}
