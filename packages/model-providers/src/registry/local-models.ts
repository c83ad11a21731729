/*
 * Accepts an unknown value as a catalogue of local models only if all of it fits, and finds a
 * model's description in a given language. Small predicates are combined into checks of whole
 * records; parseLocalModelCatalog then adds the rules that span several entries. The casts after a
 * passed check rely on the interfaces describing the same shape, so a new field belongs in both
 * the record check and the interface. A field known to the interface alone would make
 * hasCatalogFields refuse the catalogue.
 */
import { hasOnly, isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { LOCAL_MODEL_DESCRIPTIONS } from './local-model-descriptions.ts'
import { isCalendarDay, isPlainHttpsUrl } from './value-checks.ts'

const LOCALES = ['en', 'zh-CN', 'zh-TW', 'ja', 'ko', 'es', 'fr', 'de', 'pt-PT', 'pt-BR']
const GIB = 1_073_741_824
const LARGEST_FILE = 549_755_813_888
/**
 * The runtime profile 'qwen-xhigh' is accepted only on a model whose variants all bear one of
 * these names.
 */
const XHIGH_LIBRARY_NAMES = ['qwen3.8:27b', 'qwen3.8:27b-mlx', 'qwen3.8:27b-mxfp8']
/**
 * An optional namespace, a name and a required tag: 'a/b:c' and 'b:c' pass, 'b' does not.
 */
const LIBRARY_NAME = /^(?:[a-zA-Z0-9][a-zA-Z0-9._-]*\/)?[a-zA-Z0-9][a-zA-Z0-9._-]*:[a-zA-Z0-9][a-zA-Z0-9._-]*$/

type Check = (value: unknown) => boolean

const matches =
  (pattern: RegExp): Check =>
  (value) =>
    typeof value === 'string' && pattern.test(value)
const textUpTo =
  (length: number): Check =>
  (value) =>
    typeof value === 'string' && value.trim() !== '' && value.length <= length
const integerWithin =
  (least: number, most: number): Check =>
  (value) =>
    Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
/**
 * The record check hands undefined to the check of an absent member, so a member is required
 * unless its check accepts undefined, as this wrapper does. Null is still left to the inner check.
 */
const optional =
  (check: Check): Check =>
  (value) =>
    value === undefined || check(value)
const oneOf =
  (...values: unknown[]): Check =>
  (value) =>
    values.includes(value)
const listOf =
  (check: Check, most: number, least = 0): Check =>
  (value) =>
    Array.isArray(value) && value.length >= least && value.length <= most && value.every(check)
/** A record with these members and no others. */
const record =
  (fields: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) &&
    hasOnly(value, Object.keys(fields)) &&
    Object.entries(fields).every(([name, check]) => check(Object.hasOwn(value, name) ? value[name] : undefined))
const areDistinct = (values: unknown[]) => new Set(values).size === values.length

/**
 * The pattern sets no length, so the limit of 256 is tested apart and covers namespace, name and
 * tag together.
 */
export const isLocalModelLibraryName: Check = (value) => matches(LIBRARY_NAME)(value) && String(value).length <= 256

const isLocalModelId = matches(/^[a-z0-9][a-z0-9._-]{0,63}$/)

const isGgufFile: Check = (value) => {
  if (typeof value !== 'string' || value.length > 240 || !value.endsWith('.gguf')) return false
  // Each segment has to begin with a letter or digit, which rules out '..', hidden names and empty
  // segments. The prefix test looks at the last segment only: 'sub/mmproj-a.gguf' fails,
  // 'mmproj/a.gguf' passes.
  const segments = value.split('/')
  return (
    segments.every(matches(/^[a-zA-Z0-9][a-zA-Z0-9._-]*$/)) && !/^(mmproj|mtp|dflash)[-_.]/i.test(segments.at(-1) ?? '')
  )
}

export const isLocalGgufVariant = record({
  repo: matches(/^[a-zA-Z0-9][a-zA-Z0-9._-]{0,95}\/[a-zA-Z0-9][a-zA-Z0-9._-]{0,95}$/),
  file: isGgufFile,
  quantization: matches(/^[A-Za-z0-9_]{1,24}$/),
  sizeBytes: integerWithin(1, LARGEST_FILE),
  verifiedAt: isCalendarDay,
})

const hasVariantFields = record({
  libraryName: isLocalModelLibraryName,
  sizeBytes: integerWithin(GIB, LARGEST_FILE),
  minUnifiedMemoryGb: integerWithin(4, 1_024),
  appleSiliconOnly: optional(oneOf(true, false)),
})

/**
 * Looks for 'mlx' as a separate word in the tag: 'x:27b-mlx' needs appleSiliconOnly to be true,
 * while 'x:27bmlx' does not. The field check runs first, so libraryName is known to hold a colon
 * when the tag is cut out.
 */
const isVariant: Check = (value) => {
  if (!hasVariantFields(value)) return false
  const { libraryName, appleSiliconOnly } = value as { libraryName: string; appleSiliconOnly?: boolean }
  const tag = libraryName.slice(libraryName.indexOf(':') + 1)
  return appleSiliconOnly === true || !/(^|[-_.])mlx($|[-_.])/.test(tag)
}

/**
 * At least one variant is required, while llamacpp may be absent or empty. Descriptions may use
 * only the listed locales, and any of them may be left out.
 */
const hasModelFields = record({
  id: isLocalModelId,
  modelRef: optional(textUpTo(256)),
  name: textUpTo(80),
  aliases: listOf(textUpTo(40), 16),
  variants: listOf(isVariant, 8, 1),
  descriptions: optional(record(Object.fromEntries(LOCALES.map((locale) => [locale, optional(textUpTo(500))])))),
  runtimeProfile: optional(oneOf('plain', 'qwen-xhigh')),
  evidence: optional(
    listOf(
      record({
        url: (value) => textUpTo(2_048)(value) && isPlainHttpsUrl(value),
        verifiedAt: isCalendarDay,
        status: oneOf('measured', 'estimated', 'pending'),
      }),
      8,
    ),
  ),
  llamacpp: optional(listOf(isLocalGgufVariant, 8)),
})

export interface LocalModel {
  id: string
  modelRef?: string
  name: string
  aliases: string[]
  variants: { libraryName: string; sizeBytes: number; minUnifiedMemoryGb: number; appleSiliconOnly?: boolean }[]
  descriptions?: Record<string, string>
  runtimeProfile?: 'plain' | 'qwen-xhigh'
  evidence?: { url: string; verifiedAt: string; status: string }[]
  llamacpp?: { repo: string; file: string; quantization: string; sizeBytes: number; verifiedAt: string }[]
}

export interface LocalModelCatalog {
  version: 1
  models: LocalModel[]
  featuredIds: string[]
}

const hasCatalogFields = record({
  version: oneOf(1),
  models: listOf(hasModelFields, 32),
  featuredIds: listOf(isLocalModelId, 8),
})

/** The value itself when all of it is a catalogue of models that run on people's own computers. */
export function parseLocalModelCatalog(value: unknown): LocalModelCatalog | null {
  if (!hasCatalogFields(value)) return null
  const { models, featuredIds } = value as LocalModelCatalog
  const ids = models.map((model) => model.id)
  // Library names have to be distinct across the whole catalogue, but a GGUF repo and file pair
  // only within its own model. Each featured id has to name a model of the catalogue.
  const isSound =
    areDistinct(ids) &&
    areDistinct(models.flatMap((model) => model.variants.map((variant) => variant.libraryName))) &&
    models.every(
      ({ llamacpp = [], runtimeProfile, variants }) =>
        areDistinct(llamacpp.map(({ repo, file }) => `${repo}/${file}`)) &&
        (runtimeProfile !== 'qwen-xhigh' ||
          variants.every((variant) => XHIGH_LIBRARY_NAMES.includes(variant.libraryName))),
    ) &&
    areDistinct(featuredIds) &&
    featuredIds.every((id) => ids.includes(id))
  // Returns the very object passed in, not a copy, so later changes to it show in the catalogue.
  return isSound ? (value as LocalModelCatalog) : null
}

export function localModelDescription(descriptions: PlainRecord | undefined, locale: string): string | undefined {
  // Only own members count, so a locale such as 'constructor' does not reach the prototype. Empty
  // text counts as absent and lets the next source answer.
  const textFor = (texts: PlainRecord | undefined, name: string) => {
    const text = texts && Object.hasOwn(texts, name) ? texts[name] : undefined
    return typeof text === 'string' && text ? text : undefined
  }
  const english = textFor(descriptions, 'en')
  // The English text is the key to the shared translations and has to match exactly. A model with
  // only 'Small and quick. For short questions on any computer.' gives the German sentence for
  // 'de'; for a locale found in neither place the English text comes back.
  const standard = LOCAL_MODEL_DESCRIPTIONS.find((texts) => texts.en === english)
  return textFor(descriptions, locale) ?? textFor(standard, locale) ?? english
}
