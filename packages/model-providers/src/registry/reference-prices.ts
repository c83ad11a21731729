/*
 * Finds the one reference price that holds for a request, either through the routes of a
 * provider's model or directly through a base model's price groups. Both ways use the same
 * selection by day, token count, variant and currency, and both give undefined rather than choose
 * between several fitting prices. The route way first settles which price list counts for a route,
 * its own or the group it names.
 */
import { findBaseModel } from './base-models.ts'
import { matchingModelRegistryRoutes } from './registry-lookup.ts'
import type { ModelRegistry, ReferencePrice, RegistryEntry, RegistryRoute } from './registry-record.ts'

export interface ReferencePriceQuery {
  /** A point in time, or a text that begins with a calendar day; today when absent. */
  at?: Date | number | string
  inputTokens?: number
  variant?: string
  currency?: string
  agent?: string
  officialOnly?: boolean
  priceGroup?: string
}

export function referencePricesForRoute(
  registry: ModelRegistry,
  entry: RegistryEntry,
  route: RegistryRoute,
  officialOnly = false,
): readonly ReferencePrice[] {
  // Before schema 5 only the route's own list counts, even with officialOnly. From 5 on an own
  // list, even an empty one, wins over the group unless officialOnly is set.
  if (registry.schemaVersion < 5 || (!officialOnly && route.referencePrices)) return route.referencePrices ?? []
  const groups = route.referencePriceGroup ? findBaseModel(registry, entry.modelRef)?.referencePriceGroups : undefined
  return groups?.find((group) => group.id === route.referencePriceGroup)?.prices ?? []
}

function dayOf(at: ReferencePriceQuery['at']): string {
  // The day is cut from the text as written, with no shift of time zone:
  // '2026-06-01T23:00:00-05:00' gives '2026-06-01'. Dates and numbers give their UTC day instead.
  if (typeof at === 'string' && /^\d{4}-\d{2}-\d{2}/.test(at)) return at.slice(0, 10)
  const moment = typeof at === 'string' || at === undefined ? new Date() : new Date(at)
  // toISOString throws on an invalid date, so such a moment falls back to today.
  return (Number.isNaN(moment.getTime()) ? new Date() : moment).toISOString().slice(0, 10)
}

/** The one price that holds for the request. Several are as good as none. */
function selectReferencePrice(prices: readonly ReferencePrice[], query: ReferencePriceQuery) {
  const day = dayOf(query.at)
  const fits = prices.filter((price) => {
    // Without a token count only bands that start at 0 fit. With bands 0 to 10 and 10 upward, a
    // count of 10 takes the second.
    const from = price.minInputTokens ?? 0
    const isInBand =
      query.inputTokens === undefined
        ? from === 0
        : from <= query.inputTokens && query.inputTokens < (price.maxInputTokens ?? Infinity)
    return (
      isInBand &&
      price.variant === (query.variant ?? 'standard') &&
      (query.currency === undefined || price.currency === query.currency) &&
      price.effectiveFrom <= day &&
      (price.effectiveUntil === undefined || day < price.effectiveUntil)
    )
  })
  // With no currency in the query, a CNY and a USD price may both fit, and the answer is then
  // undefined.
  return fits.length === 1 ? fits[0] : undefined
}

export function resolveModelReferencePrice(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
  query: ReferencePriceQuery = {},
) {
  if (!registry) return undefined
  // The first route with exactly one fitting price wins, in the order the lookup gives them; a
  // route with none or several is passed over.
  for (const { entry, route } of matchingModelRegistryRoutes(registry, providerId, modelId, query.agent)) {
    const prices = referencePricesForRoute(registry, entry, route, query.officialOnly)
    const price = selectReferencePrice(prices, query)
    if (price) return { entry, route, price, prices }
  }
  return undefined
}

export function resolveBaseModelReferencePrice(
  registry: ModelRegistry | null | undefined,
  name: string,
  query: ReferencePriceQuery = {},
) {
  const model = findBaseModel(registry, name)
  const found = (model?.referencePriceGroups ?? [])
    .filter((group) => query.priceGroup === undefined || group.id === query.priceGroup)
    .flatMap((group) => {
      const price = selectReferencePrice(group.prices, query)
      return model && price ? [{ model, group, price, prices: group.prices }] : []
    })
  // Unlike the route lookup, two groups that each give a price cancel out, unless priceGroup
  // narrows the search to one.
  return found.length === 1 ? found[0] : undefined
}
