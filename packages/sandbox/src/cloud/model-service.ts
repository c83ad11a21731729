/*
 * Serves a model catalogue, the gateway's model list and an organisation's own provider with its
 * keys. The catalogue goes to anyone who asks; the other answers need the credential that
 * `credentialOf` derives for an account. The functions returned beside the routes change what is
 * served: `publish` adds a model, `setTrouble` makes the catalogue misbehave in a chosen way, and
 * `revokeKeys` turns an organisation's keys into an error. These changes live in variables of the
 * closure and are lost when the service is created anew.
 */
import { Readable } from 'node:stream'
import { setTimeout } from 'node:timers/promises'
import { BUILTIN_PROVIDERS, BUNDLED_CATALOG } from 'model-providers/catalog/built-in-catalog'
import { CATALOG_API_PATH, CATALOG_CFG_PATH } from 'model-providers/catalog/load-catalog'
import { BYOK_CREDENTIALS_PATH, BYOK_PROVIDERS_PATH } from 'model-providers/own-providers/organization-keys'
import { BUILT_IN_REGISTRY } from 'model-providers/registry/built-in-registry'
import type { ModelRegistry } from 'model-providers/registry/registry-record'
import { MODEL_ACCESS_MODELS_PATH } from 'model-providers/vocabulary'
import { json, notFound, Refusal, Reply } from '../server/reply.ts'
import type { RequestContext, Routes } from '../server/router.ts'
import type { Accounts } from './sign-in/accounts.ts'

/** What is wrong with the catalogue that is served now. */
export const CATALOG_TROUBLES = ['older', 'damaged', 'huge', 'endless', 'silent'] as const
export type CatalogTrouble = (typeof CATALOG_TROUBLES)[number]

/** A model of the OpenAI subscription that nobody has heard of yet. */
export interface NewModel {
  id: string
  name: string
}

/**
 * 200 MiB, sent as 3,200 pieces of 64 KiB.
 */
const HUGE_BYTES = 200 * 1_048_576
/**
 * One buffer used again for every piece. Spaces are valid white space in JSON, so the text does
 * not look wrong from its first bytes on.
 */
const PIECE = Buffer.alloc(65_536, ' ')
const DRIP_MS = 100

const perMillion = (price: number) => ({ price, unit: 'token', quantity: 1_000_000 })
/**
 * Builds one entry of the gateway list; prices are per million tokens and appear both as labelled
 * items and in the summary. `more` is spread after the defaults, so `availability:
 * 'requires_payment'` replaces 'available'.
 */
const gatewayModel = (id: string, name: string, agents: string[], input: number, output: number, more = {}) => ({
  ...{ id, name, agents, availability: 'available', ...more },
  displayPricing: {
    items: [
      { label: 'Input', ...perMillion(input) },
      { label: 'Output', ...perMillion(output) },
    ],
    summary: { input: [perMillion(input)], output: [perMillion(output)] },
  },
})
/** Zephyr 2 is sold below its list price. */
const GATEWAY_LIST = {
  schemaVersion: 5,
  accountTier: 'paid',
  models: [
    gatewayModel('zephyr-2', 'Zephyr 2', ['claude-code', 'pi'], 1.5, 6, { newSessionDefault: ['pi'] }),
    gatewayModel('codex/gpt-6-mini', 'GPT-6 Mini', ['codex'], 0.4, 1.6),
    gatewayModel('zephyr-2-max', 'Zephyr 2 Max', ['claude-code'], 8, 40, { availability: 'requires_payment' }),
  ],
}

const OBSERVATORY_PROVIDER = 'byok-observatory'
const OBSERVATORY_MODELS = [
  {
    ...{ id: `${OBSERVATORY_PROVIDER}/starfinder-2`, name: 'Starfinder 2', agents: ['claude-code', 'pi'] },
    ...{ contextWindow: 300_000, efforts: ['low', 'high'], defaultEffort: 'high' },
    perAgent: {
      'claude-code': { wireProtocol: 'anthropic-messages' },
      pi: { wireProtocol: 'anthropic-messages' },
    },
  },
]

