import { deviceInfo } from '@/platform/device/device-info'
import type { AuthRealm } from './account-key'
import {
  APP_BINARY_VERSION,
  BUILD_AUTH_REGION,
  ENDPOINT_MANIFEST_BASE_URL,
  FIXED_UPDATE_SERVER_URL,
} from './build-config'
import { EDITION_MANIFEST } from './endpoints/builtin-manifests'
import { CLIENT_ENDPOINT_KEYS, type ClientEndpoints } from './endpoints/client-endpoint-manifest'
import { resolveMobileEndpointManifest } from './endpoints/endpoint-manifest'

/** Where requests go right now. Read these at the moment of use: a change of account or relay moves them. */
export let AUTH_API_BASE_URL: string = EDITION_MANIFEST.authApiBaseUrl
export let OAUTH_BROKER_API_BASE_URL: string = EDITION_MANIFEST.oauthBrokerApiBaseUrl
/** The user's own relay while one is active, else the service. */
export let DEVICE_LINK_API_BASE_URL: string = EDITION_MANIFEST.deviceLinkApiBaseUrl
/** Empty where there is no voice service. */
export let VOICE_API_BASE_URL: string = EDITION_MANIFEST.voiceApiBaseUrl
/** Empty where there is no update server. */
export let OTA_SERVER_BASE_URL: string = trimSlashes(FIXED_UPDATE_SERVER_URL)
/** Set while a store reviews this very version; update checks are then skipped. Never on Android. */
export let REVIEW_MODE = false
export let IS_TESTFLIGHT_BUILD = false

/** What a manifest brings, with the release metadata that the start-up adds; a missing member changes nothing. */
export interface ResolvedClientEndpoints extends Partial<ClientEndpoints> {
  reviewVersion?: string
  isTestFlight?: boolean
  region?: AuthRealm | null
}

const loaded = new Map<AuthRealm, ClientEndpoints>()
let home: ClientEndpoints | null = null
let homeRealm: AuthRealm = BUILD_AUTH_REGION
let activeRealm: AuthRealm = BUILD_AUTH_REGION
let officialDeviceLink: string = DEVICE_LINK_API_BASE_URL
let deviceLinkOverride: string | null = null
let reviewVersion = ''

export function applyResolvedClientEndpoints(
  record: ResolvedClientEndpoints,
  options: { preserveBuildReleaseMetadata?: boolean } = {},
): void {
  if (record.authApiBaseUrl !== undefined) AUTH_API_BASE_URL = trimSlash(record.authApiBaseUrl.trim())
  if (record.oauthBrokerApiBaseUrl !== undefined)
    OAUTH_BROKER_API_BASE_URL = trimSlash(record.oauthBrokerApiBaseUrl.trim())
  if (record.deviceLinkApiBaseUrl !== undefined) {
    officialDeviceLink = trimSlash(record.deviceLinkApiBaseUrl)
    updateDeviceLinkBase()
  }
  if (record.voiceApiBaseUrl !== undefined) VOICE_API_BASE_URL = trimSlash(record.voiceApiBaseUrl)

  if (home) {
    home = {
      ...home,
      authApiBaseUrl: AUTH_API_BASE_URL,
      oauthBrokerApiBaseUrl: OAUTH_BROKER_API_BASE_URL,
      deviceLinkApiBaseUrl: officialDeviceLink,
      voiceApiBaseUrl: VOICE_API_BASE_URL,
    }
    loaded.set(homeRealm, home)
  }

  if (!options.preserveBuildReleaseMetadata) applyReleaseMetadata(record)

  if (isComplete(record)) {
    home = record
    homeRealm = record.region ?? BUILD_AUTH_REGION
    activeRealm = homeRealm
    loaded.clear()
    loaded.set(homeRealm, record)
  }
}

function applyReleaseMetadata(record: ResolvedClientEndpoints): void {
  if (record.mobileUpdateBaseUrl !== undefined && !FIXED_UPDATE_SERVER_URL)
    OTA_SERVER_BASE_URL = trimSlashes(record.mobileUpdateBaseUrl)
  if (record.reviewVersion !== undefined) reviewVersion = record.reviewVersion
  if (record.isTestFlight !== undefined) IS_TESTFLIGHT_BUILD = record.isTestFlight
  const underReview = reviewVersion.trim() !== '' && reviewVersion.trim() === APP_BINARY_VERSION.trim()
  REVIEW_MODE = deviceInfo.platform !== 'android' && !IS_TESTFLIGHT_BUILD && underReview
}

function isComplete(record: ResolvedClientEndpoints): record is ResolvedClientEndpoints & ClientEndpoints {
  return CLIENT_ENDPOINT_KEYS.every((key) => typeof record[key] === 'string')
}

/** The realm's addresses, loaded when they are not known yet. Fails with the reason as its message. */
export async function loadMobileEndpointsForRealm(
  realm: AuthRealm,
  options: { refresh?: boolean } = {},
): Promise<ClientEndpoints> {
  const known = loaded.get(realm)
  if (known && !options.refresh) return known
  if (!ENDPOINT_MANIFEST_BASE_URL) throw new Error('realm-manifest-url-unavailable')
  const resolution = await resolveMobileEndpointManifest(realm, ENDPOINT_MANIFEST_BASE_URL)
  if (!resolution.ok) throw new Error(resolution.reason)
  loaded.set(realm, resolution.parsed.endpoints)
  return resolution.parsed.endpoints
}

/** Requests go to this realm from now on. */
export function activateMobileSessionRealm(realm: AuthRealm): void {
  const endpoints = loaded.get(realm)
  if (!endpoints) throw new Error(`mobile endpoints for realm '${realm}' not loaded`)
  activeRealm = realm
  takeBases(endpoints)
}

/** Back to the realm of the build, as nobody is signed in. */
export function resetMobileSessionRealm(): void {
  activeRealm = homeRealm
  const endpoints = loaded.get(homeRealm) ?? home
  if (endpoints) takeBases(endpoints)
}

export function getActiveMobileSessionRealm(): AuthRealm {
  return activeRealm
}

/** Empty for a service that the realm does not have; fails for a realm that was not loaded. */
export function getMobileEndpointForRealm(realm: AuthRealm, key: keyof ClientEndpoints): string {
  const endpoints = loaded.get(realm)
  if (!endpoints) throw new Error(`mobile endpoints for realm '${realm}' not loaded`)
  return endpoints[key] ?? ''
}

/** The address of the user's own relay, or null for the service. */
export function setDeviceLinkApiBaseOverride(baseUrl: string | null): void {
  deviceLinkOverride = baseUrl
  updateDeviceLinkBase()
}

export function getOfficialDeviceLinkApiBaseUrl(): string {
  return officialDeviceLink
}

/** Empty where the realm has no official peer network. */
export function getOfficialSkeinApiBaseUrl(): string {
  return loaded.get(activeRealm)?.skeinApiBaseUrl ?? ''
}

function takeBases(endpoints: ClientEndpoints): void {
  AUTH_API_BASE_URL = endpoints.authApiBaseUrl
  OAUTH_BROKER_API_BASE_URL = endpoints.oauthBrokerApiBaseUrl
  officialDeviceLink = endpoints.deviceLinkApiBaseUrl
  VOICE_API_BASE_URL = endpoints.voiceApiBaseUrl
  updateDeviceLinkBase()
}

function updateDeviceLinkBase(): void {
  DEVICE_LINK_API_BASE_URL = deviceLinkOverride ?? officialDeviceLink
}

function trimSlash(url: string): string {
  return url.replace(/\/$/, '')
}

function trimSlashes(url: string): string {
  return url.replace(/\/+$/, '')
}
