/*
 * Checks the list of models that an account may use and gives back either typed entries or a
 * message naming the first fault. parseListModelsResponse drives it: for each model it lifts out
 * the fields that only version 5 has, drops unknown agents, then validates what is left. The error
 * functions share one convention, null for no fault, which lets them be chained with ??. Display
 * prices stand apart: they give undefined when bad, and the model is kept.
 */
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { DisplayPricing, PriceQuote } from '../catalog-record.ts'
import {
  effortListError,
  optionalCountError,
  optionalFlagError,
  optionalNumberError,
  optionalTextError,
  otherFieldError,
} from '../registry/field-messages.ts'
import { isEffort, isValidMetadataField, MODEL_METADATA_FIELDS } from '../registry/model-metadata.ts'
import { type Checked, newSessionDefaultError, overrideError } from '../registry/registry-check.ts'
import { isTextOf } from '../registry/value-checks.ts'
import { MODEL_ACCESS_AGENTS, MODEL_ACCESS_V2_AGENTS } from '../vocabulary.ts'

export interface ModelAccessEntry extends PlainRecord {
  id: string
  agents: string[]
  newSessionDefault?: string[]
  perAgent?: Record<string, PlainRecord>
}

export interface ModelAccessList {
  schemaVersion: number
  accountTier?: 'free' | 'paid' | 'not_applicable'
  models: ModelAccessEntry[]
}

const isFilled = (value: unknown, longest: number): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= longest
/**
 * Zero is allowed; NaN and infinities are not, since Number.isFinite refuses them along with
 * anything that isn't a number.
 */
const isAmount = (value: unknown): value is number => Number.isFinite(value) && (value as number) >= 0

/**
 * Versions 1 and 2 share the older set of agents.
 */
const agentsOf = (version: number): readonly string[] => (version >= 3 ? MODEL_ACCESS_AGENTS : MODEL_ACCESS_V2_AGENTS)

/** The entry without agents that this version doesn't know. What is no text stays, for the check to refuse. */
export function sanitizeModelEntryAgents(entry: unknown, schemaVersion: number): unknown {
  // Handed on untouched so that modelEntryError can report it with its path.
  if (!isRecord(entry)) return entry
  const known = agentsOf(schemaVersion)
  const keepKnown = (list: unknown[]) => list.filter((agent) => typeof agent !== 'string' || known.includes(agent))
  // A shallow copy is enough, because the lists and the perAgent record are replaced and not
  // changed in place.
  const kept: PlainRecord = { ...entry }
  if (Array.isArray(kept.agents)) kept.agents = keepKnown(kept.agents)
  // In version 1 the list stays as it came, unknown agents included, and is left to the
  // validation.
  if (schemaVersion > 1 && Array.isArray(kept.newSessionDefault)) {
    const defaults = keepKnown(kept.newSessionDefault)
    // A list emptied by the filter is removed, as if it had never been stated. One that arrived
    // empty stays empty, so the two cases remain apart.
    if (defaults.length === 0 && kept.newSessionDefault.length > 0) delete kept.newSessionDefault
    else kept.newSessionDefault = defaults
  }
  // If no known agent is left the whole record goes, rather than staying behind empty.
  if (isRecord(kept.perAgent)) {
    const members = Object.entries(kept.perAgent).filter(([agent]) => known.includes(agent))
    if (members.length === 0) delete kept.perAgent
    else kept.perAgent = Object.fromEntries(members)
  }
  return kept
}

const TIER_COSTS = ['inputCostPerToken', 'outputCostPerToken', 'cacheReadInputTokenCost', 'cacheCreationInputTokenCost']

