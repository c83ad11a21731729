/*
 * Reads the content that plugins supply: secret checks, routine events, model needs and routes,
 * published models, prompt fragments, context blocks, memory entries and recommended tasks. The
 * parsers share one pattern: narrow the value to a record, read the members with limits, then
 * check the list as a whole for repeated ids and total size. Most build new objects from the
 * members they know, so surplus members are dropped, though recommendations refuse them. Failure
 * is null or undefined, except for published models and recommendations, which give a reason that
 * can be shown. Two further functions pick the wording for a locale.
 */
import { CONTROL_CHARACTER } from '../plugin-channel/records.ts'
import {
  asRecord,
  matches,
  parseJson,
  readInteger,
  readList,
  readOneOf,
  readText,
  type UnknownRecord,
} from '../read-record.ts'
import { plainRecord, RESERVED_NAMES } from './tool-ui.ts'

/**
 * Recommendations may be translated into these alone. Published models do not use this list; they
 * take any tag that fits LANGUAGE_TAG.
 */
export const WISP_LOCALES = ['zh-CN', 'zh-TW', 'en', 'ja', 'ko', 'es', 'fr', 'de', 'pt-PT', 'pt-BR'] as const
export const WISP_MODEL_TARGET_TYPES = ['route']
export const WISP_PUBLISHED_MODELS_MAX = 16
/** Of all texts in one list together. */
export const WISP_CONTEXT_MAX_CHARS = 32_768
const AGENTS = ['cc', 'codex', 'pi'] as const
const IDENTIFIER = /^[a-zA-Z0-9][a-zA-Z0-9._-]{0,127}$/

/** A text that says something. */
const isSaid = (value: unknown, max: number): value is string => Boolean(readText(value, max)?.trim())
const areUnique = (names: readonly unknown[]) => new Set(names).size === names.length
/**
 * The text comes back with its outer spaces; callers that want them gone trim it themselves.
 */
const readSaid = (value: unknown, max: number) => (isSaid(value, max) ? value : null)
/** The texts of one list may not be longer than what an agent can take in beside its task. */
const fitsContext = (texts: readonly string[]) =>
  texts.reduce((sum, text) => sum + text.length, 0) <= WISP_CONTEXT_MAX_CHARS

/**
 * expiresAtFormat is found only together with expiresAtPath, though the path may come without a
 * format.
 */
export interface WispSecretCheck {
  url: string
  bodyFormat: string
  validPath: string
  validValue: boolean | string
  expiresAtPath?: string
  expiresAtFormat?: 'iso' | 'unix-ms' | 'unix-seconds'
}
/**
 * Reserved names are looked for part by part, so one in the middle of a path refuses it as well.
 */
const isDottedPath = (value: unknown): value is string =>
  matches(/^[A-Za-z0-9_-]+(?:\.[A-Za-z0-9_-]+)*$/, value) &&
  value.length <= 128 &&
  !value.split('.').some((part) => RESERVED_NAMES.includes(part))

