/*
 * Holds the rules by which a manifest is accepted, cached or asked for again, beside the resolver
 * of this edition and the plain network fetch. `parseTrustedEndpointSnapshot` joins the parser,
 * the realm check and the domain check into the one test that cached, mirrored and built-in texts
 * must pass. Failures travel as reason strings, and `classifyEndpointManifestFailure` reads their
 * wording, so a changed prefix or status format changes what is retried.
 */
import { abortAfter } from '@/lib/abort'
import { parseUrl } from '@/lib/parse-url'
import { httpRequest } from '@/platform/network/http'
import type { AuthRealm } from '../account-key'
import {
  CROSS_REGION_ENDPOINT_KEYS,
  EDITION_MANIFEST,
  MANIFEST_MIRRORS,
  REALM_MANIFESTS,
  REGION_ENDPOINT_DOMAIN,
} from './builtin-manifests'
import {
  type ClientEndpointParse,
  type ParsedClientEndpoints,
  parseClientEndpointManifest,
} from './client-endpoint-manifest'

/**
 * The limit for one request when the caller sets none.
 */
export const ENDPOINT_DISCOVERY_TIMEOUT_MS = 2_500
/** Longest text that is trusted or cached. */
export const ENDPOINT_CACHE_MAX_CHARS = 131_072

export interface ResolvedEndpointManifest {
  ok: true
  parsed: ParsedClientEndpoints
  text: string
  source: 'network' | 'mirror' | 'cache' | 'bundled'
}
export type EndpointManifestResolution = ResolvedEndpointManifest | { ok: false; reason: string }
export type ManifestFetch = { ok: true; text: string } | { ok: false; detail: string }

/**
 * The manifest of this edition, which is built in: no request is made. The base address and options are taken so that
 * callers need not know which edition they run in.
 */
export async function resolveMobileEndpointManifest(
  realm: AuthRealm,
  _manifestBaseUrl?: string,
  _options?: { timeoutMs?: number; fetchText?: (url: string, timeoutMs: number) => Promise<ManifestFetch> },
): Promise<EndpointManifestResolution> {
  if (realm !== 'cn') return { ok: false, reason: 'quenmar-region-mismatch' }
  // Goes through text and the parser so that the built-in manifest meets the same checks as a
  // fetched one and gives the same result type.
  const text = JSON.stringify(EDITION_MANIFEST)
  const parsed = parseClientEndpointManifest(text)
  return parsed.ok ? { ok: true, parsed, text, source: 'bundled' } : parsed
}

/**
 * In lower case, since `isWithin` compares plain text; null when no host can be read.
 */
function hostOf(url: string): string | null {
  return parseUrl(url)?.hostname.toLowerCase() || null
}

/**
 * The added dot keeps lookalikes out: for `zephyn.example`, `auth.zephyn.example` passes and
 * `notzephyn.example` does not.
 */
function isWithin(host: string, domain: string): boolean {
  return host === domain || host.endsWith(`.${domain}`)
}

/** The first service whose host lies outside the domain that may serve it. */
export function findUntrustedCachedEndpoint(
  endpoints: Readonly<Record<string, string | undefined>>,
  policy: { regionDomain?: string; crossRegionDomain?: string },
): string | null {
  const { regionDomain, crossRegionDomain } = policy
  // Without both domains nothing can be judged. Any result but null counts as a refusal, so this
  // one refuses too.
  if (!regionDomain || !crossRegionDomain) return 'origin-policy-unavailable'
  for (const [key, url] of Object.entries(endpoints)) {
    if (!url) continue
    const host = hostOf(url)
    // With the default domains and realm "cn", `chat.zephyn.example` is accepted for
    // `chatApiBaseUrl`, a shared service, but `auth.zephyn.example` is refused for
    // `authApiBaseUrl`, which belongs under `zephyn-cn.example`.
    if (!host || !isWithin(host, CROSS_REGION_ENDPOINT_KEYS.has(key) ? crossRegionDomain : regionDomain)) return key
  }
  return null
}

/**
 * Looser than the check above: any of the domains will do for any address. Returns the first host
 * outside them, the whole address when it has no readable host, or null when there is nothing to
 * object to.
 */
