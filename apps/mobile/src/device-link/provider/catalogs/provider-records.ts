import type { OpenRecord, ProviderModel, ProviderRecord } from 'tamber-shared/records'
import { asRecord, readFlag, readList, readName, readNumber, readText } from '@/lib/read-record'
import { scrubSharedProvider } from '@/sharing/shared-provider-scrubbing'

const WIRE_PROTOCOLS = ['anthropic-messages', 'openai-responses', 'openai-chat', 'google-generative-ai']

/** A provider as the pickers draw it, or null: one odd record of another version must not take the whole list down. */
export function readProviderRecord(value: unknown): ProviderRecord | null {
  const record = asRecord(value)
  const models = asRecord(record?.models)
  const isWhole =
    record &&
    models &&
    readName(record.id) &&
    readText(record.name) !== null &&
    readList(record.agents, readText) &&
    readFlag(record.connected) !== null &&
    isFlagOrMissing(record.suspended) &&
    Object.values(models).every(Array.isArray)
  if (!isWhole) return null
  const fitting = Object.entries(models).map(([agent, list]) => [agent, (list as unknown[]).filter(isModel)])
  return { ...record, models: Object.fromEntries(fitting) } as ProviderRecord
}

/** A provider of somebody else: its routes are checked too, and whose account it uses is nobody's business. */
export function readSharedProviderRecord(value: unknown): ProviderRecord | null {
  const provider = readProviderRecord(value)
  const routing = provider?.routing === undefined ? {} : asRecord(provider.routing)
  if (!provider || !routing || !Object.values(routing).every(isRoute)) return null
  const routes = Object.fromEntries(provider.agents.map((agent) => [agent, {}]))
  return scrubSharedProvider({ ...provider, routing: { ...routes, ...routing } }) as ProviderRecord
}

function isModel(value: unknown): value is ProviderModel {
  const model = asRecord(value)
  const efforts = readList(model?.efforts, readText)
  return (
    !!model &&
    !!readName(model.id) &&
    readText(model.name) !== null &&
    (readNumber(model.contextWindow) ?? 0) > 0 &&
    !!efforts &&
    (model.defaultEffort == null || efforts.includes(model.defaultEffort as string)) &&
    [model.disabled, model.supportsFastMode, model.defaultEnabled].every(isFlagOrMissing)
  )
}

function isRoute(value: unknown): value is OpenRecord {
  const route = asRecord(value)
  const hasKnownProtocol = route?.wireProtocol === undefined || WIRE_PROTOCOLS.includes(route.wireProtocol as string)
  return !!route && isFlagOrMissing(route.disabled) && hasKnownProtocol
}

function isFlagOrMissing(value: unknown): boolean {
  return value === undefined || typeof value === 'boolean'
}