export function tieredPricingError(list: unknown, path: string): string | null {
  if (list === undefined) return null
  if (!Array.isArray(list)) return `${path} must be an array when present`
  for (const [at, tier] of list.entries()) {
    const tierPath = `${path}[${at}]`
    if (!isRecord(tier)) return `${tierPath} must be an object`
    const other = otherFieldError(tier, ['range', ...TIER_COSTS], tierPath)
    if (other) return other
    // A range that is no array leaves both ends undefined, which isAmount refuses. [0, 0] passes
    // because equal ends are allowed; [0, 10, 20] fails on its third member.
    const [from, to, ...rest] = Array.isArray(tier.range) ? tier.range : []
    if (!isAmount(from) || !isAmount(to) || to < from || rest.length > 0)
      return `${tierPath}.range must be an ascending pair of non-negative finite numbers`
    for (const field of TIER_COSTS) {
      const error = optionalNumberError(tier[field], `${tierPath}.${field}`, true)
      if (error) return error
    }
  }
  return null
}

/**
 * Once present, the record needs both input and output as arrays of strings, though either may be
 * empty. An unexpected field is reported before a wrong one.
 */
export function modelModalitiesError(value: unknown, path: string): string | null {
  if (value === undefined) return null
  if (!isRecord(value)) return `${path} must be an object when present`
  const fields = ['input', 'output']
  const wrong = fields.find((field) => {
    const kinds = value[field]
    return !(Array.isArray(kinds) && kinds.every((kind) => typeof kind === 'string'))
  })
  return otherFieldError(value, fields, path) ?? (wrong ? `${path}.${wrong} must be an array of strings` : null)
}

/**
 * Availability and display pricing aren't among these: they must be taken out of a version 5 entry
 * before it is checked.
 */
const ENTRY_FIELDS = [
  ...MODEL_METADATA_FIELDS,
  'id',
  'agents',
  'newSessionDefault',
  'perAgent',
  'status',
  'sortOrder',
  'defaultEnabled',
  'tieredPricing',
]

/**
 * Expects an entry whose unknown agents are already gone, since any agent outside the version's
 * set is refused here. Id and name are checked early, and later steps rely on agents being a
 * proper list.
 */
function modelEntryError(entry: unknown, path: string, version: number): string | null {
  if (!isRecord(entry)) return `${path} must be an object`
  const { id, name, agents, mode, efforts, defaultEffort, perAgent } = entry
  const other = otherFieldError(entry, ENTRY_FIELDS, path)
  if (other) return other
  if (!isTextOf(id, 256)) return `${path}.id must be a non-empty string of at most 256 characters`
  if (!isTextOf(name, 256)) return `${path}.name must be a non-empty string of at most 256 characters`
  const known = agentsOf(version)
  const areAgents =
    Array.isArray(agents) &&
    agents.every((agent) => known.includes(agent as string)) &&
    new Set(agents).size === agents.length
  // A model that makes pictures or films runs in no agent.
  const isChat = mode === undefined || mode === 'chat' || mode === 'responses'
  // An absent mode counts as chat, so an entry without one needs at least one agent. An entry with
  // another mode may have an empty list, but not a missing one.
  if (!areAgents || (isChat && agents.length === 0)) return `${path}.agents must be a unique array of supported agents`
  // Null means no fault, so ?? runs the checks in order and stops at the first message.
  const wrongField =
    optionalTextError(entry.group, `${path}.group`, 128) ??
    optionalTextError(entry.description, `${path}.description`, 2_000) ??
    optionalCountError(entry.contextWindow, `${path}.contextWindow`) ??
    optionalCountError(entry.maxOutputTokens, `${path}.maxOutputTokens`) ??
    effortListError(efforts, `${path}.efforts`) ??
    optionalNumberError(entry.sortOrder, `${path}.sortOrder`) ??
    optionalFlagError(entry.defaultEnabled, `${path}.defaultEnabled`) ??
    modelModalitiesError(entry.modalities, `${path}.modalities`) ??
    tieredPricingError(entry.tieredPricing, `${path}.tieredPricing`)
  if (wrongField) return wrongField
  // Modalities are skipped because modelModalitiesError has already checked them with a more exact
  // message.
  const invalid = MODEL_METADATA_FIELDS.find(
    (field) => field !== 'modalities' && entry[field] !== undefined && !isValidMetadataField(field, entry[field]),
  )
  if (invalid) return `${path}.${invalid} is invalid`
  // Applies only when both are stated; a default effort without a list has nothing to be compared
  // with.
  if (isEffort(defaultEffort) && Array.isArray(efforts) && !efforts.includes(defaultEffort))
    return `${path}.defaultEffort must be included in ${path}.efforts`
  if (perAgent !== undefined) {
    if (!isRecord(perAgent)) return `${path}.perAgent must be an object when present`
    for (const [agent, override] of Object.entries(perAgent)) {
      // Overrides are tied to the entry's own agents, not to the version's set: a known agent that
      // this entry doesn't serve is still refused.
      if (!agents.includes(agent)) return `${path}.perAgent.${agent} must be supported by the model entry`
      // The entry's efforts and default go along so that an override can be judged together with
      // what it inherits.
      const error = overrideError(override, `${path}.perAgent.${agent}`, {
        ...(Array.isArray(efforts) ? { baseEfforts: efforts as string[] } : {}),
        allowsNullDefault: true,
        ...(isEffort(defaultEffort) ? { inheritedDefault: defaultEffort as string } : {}),
      })
      if (error) return error
    }
  }
  return newSessionDefaultError(entry.newSessionDefault, `${path}.newSessionDefault`, new Set(agents))
}