/** How a secret can be tried at the service that it belongs to. */
export function parseWispSecretCheck(value: unknown, isAllowedHost: (host: string) => boolean): WispSecretCheck | null {
  const check = plainRecord(value)
  const address = readText(check?.url, 2_048)
  // The URL constructor throws on text it can't parse, hence the canParse test before it.
  const url = address !== null && URL.canParse(address) ? new URL(address) : null
  const isReachable =
    url?.protocol === 'https:' &&
    !url.port &&
    !url.username &&
    !url.password &&
    !url.hash &&
    isAllowedHost(url.hostname)
  const bodyFormat = readText(check?.bodyFormat, 4_096)
  // Splitting into two pieces means that {value} occurs exactly once. The template must then give
  // a JSON object with a sample put in: {"token":"{value}"} does, but without quotes around
  // {value} the result is not JSON.
  const isBody =
    bodyFormat?.split('{value}').length === 2 && plainRecord(parseJson(bodyFormat.replace('{value}', 'check-value')))
  if (!check || address === null || !isReachable || bodyFormat === null || !isBody) return null
  const { validPath, validValue, expiresAtPath } = check
  // The type is tested rather than truthiness because false is a valid expected value. A text must
  // not be empty.
  const isValue = typeof validValue === 'boolean' || (readText(validValue, 64) ?? '') !== ''
  if (!isDottedPath(validPath) || !isValue || (expiresAtPath !== undefined && !isDottedPath(expiresAtPath))) return null
  const expiresAtFormat = readOneOf(check.expiresAtFormat, ['iso', 'unix-ms', 'unix-seconds'])
  // An unknown format is refused rather than dropped, and so is a format with no path to apply it
  // to.
  if (check.expiresAtFormat !== undefined && (!expiresAtFormat || expiresAtPath === undefined)) return null
  // The address is returned as it was written, not in the form that URL would give it.
  return {
    ...{ url: address, bodyFormat, validPath, validValue: validValue as boolean | string },
    ...(expiresAtPath !== undefined && { expiresAtPath }),
    ...(expiresAtFormat && { expiresAtFormat }),
  }
}

export interface WispRoutineEvent {
  type: string
  name: string
  fields: string[]
}
/** What a plugin can tell routines of. */
export function parseWispRoutineEvents(value: unknown): { events: WispRoutineEvent[] } | null {
  const readField = (field: unknown) => (matches(IDENTIFIER, field) ? field : null)
  const events = readList(
    plainRecord(value)?.events,
    (entry): WispRoutineEvent | null => {
      const event = plainRecord(entry)
      const name = readSaid(event?.name, 200)
      const fields = readList(event?.fields, readField, 32)
      const type = event?.type
      // Field names must differ within one event; two events may share them. An empty list of
      // fields is not refused here.
      return matches(IDENTIFIER, type) && name && fields && areUnique(fields) ? { type, name, fields } : null
    },
    32,
  )
  // The type identifies an event, so a repeated one refuses the whole list, while names may
  // repeat.
  return events && events.length > 0 && areUnique(events.map(({ type }) => type)) ? { events } : null
}

export function parseWispModelsNeeds(value: unknown): { types: string[] } | null {
  const types = readList(plainRecord(value)?.types, (type) => (matches(/^[a-z][a-z0-9-]{0,31}$/, type) ? type : null))
  // An empty list is refused: a need has to name at least one type.
  return types && types.length > 0 && areUnique(types) ? { types } : null
}

export interface WispModelRoute {
  agentKind: (typeof AGENTS)[number]
  model: string
  providerId: string
  agentDeviceId?: string
  effort?: string
  fastMode?: boolean | 'ultrafast'
}
/** With what a task is to run, as a plugin proposes it. */
export function parseWispModelRoute(value: unknown): WispModelRoute | undefined {
  // Every text is trimmed before it is returned. A faulty agent, model, provider, device or speed
  // refuses the route, but an effort that can't be read is silently left out.
  const route = plainRecord(value)
  const agentKind = readOneOf(route?.agentKind, AGENTS)
  const model = readSaid(route?.model, 256)?.trim()
  const providerId = readSaid(route?.providerId, 256)?.trim()
  const agentDeviceId = readSaid(route?.agentDeviceId, 256)?.trim()
  const effort = readSaid(route?.effort, 256)?.trim()
  const { fastMode } = route ?? {}
  const isSpeed = fastMode === undefined || typeof fastMode === 'boolean' || fastMode === 'ultrafast'
  // The length is taken after trimming, so 128 characters with spaces around them still pass. A
  // device id that is present but blank refuses the route instead of being dropped, as the task
  // would otherwise lose the place it was meant for.
  const isPlace = route?.agentDeviceId === undefined || (agentDeviceId !== undefined && agentDeviceId.length <= 128)
  if (!agentKind || !model || !providerId || !isSpeed || !isPlace) return undefined
  // fastMode is compared with undefined so that an explicit false is kept.
  return {
    ...{ agentKind, model, providerId },
    ...(agentDeviceId && { agentDeviceId }),
    ...(effort && { effort }),
    ...(fastMode !== undefined && { fastMode: fastMode as boolean | 'ultrafast' }),
  }
}

