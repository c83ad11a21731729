/*
 * Turns untyped provider records from a host into the shape that the pickers use, or null when a
 * record can't be used. A provider of the user's own passes a check of its outline, and models
 * that don't fit are dropped singly. A shared one goes through that same reader first, then
 * through a stricter check of its routes, and is scrubbed last. Nothing here throws by itself over
 * a bad record; callers have to handle null.
 */
import type { AgentRouting, CatalogModel, PerAgent } from 'model-providers/catalog-record'
import type { RegistryProvider } from 'model-providers/provider-registry'
import { scrubSharedProvider } from 'tamber-shared/sharing/shared-provider-scrubbing'
import { asRecord, readFlag, readList, readName, readNumber, readText, type UnknownRecord } from '@/lib/read-record'

/**
 * A shared route that names any other protocol makes its whole provider unreadable, so a new
 * protocol must be added here before shares can use it.
 */
const WIRE_PROTOCOLS = ['anthropic-messages', 'openai-responses', 'openai-chat', 'google-generative-ai']
const MODEL_TEXTS = ['description', 'icon', 'group', 'mode', 'api', 'piApi', 'recommendedAgent', 'selectionAliasKey']
const MODEL_FLAGS = ['disabled', 'supportsFastMode', 'defaultEnabled']

/** A provider as the pickers draw it, or null: one odd record of another version must not take the whole list down. */
export function readProviderRecord(value: unknown): RegistryProvider | null {
  const record = asRecord(value)
  const models = asRecord(record?.models)
  const agents = readList(record?.agents, readText)
  // An agent whose models are not an array fails the whole record, because the filter below could
  // not run on it.
  const isWhole =
    record &&
    models &&
    agents &&
    readName(record.id) &&
    readText(record.name) !== null &&
    readFlag(record.connected) !== null &&
    isFlagOrMissing(record.suspended) &&
    Object.values(models).every(Array.isArray)
  if (!isWhole) return null
  // An agent keeps its key even when no model of its list fits: { a: [good, bad], b: [bad] }
  // becomes { a: [good], b: [] }.
  const fitting = Object.entries(models).map(([agent, list]) => [agent, (list as unknown[]).filter(isModel)])
  return {
    ...record,
    auth: asRecord(record.auth) ?? { method: 'none' },
    routing: readRouting(record, agents),
    models: Object.fromEntries(fitting),
  } as unknown as RegistryProvider
}

/** Older computers don't tell how an agent reaches a provider; whoever it serves has a route all the same. */
function readRouting({ routing }: UnknownRecord, agents: readonly string[]): PerAgent<AgentRouting> {
  // Only a missing routing gives each agent an empty route. One that is present but no record
  // yields no routes at all.
  if (routing === undefined) return Object.fromEntries(agents.map((agent) => [agent, {}]))
  const routes = Object.entries(asRecord(routing) ?? {}).filter(([, route]) => asRecord(route))
  return Object.fromEntries(routes) as PerAgent<AgentRouting>
}

/** A provider of somebody else: its routes are checked too, and whose account it uses is nobody's business. */
export function readSharedProviderRecord(value: unknown): RegistryProvider | null {
  const provider = readProviderRecord(value)
  // Taken from the raw value, since readProviderRecord has already dropped routes that are no
  // records and the check below would not see them.
  const given = asRecord(value)?.routing
  const routing = given === undefined ? {} : asRecord(given)
  if (!provider || !routing || !Object.values(routing).every(isRoute)) return null
  // Empty routes come first and the given ones are laid over them: agents a and b with routing {
  // b: { disabled: true } } give { a: {}, b: { disabled: true } }.
  const routes = Object.fromEntries(provider.agents.map((agent) => [agent, {}]))
  return scrubSharedProvider({ ...provider, routing: { ...routes, ...routing } }) as RegistryProvider
}

/**
 * A context window must be above zero, so an unreadable one, counted as 0, fails the model. A
 * default effort may be absent, but one that is given must be among the efforts.
 */
function isModel(value: unknown): value is CatalogModel {
  const model = asRecord(value)
  const efforts = readList(model?.efforts, readText)
  return (
    !!model &&
    !!readName(model.id) &&
    readText(model.name) !== null &&
    (readNumber(model.contextWindow) ?? 0) > 0 &&
    !!efforts &&
    (model.defaultEffort == null || efforts.includes(model.defaultEffort as string)) &&
    MODEL_FLAGS.every((name) => isFlagOrMissing(model[name])) &&
    MODEL_TEXTS.every((name) => model[name] == null || readText(model[name]) !== null)
  )
}

function isRoute(value: unknown): boolean {
  const route = asRecord(value)
  const hasKnownProtocol = route?.wireProtocol === undefined || WIRE_PROTOCOLS.includes(route.wireProtocol as string)
  return !!route && isFlagOrMissing(route.disabled) && hasKnownProtocol
}

const isFlagOrMissing = (value: unknown): boolean => value === undefined || readFlag(value) !== null
