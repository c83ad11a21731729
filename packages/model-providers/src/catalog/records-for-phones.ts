import { byteLength } from 'tamber-shared/reliable-frames'
import type { AgentRouting, CatalogModel, CatalogProvider } from '../catalog-record.ts'

const MODEL_FIELDS = [
  'id',
  'name',
  'contextWindow',
  'efforts',
  'defaultEffort',
  'description',
  'mode',
  'group',
  'sortOrder',
  'icon',
  'status',
  'availability',
  'disabled',
  'defaultEnabled',
  'supportsFastMode',
  'supportsUltrafastMode',
  'newSessionDefault',
  'recommendedAgent',
  'contextWindowOverride',
  'contextWindowVerified',
  'effortDisplayNames',
  'displayEfforts',
  'thinkingToggle',
  'cost',
  'currency',
  'displayPricing',
  'costDiscount',
  'nativeApi',
  'nativeApis',
  'api',
  'piApi',
  'route',
  'opaqueModelId',
  'discoveredSource',
  'codexCompatibilityWireProtocol',
  'supportsImageInput',
  'selectionAliasKey',
] as const satisfies (keyof CatalogModel)[]
const ROUTING_FIELDS = [
  'upstream',
  'authStrategy',
  'wireProtocol',
  'requestPath',
  'disabled',
  'modelIdRewrite',
] as const satisfies (keyof AgentRouting)[]

const pick = <T extends object, K extends keyof T>(record: T, fields: readonly K[]): Pick<T, K> =>
  Object.fromEntries(fields.flatMap((field) => (record[field] === undefined ? [] : [[field, record[field]]]))) as Pick<
    T,
    K
  >

/** A key may stand before the host, or at the end. */
const addressForPhones = (address: string) => address.replace(/[?#].*$/s, '').replace(/^(\w+:\/*)[^/]*@/, '$1')

const modelForPhones = (model: CatalogModel): CatalogModel => ({
  ...pick(model, MODEL_FIELDS),
  ...(model.route?.baseUrl ? { route: { ...model.route, baseUrl: addressForPhones(model.route.baseUrl) } } : {}),
  // Of an interface phones read its API alone.
  ...(model.availableInterfaces ? { availableInterfaces: model.availableInterfaces.map(({ api }) => ({ api })) } : {}),
})

const routingForPhones = (routing: AgentRouting): AgentRouting => ({
  ...pick(routing, ROUTING_FIELDS),
  ...(routing.upstream === undefined ? {} : { upstream: addressForPhones(routing.upstream) }),
})

/** The provider without what only its computer needs: the user's own headers, which often hold a key, and settings. */
export function providerForPhones<T extends CatalogProvider>(provider: T): T {
  const { native, method } = provider.auth
  return {
    ...provider,
    auth: { method, ...(native ? { native } : {}) },
    routing: Object.fromEntries(
      Object.entries(provider.routing).map(([agent, routing]) => [agent, routing && routingForPhones(routing)]),
    ),
    models: Object.fromEntries(
      Object.entries(provider.models).map(([agent, models]) => [agent, models?.map(modelForPhones)]),
    ),
  }
}

/** The longest list of models loses its second half: who has so many searches them on the computer. */
function withoutHalfOfTheLongest<T extends CatalogProvider>(providers: readonly T[]): T[] {
  const lists = providers.flatMap((provider) =>
    Object.entries(provider.models).map(([agent, models]) => ({ provider, agent, length: models?.length ?? 0 })),
  )
  const longest = lists.reduce((a, b) => (b.length > a.length ? b : a))
  return providers.map((provider) =>
    provider === longest.provider
      ? {
          ...provider,
          models: {
            ...provider.models,
            [longest.agent]: provider.models[longest.agent]?.slice(0, Math.floor(longest.length / 2)),
          },
        }
      : provider,
  )
}

/** What phones may know of the providers, and never more than their link carries. */
export function providersWithinLink<T extends CatalogProvider>(providers: readonly T[], largestBytes: number): T[] {
  let kept = providers.map(providerForPhones)
  const hasModels = () => kept.some(({ models }) => Object.values(models).some((list) => list?.length))
  while (hasModels() && byteLength(JSON.stringify(kept)) > largestBytes) kept = withoutHalfOfTheLongest(kept)
  return kept
}
