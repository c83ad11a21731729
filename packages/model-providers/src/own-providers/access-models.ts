/*
 * Turns the models that an account may use into catalogue models grouped by agent, and dresses an
 * organisation's own provider in the same catalogue shape. organizationProvider builds the model
 * table first and takes its agents and routing from that table's keys, so the three can't
 * disagree.
 */
import { listedModel } from '../catalog/subscription-models.ts'
import type { CatalogModel, CatalogProvider, DisplayPricing } from '../catalog-record.ts'
import { pickModelMetadata } from '../registry/model-metadata.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { resolveModelMetadata } from '../registry/resolve-metadata.ts'
import { MODEL_ACCESS_AGENTS } from '../vocabulary.ts'
import type { ModelAccessEntry } from './model-access-list.ts'
import type { ByokProvider } from './organization-keys.ts'

/** The models that an account may use of a provider, as each agent knows them. */
export function accessModels(
  providerId: string,
  entries: readonly ModelAccessEntry[],
  registry: ModelRegistry | undefined,
): Record<string, CatalogModel[]> {
  const modelFor = (entry: ModelAccessEntry, agent: string): CatalogModel => {
    // What perAgent says for this agent is spread last and wins over the entry's own field of the
    // same name.
    const stated = { ...entry, ...entry.perAgent?.[agent] } as unknown as CatalogModel
    const metadata = resolveModelMetadata(registry, providerId, entry.id, { agent, own: pickModelMetadata(stated) })
    // Read from the entry and not from the merged record, so a perAgent override can't change
    // either of them.
    const { availability, displayPricing } = entry as { availability?: string; displayPricing?: DisplayPricing }
    return {
      ...listedModel(stated, metadata),
      ...(availability === undefined ? {} : { availability }),
      ...(displayPricing === undefined ? {} : { displayPricing }),
    }
  }
  return Object.fromEntries(
    MODEL_ACCESS_AGENTS.flatMap((agent) => {
      const served = entries.filter((entry) => entry.agents.includes(agent))
      // An agent without models gets no key here, which keeps it out of the provider's agents and
      // routing too.
      return served.length > 0 ? [[agent, served.map((entry) => modelFor(entry, agent))]] : []
    }),
  )
}

const catalogProtocol = (wireProtocol: unknown) =>
  wireProtocol === 'openai-completions' ? 'openai-chat' : String(wireProtocol)

/** An organisation's provider as pickers know every other. Neither its address nor its key is in it. */
export function organizationProvider(
  { id, name, models: entries }: ByokProvider,
  registry: ModelRegistry | undefined,
): CatalogProvider {
  const models = accessModels(id, entries, registry)
  const protocolOf = (agent: string) => {
    // Entries that state no protocol add nothing to the set. One distinct value is passed on; with
    // none, or two that differ, the routing leaves wireProtocol out.
    const spoken = new Set(entries.flatMap((entry) => entry.perAgent?.[agent]?.wireProtocol ?? []))
    return spoken.size === 1 ? { wireProtocol: catalogProtocol([...spoken][0]) } : {}
  }
  const agents = Object.keys(models)
  return {
    ...{ id, name, source: 'organization', auth: { method: 'managed' }, access: { kind: 'managed' }, agents, models },
    routing: Object.fromEntries(agents.map((agent) => [agent, { authStrategy: 'gateway-key', ...protocolOf(agent) }])),
  }
}
