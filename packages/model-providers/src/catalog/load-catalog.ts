import { isRecord } from 'tamber-shared/is-record'
import { isServiceUrl } from 'tamber-shared/secure-url'
import type { ModelAccessCatalog } from '../catalog-record.ts'
import { withoutTrailingSlashes } from '../registry/value-checks.ts'
import { BUNDLED_CATALOG } from './built-in-catalog.ts'
import { parseCatalog } from './catalog-check.ts'
import { readTextUpTo, untilAborted } from './limited-answers.ts'
import { mergeWithBundled, preserveNewerCachedCatalog } from './merge-catalog.ts'

const REGISTRY_QUERY = {
  registrySchemaVersion: '6',
  registryMedia: '1',
  registryLocalRuntimes: '1',
  registryRecommendedAgents: '1',
}
const CATALOG_PATH = '/api/model-catalog/catalog'

export const CATALOG_API_PATH = `${CATALOG_PATH}?${new URLSearchParams(REGISTRY_QUERY)}`
export const CATALOG_CFG_PATH = '/cfg/providers.json'
export const DEFAULT_REMOTE_CATALOG_BUDGET_MS = 15_000
/** Checking so much takes half a second, in which the computer answers nobody. */
const LARGEST_CATALOG_BYTES = 16 * 1_048_576

export interface CatalogLoadOptions {
  url?: string
  baseUrl?: string
  fallbackBaseUrl?: string
  log?: (level: 'info' | 'warn', message: string, data: object) => void
}

/** What the computer around the library brings along. */
export interface CatalogSurroundings {
  fetch: (url: string, init: { signal: AbortSignal }) => Promise<Response>
  /** The account's home address: only addresses as safe as that one are asked. */
  home: string
  /** What was fetched last and found good, as text; it is checked again. */
  kept?: string | undefined
  budgetMs?: number
  largestBytes?: number
}

export interface CatalogLoadResult {
  catalog: ModelAccessCatalog
  source: 'remote' | 'fallback' | 'kept' | 'built-in'
  /** The text to keep for the next start, when a new one was accepted. */
  accepted?: string
  /** The new registry says of the same moment something else than the one in use. */
  tieConflict?: boolean
}

export function resolveCatalogUrl({ url, baseUrl }: CatalogLoadOptions): string | null {
  const named = url?.trim()
  if (!named) return baseUrl?.trim() ? withoutTrailingSlashes(baseUrl.trim()) + CATALOG_API_PATH : null
  const parsed = URL.canParse(named) ? new URL(named) : null
  if (!parsed?.pathname.endsWith(CATALOG_PATH)) return named
  for (const [name, value] of Object.entries(REGISTRY_QUERY)) parsed.searchParams.set(name, value)
  return parsed.href
}

export function resolveFallbackCatalogUrl({ fallbackBaseUrl }: CatalogLoadOptions): string | null {
  const base = fallbackBaseUrl?.trim()
  return base ? withoutTrailingSlashes(base) + CATALOG_CFG_PATH : null
}

/** Addresses may carry a key; no log shows one. */
export function catalogUrlForLog(url: string): string {
  if (!URL.canParse(url)) return '[redacted invalid catalog URL]'
  const { protocol, host, pathname } = new URL(url)
  return `${protocol}//${host}${pathname}`
}

export const remoteErrorForLog = (error: unknown, url: string) =>
  (error instanceof Error ? error.message : String(error)).replaceAll(url, catalogUrlForLog(url))

export const registryUpdatedAt = (catalog: ModelAccessCatalog): number | null => {
  const time = Date.parse(catalog.modelRegistry?.updatedAt ?? '')
  return Number.isNaN(time) ? null : time
}

export function unverifiedZqMediaKindsForPrimary(catalog: ModelAccessCatalog): string[] {
  const gateway = catalog.providers.find((provider) => provider.id === 'zq')
  if (!gateway) return ['image', 'video', 'embedding']
  return gateway.embeddingModels ? [] : ['embedding']
}

/** A catalogue's text, which may carry a note for other readers beside the catalogue itself. */
function parseCatalogText(text: string): ModelAccessCatalog {
  const value: unknown = JSON.parse(text)
  if (!isRecord(value)) return parseCatalog(value)
  const { zephynModelMeta, ...catalog } = value
  return parseCatalog(catalog)
}

async function fetchText(url: string, around: CatalogSurroundings, signal: AbortSignal): Promise<string> {
  if (!isServiceUrl(url, around.home)) throw new Error('the address is not safe')
  const response = await around.fetch(url, { signal })
  if (!isServiceUrl(response.url || url, around.home)) throw new Error('it led to an address that is not safe')
  if (!response.ok) throw new Error(`it answered ${response.status}`)
  return readTextUpTo(response, around.largestBytes ?? LARGEST_CATALOG_BYTES)
}

/** The newest good catalogue that can be had in time, laid over the one that the library carries. */
export async function loadCatalogWithSource(
  options: CatalogLoadOptions,
  around: CatalogSurroundings,
): Promise<CatalogLoadResult> {
  const log = (level: 'info' | 'warn', message: string, data: object) =>
    options.log?.(level, `[model-providers] ${message}`, data)
  const kept = readKept(around.kept, log)
  const sources = [
    ['remote', resolveCatalogUrl(options)],
    ['fallback', resolveFallbackCatalogUrl(options)],
  ] as const
  for (const [source, url] of sources) {
    if (!url) continue
    // Each has its own time: a silent first address doesn't take the second one's.
    const signal = AbortSignal.timeout(around.budgetMs ?? DEFAULT_REMOTE_CATALOG_BUDGET_MS)
    try {
      const text = await untilAborted(fetchText(url, around, signal), signal)
      const incoming = parseCatalogText(text)
      const { catalog, tieConflict } = kept
        ? preserveNewerCachedCatalog(incoming, kept)
        : { catalog: incoming, tieConflict: false }
      if (catalog === kept) {
        log(tieConflict ? 'warn' : 'info', 'catalog is not newer than the one in use', { url: catalogUrlForLog(url) })
        return { catalog: mergeWithBundled(kept), source: 'kept', tieConflict }
      }
      const missing = unverifiedZqMediaKindsForPrimary(incoming)
      log('info', 'catalog loaded', { url: catalogUrlForLog(url), updatedAt: registryUpdatedAt(incoming), missing })
      return { catalog: mergeWithBundled(incoming), source, accepted: text }
    } catch (error) {
      log('warn', 'catalog refused', { url: catalogUrlForLog(url), reason: remoteErrorForLog(error, url) })
    }
  }
  return kept ? { catalog: mergeWithBundled(kept), source: 'kept' } : { catalog: BUNDLED_CATALOG, source: 'built-in' }
}

function readKept(text: string | undefined, log: (level: 'warn', message: string, data: object) => void) {
  if (text === undefined) return undefined
  try {
    return parseCatalogText(text)
  } catch (error) {
    log('warn', 'kept catalog refused', { reason: error instanceof Error ? error.message : String(error) })
    return undefined
  }
}

export async function loadCatalog(
  options: CatalogLoadOptions,
  around: CatalogSurroundings,
  onSource?: (result: CatalogLoadResult) => void,
): Promise<ModelAccessCatalog> {
  const result = await loadCatalogWithSource(options, around)
  try {
    onSource?.(result)
  } catch {
    // Whoever watches doesn't take the catalogue away.
  }
  return result.catalog
}