/** The catalogue of models, and what each account may use of them. Computers ask for both; phones never do. */
export function createModelService(accounts: Accounts, deriveSecret: (text: string) => string) {
  // Replaced as a whole by `publish`, never changed in place, because its first value is an object
  // imported from another module.
  let registry: ModelRegistry = BUILT_IN_REGISTRY
  // Null means the catalogue is served properly.
  let trouble: CatalogTrouble | null = null
  const revoked = new Set<string>()

  // Built anew for each request, so a published model shows in the next answer.
  const catalogText = () =>
    JSON.stringify({ version: BUNDLED_CATALOG.version, providers: BUILTIN_PROVIDERS, modelRegistry: registry })

  function serveCatalog(): Reply | Promise<never> {
    const headers = { 'content-type': 'application/json' }
    switch (trouble) {
      case 'older':
        // The content stays the same; only `updatedAt` moves back to 2020.
        return json({ ...JSON.parse(catalogText()), modelRegistry: { ...registry, updatedAt: '2020-01-01T00:00:00Z' } })
      case 'damaged':
        // Without its last 100 characters the text is no longer valid JSON, although the status is
        // still 200.
        return new Reply(200, catalogText().slice(0, -100), headers)
      case 'huge':
        return new Reply(200, Readable.from(blanks(HUGE_BYTES)), headers)
      case 'endless':
        // Sends a single space every 100 ms and never ends, so a limit on silence between bytes
        // would not stop it.
        return new Reply(200, Readable.from(blanks(Number.POSITIVE_INFINITY, DRIP_MS)), headers)
      case 'silent':
        // A promise that never settles: the request is taken, but no answer comes from this
        // handler.
        return new Promise<never>(() => {})
      default:
        return new Reply(200, catalogText(), headers)
    }
  }

  // Derived from the account id, so nothing needs to be stored, and the same account gets the same
  // credential each time.
  const credentialOf = (accountId: string) => `Bearer ${accountId}.${deriveSecret(`computers of ${accountId}`)}`
  function callingAccount({ headers: { authorization } }: RequestContext) {
    // The greedy group runs to the last dot, so an account id may itself contain dots: "Bearer
    // a.b.c" gives 'a.b'. The derived secret must therefore contain none. The id is only a claim
    // until the whole header equals the credential computed for it.
    const accountId = /^Bearer (.+)\.[^.]+$/.exec(authorization ?? '')?.[1]
    const account =
      accountId !== undefined && credentialOf(accountId) === authorization ? accounts.membership(accountId) : null
    if (!account) throw new Refusal(401, 'UNAUTHENTICATED', 'Sign in first')
    return account
  }
  function callingOrganisation(request: RequestContext): string {
    // The account is checked first, so a caller without a valid credential gets 401 and not the
    // 404 below.
    const { orgId } = callingAccount(request)
    if (orgId !== 'org-aurora') throw notFound('This account has no models of an organisation')
    return orgId
  }
  // The shared constants may carry a query, but a route is declared by its path: "/models?x=1"
  // becomes "/models".
  const pathOf = (address: string) => address.split('?')[0]

  const routes: Routes = {
    [`GET ${pathOf(CATALOG_API_PATH)}`]: serveCatalog,
    [`GET ${CATALOG_CFG_PATH}`]: serveCatalog,
    // `callingAccount` throws for strangers; for everyone else the `&&` passes on the same list,
    // whichever account asks.
    [`GET ${MODEL_ACCESS_MODELS_PATH}`]: (request) => callingAccount(request) && GATEWAY_LIST,
    [`GET ${pathOf(BYOK_PROVIDERS_PATH)}`]: (request) => ({
      ...{ schemaVersion: 1, organizationId: callingOrganisation(request), revision: '1' },
      providers: [
        { id: OBSERVATORY_PROVIDER, name: 'Aurora Observatory', connectionRevision: 1, models: OBSERVATORY_MODELS },
      ],
    }),
    [`GET ${pathOf(BYOK_CREDENTIALS_PATH)}`]: (request) => {
      const organizationId = callingOrganisation(request)
      // Revoked keys do not make the request fail. The answer keeps its form, and the entry of the
      // provider carries an error code in place of endpoint and key.
      const state = revoked.has(organizationId)
        ? { status: 'error', code: 'REVOKED' }
        : {
            status: 'ready',
            endpoint: 'https://models.aurora.example/v1',
            apiKey: deriveSecret(`models of ${organizationId}`),
          }
      const credentials = [{ providerId: OBSERVATORY_PROVIDER, connectionRevision: 1, ...state }]
      return { schemaVersion: 1, organizationId, credentials }
    },
  }

  return {
    routes,
    /** By it the computers of an account name themselves. */
    credentialOf,
    publish({ id, name }: NewModel): void {
      // Publishing also ends any trouble; otherwise the new model might not reach the clients.
      trouble = null
      const route = { providerId: 'openai', modelId: id, agents: ['codex'] }
      // The time moves one minute on from the previous catalogue, not to the present. Each
      // publication is thus newer than the one before, even when two follow within the same
      // millisecond.
      registry = {
        ...registry,
        updatedAt: new Date(Date.parse(registry.updatedAt) + 60_000).toISOString(),
        models: [...registry.models, { id, name, status: 'active', contextWindow: 400_000, routes: [route] }],
      }
    },
    setTrouble(next: CatalogTrouble): void {
      // Lasts until another trouble is set or a model is published.
      trouble = next
    },
    revokeKeys: (organizationId: string) => void revoked.add(organizationId),
  }
}
export type ModelService = ReturnType<typeof createModelService>

async function* blanks(bytes: number, everyMs = 0): AsyncGenerator<Uint8Array> {
  // Counts in whole pieces, so a total that is not a multiple of 64 KiB is rounded up. A generator
  // makes the next piece only when the stream asks, so even the huge answer is not held in memory
  // at once. With a delay just one byte goes out per turn, which suits the endless case, where the
  // count does not matter.
  for (let sent = 0; sent < bytes; sent += PIECE.length) {
    yield everyMs > 0 ? PIECE.subarray(0, 1) : PIECE
    if (everyMs > 0) await setTimeout(everyMs)
  }
}
