import { isRecord } from 'tamber-shared/is-record'
import type { CatalogModel, PerAgent } from './catalog-record.ts'
import { parseHttpUrl, withoutTrailingSlashes } from './registry/value-checks.ts'
import { CATALOG_WIRE_PROTOCOLS } from './vocabulary.ts'

export { sourceProviderForPreset } from './vocabulary.ts'

/** A model's own address must lie on the origin of its agent's upstream, or keys would travel elsewhere. */
export function isValidModelRoute(upstream: unknown, route: unknown): boolean {
  if (!isRecord(route) || typeof route.baseUrl !== 'string' || route.baseUrl.trim() === '') return false
  if (!(CATALOG_WIRE_PROTOCOLS as readonly unknown[]).includes(route.wireProtocol)) return false
  const own = parseHttpUrl(route.baseUrl)
  return (
    own !== null &&
    parseHttpUrl(upstream)?.origin === own.origin &&
    (route.requestPath === undefined || isProviderRequestPath(route.requestPath))
  )
}

/** The provider, its models' windows counted as stated where nothing says otherwise. */
export function withVerifiedStaticWindows<T extends { models: PerAgent<CatalogModel[]> }>(provider: T): T {
  const lacksIt = (model: CatalogModel) => model.contextWindowVerified === undefined
  const lists = Object.entries(provider.models)
  if (!lists.some(([, models]) => models?.some(lacksIt))) return provider
  return {
    ...provider,
    models: Object.fromEntries(
      lists.map(([agent, models]) => [
        agent,
        models?.map((model) => (lacksIt(model) ? { ...model, contextWindowVerified: true } : model)),
      ]),
    ),
  }
}

const REQUEST_PATH = /^\/(?!\/)(?:[A-Za-z0-9\-._~!$&()*+,;=:@/?]|%[0-9A-Fa-f]{2})*$/

export function isProviderRequestPath(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > 2_048 || !REQUEST_PATH.test(value)) return false
  const path = value.split('?', 1)[0] as string
  return (
    !/%2f|%5c/i.test(path) &&
    path
      .replace(/%2e/gi, '.')
      .split('/')
      .every((segment) => segment !== '.' && segment !== '..')
  )
}

export function appendProviderRequestPath(baseUrl: string, requestPath: string): string {
  if (!isProviderRequestPath(requestPath)) throw new TypeError('invalid provider request path')
  const url = new URL(baseUrl)
  if (!parseHttpUrl(baseUrl)) throw new TypeError('invalid provider base URL')
  const queryAt = requestPath.indexOf('?')
  const [path, query] =
    queryAt < 0 ? [requestPath, ''] : [requestPath.slice(0, queryAt), requestPath.slice(queryAt + 1)]
  const search = [url.search.slice(1), query].filter(Boolean).join('&')
  url.pathname = withoutTrailingSlashes(url.pathname) + path
  url.search = search
  url.hash = ''
  return url.href
}

export function isLoopbackProviderUrl(value: unknown): boolean {
  const host = parseHttpUrl(value)?.hostname.toLowerCase()
  if (host === undefined) return false
  if (host === 'localhost' || host === '[::1]' || host === '::1') return true
  const parts = host.split('.')
  return (
    parts.length === 4 && parts[0] === '127' && parts.every((part) => /^\d{1,3}$/.test(part) && Number(part) <= 255)
  )
}

const RESERVED_OAUTH_PARAMS = {
  'authorization-code': [
    'response_type',
    'client_id',
    'redirect_uri',
    'scope',
    'code_challenge',
    'code_challenge_method',
    'state',
  ],
  'device-code': ['client_id', 'scope'],
}

/** The first extra parameter that would replace one of the sign-in's own. */
export function findReservedOAuthExtraParam(params: object, flow?: string): string | null {
  const reserved = RESERVED_OAUTH_PARAMS[flow === 'device-code' ? 'device-code' : 'authorization-code']
  return Object.keys(params).find((name) => reserved.includes(name.toLowerCase())) ?? null
}
