/*
 * Finds a manifest even when its source is down, by falling back step by step to older copies.
 * Only failures that may pass by themselves lead to the next step; a source that refuses, or
 * answers with an invalid manifest, ends the search. Each wait has a deadline, so with the default
 * limits the whole search takes about 5.5 seconds at worst: two requests of 2.5 and half a second
 * for the cache. What is returned on failure is the last reason recorded.
 */
import { withDeadline } from '@/lib/abort'
import { type Clock, systemClock } from '@/lib/clock'
import { parseUrl } from '@/lib/parse-url'
import { asRecord } from '@/lib/read-record'
import type { AuthRealm } from '../account-key'
import { type ParsedClientEndpoints, parseClientEndpointManifest } from './client-endpoint-manifest'
import {
  checkManifestRegion,
  classifyEndpointManifestFailure,
  describeFetchFailure,
  ENDPOINT_DISCOVERY_TIMEOUT_MS,
  type EndpointManifestResolution,
  getBundledEndpointManifest,
  getEndpointManifestMirrors,
  type ManifestFetch,
  parseTrustedEndpointSnapshot,
} from './endpoint-manifest'

const CACHE_TIMEOUT_MS = 500

export interface TrustedEndpointCacheRecord {
  savedAt: string
  /**
   * The source that was asked for, even when a mirror supplied the text.
   */
  sourceUrl: string
  manifestText: string
}

export interface ResilientManifestOptions {
  region: AuthRealm
  sourceUrl: string
  /**
   * Left out, the known mirrors of the official source are used; an empty list turns mirrors off.
   */
  mirrorUrls?: readonly string[]
  timeoutMs?: number
  fetchText: (url: string, timeoutMs: number) => Promise<ManifestFetch>
  /**
   * Untyped because stored data is not taken at its word: `readTrustedEndpointCache` checks it
   * field by field.
   */
  readCache?: () => Promise<unknown>
  writeCache?: (record: TrustedEndpointCacheRecord) => Promise<void>
  /** Stands in for the built-in copy, also when empty. */
  bundledText?: string
  clock?: Clock
}

/** A cached manifest of any age, as long as it belongs to this source and passes the tests of a fresh one. */
export function readTrustedEndpointCache(
  record: unknown,
  region: AuthRealm,
  sourceUrl: string,
): { parsed: ParsedClientEndpoints; text: string } | null {
  // Anything that is not a record becomes an empty one and fails the tests below.
  const { savedAt, sourceUrl: source, manifestText } = asRecord(record) ?? {}
  if (source !== sourceUrl || typeof savedAt !== 'string' || Number.isNaN(Date.parse(savedAt))) return null
  if (typeof manifestText !== 'string') return null
  const parsed = parseTrustedEndpointSnapshot(manifestText, region)
  return parsed && { parsed, text: manifestText }
}

/** The manifest from its source, else one mirror, else the cache, else the copy in the app. */
export async function resolveResilientEndpointManifest(
  options: ResilientManifestOptions,
): Promise<EndpointManifestResolution> {
  const { region, sourceUrl, fetchText, readCache, writeCache, clock = systemClock } = options
  if (!sourceUrl) return { ok: false, reason: 'fetch-failed:missing-manifest-base-url' }
  const timeoutMs = options.timeoutMs ?? ENDPOINT_DISCOVERY_TIMEOUT_MS
  const mirrors = options.mirrorUrls ?? getEndpointManifestMirrors(region, sourceUrl)
  let reason = 'fetch-failed'

  // The set drops a mirror equal to the source; the cut then leaves the source and one mirror at
  // most.
  for (const url of [...new Set([sourceUrl, ...mirrors])].slice(0, 2)) {
    const isSource = url === sourceUrl
    const address = parseUrl(url)
    // Only https without a user name or password is asked. A bad source ends the search, a bad
    // mirror is just passed over.
    if (address?.protocol !== 'https:' || address.username || address.password) {
      reason = 'invalid-manifest-url'
      if (isSource) return { ok: false, reason }
      continue
    }
    // The inner `catch` keeps the real cause of a failed request; left to `bounded`, it would be
    // reported as a timeout. The outer deadline also holds for a `fetchText` that ignores its
    // limit.
    const fetched = await bounded(
      () => fetchText(url, timeoutMs).catch((error) => ({ ok: false as const, detail: describeFetchFailure(error) })),
      timeoutMs,
      { ok: false as const, detail: `timeout-${timeoutMs}ms` },
      clock,
    )
    if (!fetched.ok) {
      reason = `fetch-failed:${fetched.detail}`
      // A 404 is the source's answer and no mirror may overrule it; a 500 or a timeout goes on to
      // the mirror.
      if (isSource && classifyEndpointManifestFailure(reason) === 'config') return { ok: false, reason }
      continue
    }
    const parsed = checkManifestRegion(parseClientEndpointManifest(fetched.text), region)
    if (!parsed.ok) {
      reason = parsed.reason
      if (isSource) return parsed
      continue
    }
    // The source's own answer is used even when it fails this test, but then it is not cached. A
    // mirror's answer has to pass.
    if (parseTrustedEndpointSnapshot(fetched.text, region)) {
      const record = { savedAt: new Date(clock.now()).toISOString(), sourceUrl, manifestText: fetched.text }
      // A cache that fails or hangs costs half a second at most and never the manifest just
      // fetched.
      await bounded(async () => writeCache?.(record), CACHE_TIMEOUT_MS, undefined, clock)
    } else if (!isSource) {
      // A copy may only point where the source itself would.
      reason = 'untrusted-mirror-endpoints'
      continue
    }
    return { ok: true, parsed, text: fetched.text, source: isSource ? 'network' : 'mirror' }
  }

  const record = await bounded(async () => readCache?.(), CACHE_TIMEOUT_MS, undefined, clock)
  const cached = readTrustedEndpointCache(record, region, sourceUrl)
  if (cached) return { ok: true, ...cached, source: 'cache' }

  const text = options.bundledText ?? getBundledEndpointManifest(region, sourceUrl)
  const parsed = text ? parseTrustedEndpointSnapshot(text, region) : null
  return text && parsed ? { ok: true, parsed, text, source: 'bundled' } : { ok: false, reason }
}

/** The step's value, or the fallback when it fails or takes too long. */
function bounded<Value>(step: () => Promise<Value>, ms: number, fallback: Value, clock: Clock): Promise<Value> {
  // A step that overruns is not stopped, only no longer waited for. It has to reject rather than
  // throw, since it is called before the `catch` is attached.
  return withDeadline(step(), ms, clock).catch(() => fallback)
}
