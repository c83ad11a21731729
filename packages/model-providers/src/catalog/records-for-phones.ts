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

const modelForPhones = (model: CatalogModel): CatalogModel => ({
  ...pick(model, MODEL_FIELDS),
  // Of an interface phones read its API alone.
  ...(model.availableInterfaces ? { availableInterfaces: model.availableInterfaces.map(({ api }) => ({ api })) } : {}),
})

/** An address may end in a key as well. */
const routingForPhones = (routing: AgentRouting): AgentRouting => ({
  ...pick(routing, ROUTING_FIELDS),
  ...(routing.upstream === undefined ? {} : { upstream: routing.upstream.replace(/[?#].*$/s, '') }),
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
