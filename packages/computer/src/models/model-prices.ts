/*
 * Works out one USD price per model id from the connected providers. A model's own cost in USD is
 * taken as it is; otherwise the registry's reference price holds, with a discount where one shows.
 * Models with neither are left out.
 */
import type { CatalogModel } from 'model-providers/catalog-record'
import type { RegistryProvider } from 'model-providers/provider-registry'
import { resolveModelReferencePrice } from 'model-providers/registry/reference-prices'
import type { ModelRegistry } from 'model-providers/registry/registry-record'

export interface ModelPrice {
  inputUsdPerMtok: number
  outputUsdPerMtok: number
  costDiscount?: number
}

function priceOf(
  registry: ModelRegistry | undefined,
  providerId: string,
  { id, cost, currency, displayPricing }: CatalogModel,
): ModelPrice | null {
  if (cost && (currency ?? 'USD') === 'USD') return { inputUsdPerMtok: cost.input, outputUsdPerMtok: cost.output }
  const listed = resolveModelReferencePrice(registry, providerId, id, { currency: 'USD' })?.price
  if (!listed) return null
  const sold = displayPricing?.summary?.output?.[0]?.price
  // Listed at 10 and sold at 7 gives 1 - 7 / 10 = 0.3; sold at 10 or more gives 0, and the field
  // is left out.
  const costDiscount = sold !== undefined && sold < listed.outputPerMtok ? 1 - sold / listed.outputPerMtok : 0
  return {
    inputUsdPerMtok: listed.inputPerMtok,
    outputUsdPerMtok: listed.outputPerMtok,
    ...(costDiscount > 0 && { costDiscount }),
  }
}

/** By model. What the gateway asks for one holds before what others would. */
export function pricesOf(
  providers: readonly RegistryProvider[],
  registry: ModelRegistry | undefined,
): Record<string, ModelPrice> {
  const prices: Record<string, ModelPrice> = {}
  // Later writes win, so the gateway is sorted last; the others keep their order.
  for (const provider of providers.toSorted((a, b) => Number(a.id === 'zq') - Number(b.id === 'zq')))
    for (const model of provider.connected ? Object.values(provider.models).flatMap((models) => models ?? []) : []) {
      const price = priceOf(registry, provider.id, model)
      if (price) prices[model.id] = price
    }
  return prices
}