interface ModelText {
  name?: string
  description?: string
}
export interface WispPublishedModel extends ModelText {
  id: string
  name: string
  locales?: Record<string, ModelText>
  target: { type: string }
}
/**
 * On success, skipped holds the ids of sound models whose kind can't be served. A single malformed
 * model fails the whole list.
 */
type PublishedModels = { ok: true; models: WispPublishedModel[]; skipped: string[] } | { ok: false; reason: string }
const LANGUAGE_TAG = /^[a-zA-Z]{2,3}(?:-[a-zA-Z0-9]{1,8}){0,3}$/
const isOptionalSaid = (value: unknown, max: number) => value === undefined || isSaid(value, max)
const textOf = ({ name, description }: UnknownRecord): ModelText => ({
  ...(name !== undefined && { name: String(name) }),
  ...(description !== undefined && { description: String(description) }),
})

/** The models that a plugin offers; those of a kind that nobody here can serve are skipped. */
export function parseWispPublishedModels(value: unknown, supportedTypes: readonly string[]): PublishedModels {
  const failure = (reason: string): PublishedModels => ({ ok: false, reason })
  const listed = plainRecord(value)?.models
  if (!Array.isArray(listed)) return failure('Expected { "models": [...] }')
  // Models that will be skipped count towards this limit too.
  if (listed.length > WISP_PUBLISHED_MODELS_MAX)
    return failure(`At most ${WISP_PUBLISHED_MODELS_MAX} models can be published`)
  const models: WispPublishedModel[] = []
  const skipped: string[] = []
  const ids = new Set<string>()
  for (const entry of listed) {
    const model = plainRecord(entry)
    const id = model?.id
    if (!model || !matches(/^[a-zA-Z0-9][a-zA-Z0-9._-]{0,63}$/, id))
      return failure('Each model needs an id of letters, digits, dots, dashes or underscores')
    if (ids.has(id)) return failure(`Duplicate model id ${id}`)
    // The id is noted before the kind is looked at, so a skipped model also blocks a later one
    // with the same id.
    ids.add(id)
    if (!isSaid(model.name, 64)) return failure(`Model ${id} needs a name of up to 64 characters`)
    if (!isOptionalSaid(model.description, 200)) return failure(`Model ${id} has a description over 200 characters`)
    const type = plainRecord(model.target)?.type
    if (typeof type !== 'string') return failure(`Model ${id} needs target.type`)
    // Undefined stands for no translations, null for something that is not a record; the two are
    // told apart below.
    const locales = model.locales === undefined ? undefined : plainRecord(model.locales)
    const texts = Object.entries(locales ?? {})
    if (locales === null || texts.length > 16) return failure(`Model ${id} has invalid locales`)
    // Finds the first bad translation, whose tag then goes into the reason. A translation may have
    // a name, a description, both or neither.
    const odd = texts.find(([tag, text]) => {
      const words = plainRecord(text)
      return (
        !LANGUAGE_TAG.test(tag) || !words || !isOptionalSaid(words.name, 64) || !isOptionalSaid(words.description, 200)
      )
    })
    if (odd) return failure(`Model ${id} has invalid text for locale ${odd[0]}`)
    // This comes after all other checks, so a model of an unsupported kind must still be well
    // formed. The kind has to be in both lists: the caller can narrow what is served but not widen
    // it.
    if (!WISP_MODEL_TARGET_TYPES.includes(type) || !supportedTypes.includes(type)) skipped.push(id)
    else
      models.push({
        ...{ id, ...textOf(model), name: model.name },
        ...(locales && {
          locales: Object.fromEntries(texts.map(([tag, text]) => [tag, textOf(asRecord(text) ?? {})])),
        }),
        target: { type },
      })
  }
  return { ok: true, models, skipped }
}