export function findBootstrapHostOutsideTrustedDomains(
  urls: readonly string[],
  domains: readonly string[] = Object.values(REGION_ENDPOINT_DOMAIN),
): string | null {
  for (const url of urls) {
    if (!url.trim()) continue
    const host = hostOf(url)
    if (!host) return url
    if (!domains.some((domain) => isWithin(host, domain))) return host
  }
  return null
}

/** A manifest that names another realm than the one asked for is a failure. */
export function checkManifestRegion(parsed: ClientEndpointParse, region: AuthRealm): ClientEndpointParse {
  // A failed parse passes through with its own reason, and a manifest that names no realm fits
  // either one.
  if (!parsed.ok || parsed.region === null || parsed.region === region) return parsed
  return { ok: false, reason: `region-mismatch:${region}:${parsed.region}` }
}

/** The manifest, when its text may be kept and used without asking its source again. */
export function parseTrustedEndpointSnapshot(text: string, region: AuthRealm): ParsedClientEndpoints | null {
  // Comes first so that an oversized text is not even parsed.
  if (text.length > ENDPOINT_CACHE_MAX_CHARS) return null
  const parsed = checkManifestRegion(parseClientEndpointManifest(text), region)
  if (!parsed.ok) return null
  const policy = { regionDomain: REGION_ENDPOINT_DOMAIN[region], crossRegionDomain: REGION_ENDPOINT_DOMAIN.global }
  return findUntrustedCachedEndpoint(parsed.endpoints, policy) === null ? parsed : null
}

function isOfficialSource(region: AuthRealm, sourceUrl: string): boolean {
  // Compared as exact text: the same address with a query added is another source, with neither
  // mirrors nor a built-in copy.
  return sourceUrl === `${REALM_MANIFESTS[region].cdnBaseUrl}/endpoint.json`
}

export function getBundledEndpointManifest(region: AuthRealm, sourceUrl: string): string | null {
  return isOfficialSource(region, sourceUrl) ? JSON.stringify(REALM_MANIFESTS[region]) : null
}

export function getEndpointManifestMirrors(region: AuthRealm, sourceUrl: string): readonly string[] {
  return isOfficialSource(region, sourceUrl) ? MANIFEST_MIRRORS[region] : []
}

/** "network" may pass by itself and is worth a retry; "config" stays as it is until somebody changes something. */
export function classifyEndpointManifestFailure(reason: string): 'config' | 'network' {
  // Undefined for a reason without the prefix, such as `region-mismatch:cn:global`, which asking
  // again would not mend.
  const detail = /^fetch-failed:?(.*)$/s.exec(reason)?.[1]
  if (detail === undefined || detail === 'missing-manifest-base-url') return 'config'
  // `http-503` gives 503; `timeout-2500ms` gives NaN, meaning that no status came back at all.
  const status = Number(/^http-(\d+)/.exec(detail)?.[1] ?? Number.NaN)
  if (Number.isNaN(status)) return 'network'
  // So 503 and 429 are worth a retry, while 404 is not.
  return status >= 500 || [407, 408, 425, 429].includes(status) ? 'network' : 'config'
}

/**
 * One line of at most 120 characters, because it becomes part of a reason string.
 */
export function describeFetchFailure(error: unknown): string {
  const text = error instanceof Error ? `${error.name}:${error.message}` : String(error)
  return text.replace(/\s+/g, ' ').trim().slice(0, 120)
}

export async function fetchMobileEndpointManifest(url: string, timeoutMs: number): Promise<ManifestFetch> {
  const limit = abortAfter(timeoutMs)
  try {
    // The time makes each address new, so that a cache on the way does not answer with an older
    // copy.
    const fresh = `${url}${url.includes('?') ? '&' : '?'}t=${Date.now()}`
    const response = await httpRequest(fresh, { signal: limit.signal })
    if (!response.ok) return { ok: false, detail: `http-${response.status}` }
    // Awaited inside the `try`, so a body that breaks off ends up in the `catch` and is still
    // under the time limit.
    return { ok: true, text: await response.text() }
  } catch (error) {
    // The signal tells the time limit apart from other failures, whatever error the aborted
    // request throws.
    return { ok: false, detail: limit.signal.aborted ? `timeout-${timeoutMs}ms` : describeFetchFailure(error) }
  } finally {
    limit.done()
  }
}