/** The models that an account may use, or the first fault of the list. */
export function parseListModelsResponse(body: unknown): Checked<ModelAccessList> {
  const refuse = (error: string): Checked<ModelAccessList> => ({ ok: false, error })
  if (!isRecord(body)) return refuse('response must be an object')
  // The cast proves nothing; the strict comparison on the next line does. A version given as the
  // text "3" is refused there.
  const version = body.schemaVersion as number
  if (![1, 2, 3, 4, 5].includes(version)) return refuse('response.schemaVersion must be 1, 2, 3, 4, or 5')
  const hasTier = version === 5
  const other = otherFieldError(body, ['schemaVersion', 'models', ...(hasTier ? ['accountTier'] : [])], 'response')
  if (other) return refuse(other)
  if (hasTier && !['free', 'paid', 'not_applicable'].includes(body.accountTier as string))
    return refuse('response.accountTier must be free, paid, or not_applicable')
  if (!Array.isArray(body.models)) return refuse('response.models must be an array')

  // A version 5 entry follows the rules of version 4 once its two additional fields have been
  // lifted out.
  const entryVersion = Math.min(version, 4)
  const ids = new Set<unknown>()
  const models: ModelAccessEntry[] = []
  for (const [at, model] of body.models.entries()) {
    const path = `response.models[${at}]`
    let entry = model
    let more: PlainRecord = {}
    if (hasTier) {
      if (!isRecord(model)) return refuse(`${path} must be an object`)
      // The rest is what gets validated; these two are checked here and joined to the entry again
      // when it is stored.
      const { availability, displayPricing, ...rest } = model
      if (availability !== 'available' && availability !== 'requires_payment')
        return refuse(`${path}.availability must be available or requires_payment`)
      // Bad pricing is dropped without a message, unlike bad availability, which refuses the whole
      // response.
      const pricing = parseModelDisplayPricing(displayPricing)
      entry = rest
      more = { availability, ...(pricing ? { displayPricing: pricing } : {}) }
    }
    // Must come before the validation, which would otherwise refuse the response for an agent that
    // this version doesn't know.
    const kept = sanitizeModelEntryAgents(entry, entryVersion)
    // An id that isn't text skips the test for duplicates, so that modelEntryError can name the
    // real fault.
    const id = isRecord(kept) && typeof kept.id === 'string' ? kept.id : undefined
    if (id !== undefined && ids.has(id)) return refuse(`${path}.id must be unique`)
    ids.add(id)
    const error = modelEntryError(kept, path, entryVersion)
    if (error) return refuse(error)
    models.push({ ...(kept as ModelAccessEntry), ...more })
  }
  return {
    ok: true,
    value: {
      schemaVersion: version,
      ...(hasTier ? { accountTier: body.accountTier as 'free' } : {}),
      models,
    },
  }
}