/**
 * Takes the exact locale, else the first one of the same language, else the model's own text. With
 * only "pt-BR" translated, "pt-PT" gets that text. Name and description fall back separately, so a
 * translation without a description shows the model's own beside the translated name.
 */
export function wispPublishedModelText(
  model: WispPublishedModel,
  locale: string,
): { name: string; description?: string } {
  const languageOf = (tag: string) => tag.split('-')[0]?.toLowerCase()
  const locales = model.locales ?? {}
  const near = Object.keys(locales).find((tag) => languageOf(tag) === languageOf(locale))
  // An exact match wins even when it lacks a name; the missing part then comes from the model, not
  // from a neighbouring locale.
  const text = (Object.hasOwn(locales, locale) ? locales[locale] : near && locales[near]) || {}
  const description = text.description ?? model.description
  return { name: text.name ?? model.name, ...(description !== undefined && { description }) }
}

/**
 * Turns an empty id into null, so that it fails like one that can't be read.
 */
const readId = (value: unknown) => readText(value, 128) || null
const areIdsUnique = (entries: readonly { id: string }[]) => areUnique(entries.map(({ id }) => id))

export interface WispSystemPromptFragment {
  id: string
  text: string
  order: number
  scope: 'selected-task'
  agentKinds?: string[]
}
export function parseWispSystemPromptFragments(value: unknown): WispSystemPromptFragment[] | undefined {
  const fragments = readList(
    value,
    (entry): WispSystemPromptFragment | null => {
      const fragment = plainRecord(entry)
      const id = readId(fragment?.id)
      const text = readSaid(fragment?.text, WISP_CONTEXT_MAX_CHARS)
      const order = readInteger(fragment?.order)
      // Undefined means that no agents were named and null that the list was bad. The first leaves
      // agentKinds out of the result, the second refuses the fragment.
      const kinds =
        fragment?.agentKinds === undefined
          ? undefined
          : readList(fragment.agentKinds, (kind) => readOneOf(kind, AGENTS))
      // The order is compared with null because 0 is a valid order. An empty agentKinds is refused
      // too, as it would name no agent at all.
      if (
        !id ||
        !text ||
        order === null ||
        fragment?.scope !== 'selected-task' ||
        kinds === null ||
        kinds?.length === 0
      )
        return null
      // Agents named twice are merged here rather than refused, unlike repeated ids.
      return { id, text, order, scope: 'selected-task', ...(kinds && { agentKinds: [...new Set(kinds)] }) }
    },
    32,
  )
  // The length limit holds for one text and again for the sum: two texts of 20,000 characters pass
  // singly but make 40,000 together, above 32,768.
  const isSound =
    fragments && fragments.length > 0 && areIdsUnique(fragments) && fitsContext(fragments.map(({ text }) => text))
  return isSound ? fragments : undefined
}

export function parseWispContextBlocks(value: unknown): { id: string; text: string }[] | undefined {
  const blocks = readList(
    value,
    (entry) => {
      const id = readId(asRecord(entry)?.id)
      const text = readText(asRecord(entry)?.text, WISP_CONTEXT_MAX_CHARS)
      return id && text ? { id, text } : null
    },
    32,
  )
  // An empty list is not refused here, in contrast to prompt fragments.
  return blocks && areIdsUnique(blocks) && fitsContext(blocks.map(({ text }) => text)) ? blocks : undefined
}

