/*
 * Turns the text of a manifest into checked service addresses, or into a reason code for the first
 * thing found wrong. The checks run from the outside in: a JSON record, the schema version, the
 * realm, then one address after another. Callers tell the two results apart by `ok` and get no
 * partial set of addresses.
 */
import { isServiceUrl } from 'tamber-shared/secure-url'
import { parseUrl } from '@/lib/parse-url'
import { asRecord, parseJson } from '@/lib/read-record'
import { type AuthRealm, isAuthRealm } from '../account-key'
import { EDITION_MANIFEST } from './builtin-manifests'

/** The service addresses that a complete manifest carries; the text may be empty where a deployment lacks the service. */
export const CLIENT_ENDPOINT_KEYS = [
  'authApiBaseUrl',
  'chatApiBaseUrl',
  'deviceLinkApiBaseUrl',
  'oauthBrokerApiBaseUrl',
  'ossApiBaseUrl',
  'heartbeatUrl',
  'telegramHookWsUrl',
  'xHookWsUrl',
  'slackHookWsUrl',
  'websiteUrl',
  'modelAccessApiBaseUrl',
  'voiceApiBaseUrl',
  'githubApiBaseUrl',
  'skillhubApiBaseUrl',
  'zephynSkillHubApiBaseUrl',
  'pluginApiBaseUrl',
  'cdnBaseUrl',
  'mobileUpdateBaseUrl',
  'authDesktopCallbackUrl',
  'shareBaseUrl',
] as const
/**
 * These may be missing from a manifest, but one that is present passes the same tests as the
 * required ones.
 */
const OPTIONAL_KEYS = ['skeinApiBaseUrl', 'feishuHookWsUrl', 'webhookApiBaseUrl'] as const

export type ClientEndpointKey = (typeof CLIENT_ENDPOINT_KEYS)[number]
export type ClientEndpoints = Record<ClientEndpointKey, string> &
  Partial<Record<(typeof OPTIONAL_KEYS)[number], string>>

export interface ParsedClientEndpoints {
  ok: true
  endpoints: ClientEndpoints
  /** Null when the manifest names no realm, as the built-in ones do. */
  region: AuthRealm | null
  reviewVersion: string
}
export type ClientEndpointParse = ParsedClientEndpoints | { ok: false; reason: string }

export function parseClientEndpointManifest(text: string): ClientEndpointParse {
  const manifest = asRecord(parseJson(text))
  if (!manifest) return { ok: false, reason: 'invalid-manifest-json' }
  if (manifest.schemaVersion !== 1) return { ok: false, reason: 'unsupported-manifest-version' }
  // A missing realm and an explicit null mean the same from here on.
  const region = manifest.region ?? null
  if (region !== null && !isAuthRealm(region)) return { ok: false, reason: 'invalid-manifest-region' }

  const endpoints: Record<string, string> = {}
  for (const key of [...CLIENT_ENDPOINT_KEYS, ...OPTIONAL_KEYS]) {
    const value = manifest[key]
    // Only a missing key is skipped: a null under an optional key still fails the test for text
    // below.
    if (value === undefined && OPTIONAL_KEYS.includes(key as never)) continue
    if (typeof value !== 'string') return { ok: false, reason: `invalid-manifest-endpoint:${key}` }
    // Plain http passes only when the build itself points at this machine.
    if (value !== '' && !(parseUrl(value) && isServiceUrl(value, EDITION_MANIFEST.authApiBaseUrl)))
      return { ok: false, reason: `invalid-manifest-endpoint:${key}` }
    // Just the listed keys are copied, so other fields of the manifest never show up among the
    // addresses.
    endpoints[key] = value
  }
  return {
    ok: true,
    endpoints: endpoints as ClientEndpoints,
    region,
    reviewVersion: typeof manifest.review === 'string' ? manifest.review : '',
  }
}