/**
 * The caller says which price types it accepts, as starting_at is valid for items but not in a
 * summary. A price of 0 passes, a quantity of 0 doesn't.
 */
function readQuote(value: PlainRecord, priceTypes: string[]): PriceQuote | null {
  const { price, unit, quantity, tier, priceType } = value
  const isSound =
    isAmount(price) &&
    isFilled(unit, 128) &&
    isAmount(quantity) &&
    quantity > 0 &&
    (tier === undefined || isFilled(tier, 256)) &&
    (priceType === undefined || priceTypes.includes(priceType as string))
  if (!isSound) return null
  return {
    price,
    unit,
    quantity,
    ...(tier === undefined ? {} : { tier }),
    ...(priceType === undefined ? {} : { priceType: priceType as 'exact' }),
  }
}

const SUMMARY_KEYS = ['input', 'output', 'cacheRead', 'cacheWrite'] as const

/**
 * All or nothing: one bad quote in one list discards the whole summary, including the lists
 * already read.
 */
function readSummary(value: unknown): DisplayPricing['summary'] {
  if (!isRecord(value)) return undefined
  const summary: NonNullable<DisplayPricing['summary']> = {}
  for (const key of SUMMARY_KEYS) {
    const list = value[key]
    // An absent key is fine; a key that is present needs one to four quotes.
    if (list === undefined) continue
    if (!Array.isArray(list) || list.length === 0 || list.length > 4) return undefined
    const seen = new Set<string>()
    summary[key] = []
    for (const item of list) {
      const quote = isRecord(item) ? readQuote(item, ['exact', 'estimated']) : null
      if (!quote) return undefined
      const { component, maxPrice } = item
      // The upper end must be strictly above the price, so a range from 2 to 2 is refused.
      if (maxPrice !== undefined && !(Number.isFinite(maxPrice) && maxPrice > quote.price)) return undefined
      // Price is left out on purpose of the comparison: two quotes for the same unit, quantity and
      // tier would contradict each other. An absent tier becomes null in the JSON, so two quotes
      // without a tier collide as well.
      const identity = JSON.stringify([quote.unit, quote.quantity, quote.tier])
      if (seen.has(identity)) return undefined
      seen.add(identity)
      // A name has 1 to 32 characters and starts with a small letter. A bad one is left off and
      // the quote stays.
      const isNamed = typeof component === 'string' && /^[a-z][a-z0-9_]{0,31}$/.test(component)
      summary[key].push({
        ...quote,
        ...(isNamed ? { component } : {}),
        ...(maxPrice === undefined ? {} : { maxPrice }),
      })
    }
  }
  // A record with none of the known keys reads as no summary.
  return Object.keys(summary).length > 0 ? summary : undefined
}

/** Prices for showing; a bad record is as good as none and never costs the model. */
export function parseModelDisplayPricing(value: unknown): DisplayPricing | undefined {
  if (!isRecord(value)) return undefined
  const { items, notes } = value
  if (!Array.isArray(items) || items.length === 0 || items.length > 128) return undefined
  // Notes may be absent or empty, but a single blank or overlong one makes the next line refuse
  // the pricing.
  const areNotes = Array.isArray(notes) && notes.length <= 32 && notes.every((note) => isFilled(note, 2_048))
  if (notes !== undefined && !areNotes) return undefined
  const quotes: DisplayPricing['items'] = []
  for (const item of items) {
    const quote = isRecord(item) ? readQuote(item, ['exact', 'estimated', 'starting_at']) : null
    // One bad item discards all prices, so a partial list is never shown as if it were complete.
    if (!quote || !isFilled(item.label, 256)) return undefined
    quotes.push({ label: item.label, ...quote })
  }
  // A bad summary is the exception: it is left out and the items still stand.
  const summary = readSummary(value.summary)
  return { items: quotes, ...(summary ? { summary } : {}), ...(areNotes ? { notes: [...notes] } : {}) }
}