export interface WispMemoryEntry {
  id: string
  title: string
  content: string
  type?: 'user' | 'feedback' | 'project' | 'reference'
}
export function parseWispMemoryEntries(value: unknown): WispMemoryEntry[] | undefined {
  const entries = readList(
    value,
    (entry): WispMemoryEntry | null => {
      const memory = plainRecord(entry)
      const id = readId(memory?.id)
      const title = readText(memory?.title, 256)
      const content = readText(memory?.content, WISP_CONTEXT_MAX_CHARS)
      const type = readOneOf(memory?.type, ['user', 'feedback', 'project', 'reference'])
      // A missing type is fine, an unknown one is not.
      if (!id || !title || !content || (memory?.type !== undefined && !type)) return null
      return { id, title, content, ...(type && { type }) }
    },
    50,
  )
  // Only the contents count towards the shared limit; titles are bounded one by one.
  return entries && areIdsUnique(entries) && fitsContext(entries.map(({ content }) => content)) ? entries : undefined
}

interface TaskText {
  label: string
  prompt: string
}
export interface WispRecommendation extends TaskText {
  id: string
  locales?: Record<string, TaskText>
}
const RECOMMENDATIONS =
  'recommendations must contain at most 24 unique tasks (id, label, prompt, optional locales), within 64 KiB'
const hasOnly = (record: UnknownRecord, keys: readonly string[]) =>
  Object.keys(record).every((key) => keys.includes(key))
/**
 * Both texts are needed, in a translation as in the task itself, so a translated task never mixes
 * two languages.
 */
function readTaskText(record: UnknownRecord): TaskText | null {
  const { label, prompt } = record
  return isSaid(label, 120) && isSaid(prompt, 8_000) ? { label, prompt } : null
}

/** Tasks that a plugin proposes to begin with. */
export function validateWispRecommendations(
  value: unknown,
): { ok: true; items: WispRecommendation[] } | { ok: false; reason: string } {
  const items = readList(
    value,
    (entry): WispRecommendation | null => {
      const task = plainRecord(entry)
      const text = task && readTaskText(task)
      const id = task?.id
      if (!text || !matches(/^[a-z0-9][a-z0-9-]{0,63}$/, id) || !hasOnly(task, ['id', 'label', 'prompt', 'locales']))
        return null
      if (task.locales === undefined) return { id, ...text }
      // A locales value that is no record is replaced by a single entry "none", which is not a
      // known locale. It therefore gets null for its words and is refused by the test below,
      // instead of passing as a task without translations.
      const locales = Object.entries(plainRecord(task.locales) ?? { none: null }).map(([locale, words]) => {
        const own = plainRecord(words)
        const isKnown = readOneOf(locale, WISP_LOCALES) !== null && own !== null && hasOnly(own, ['label', 'prompt'])
        return [locale, isKnown ? readTaskText(own) : null] as const
      })
      if (locales.some(([, words]) => !words)) return null
      return { id, ...text, locales: Object.fromEntries(locales) as Record<string, TaskText> }
    },
    24,
  )
  // The size is that of the whole value as JSON in UTF-8, keys and translations included. It is
  // worked out only once the items have been read.
  const bytes = items && new TextEncoder().encode(JSON.stringify(value)).length
  return items && areIdsUnique(items) && Number(bytes) <= 65_536
    ? { ok: true, items }
    : { ok: false, reason: RECOMMENDATIONS }
}
/**
 * Takes the exact locale, then English, then the task's own words. No neighbouring locale is
 * tried: "pt-PT" does not get the text of "pt-BR". When there is no translation, spreading
 * undefined adds nothing and the original label and prompt stay.
 */
export function localizeWispRecommendation({ id, label, prompt, locales = {} }: WispRecommendation, locale: string) {
  const words = Object.hasOwn(locales, locale) ? locales[locale] : locales.en
  return { id, label, prompt, ...words }
}

/** A place in the user's library, as far as a plugin may name one. */
export const isLibraryPath = (path: string): boolean =>
  !/[\\:%?#\u007f]/.test(path) &&
  !CONTROL_CHARACTER.test(path) &&
  path.split('/').every((part) => part !== '' && part !== '.' && part !== '..')
