import { isSharedTaskMediaKey } from '@/labels/tasks/shared-task-media-key'
import { Listeners } from '@/lib/listeners'
import { Generation } from '@/lib/owner-guard'
import { allowPlainHttpTo } from '@/platform/network/plain-http'
import {
  DEVICE_LINK_API_BASE_URL,
  getOfficialDeviceLinkApiBaseUrl,
  setDeviceLinkApiBaseOverride,
} from './session-realm'

export interface RelaySigning {
  /** This phone's id at the relay. */
  deviceId: string
  ownerPublicKey: string
  /** Secret; only ever in memory here. */
  seed: string
  skein?: Record<string, unknown> | null
}
export interface SelfHostedRelay {
  relayId: string
  name: string
  baseUrl: string
  credential: string | null
  signing: RelaySigning | null
  /** The phone may sign but has no credential: the relay is reached through the peer network alone. */
  skeinOnly?: boolean
  /** Present when somebody else shared the relay with this account. */
  shared?: Record<string, unknown> | null
}
export type SelfHostedRelayAuthorization = { kind: 'relay'; credential: string } | { kind: 'blocked' }

/** The relay of the user's own that carries the traffic now. One per process, like the account it belongs to. */
let active: SelfHostedRelay | null = null
let isLoading = false
let waiters: (() => void)[] = []
const generation = new Generation()
const listeners = new Listeners()
/** Never emptied: a request prepared for an earlier relay must not carry the account's token there. */
const knownBases = new Set<string>()

export function getActiveSelfHostedRelay(): SelfHostedRelay | null {
  return active
}

/** Work that may outlive a change of relay captures this and drops its result when it moved. */
export function getSelfHostedRelayRouteGeneration(): number {
  return generation.value
}

export function subscribeSelfHostedRelayRoute(listener: () => void): () => void {
  return listeners.add(listener)
}

export function setActiveSelfHostedRelay(route: SelfHostedRelay | null): void {
  const next = route && { ...route, baseUrl: normalizeSelfHostedRelayBase(route.baseUrl) }
  if (next) knownBases.add(next.baseUrl)
  const previous = active
  active = next
  allowPlainHttpTo(next?.baseUrl ?? null)
  if (previous?.baseUrl !== next?.baseUrl) setDeviceLinkApiBaseOverride(next?.baseUrl ?? null)
  if (routeText(previous) === routeText(next)) return
  generation.next()
  listeners.emit()
}

/** True while the stored relay is read at sign-in: until then nobody knows where traffic belongs. */
export function setSelfHostedRelayLoading(loading: boolean): void {
  isLoading = loading
  if (loading) return
  const released = waiters
  waiters = []
  for (const release of released) release()
}

export function waitForSelfHostedRelayRoute(): Promise<void> {
  return isLoading ? new Promise((resolve) => waiters.push(resolve)) : Promise.resolve()
}

/** One form for one address: scheme and host in lower case, no slash at the end. */
export function normalizeSelfHostedRelayBase(url: string): string {
  const trimmed = url.trim().replace(/\/+$/, '')
  return trimmed.replace(/^[a-z][a-z0-9+.-]*:\/\/[^/?#]+/i, (origin) => origin.toLowerCase())
}

export function isSelfHostedRelayBaseUrl(url: string | null | undefined): boolean {
  return !!url && knownBases.has(normalizeSelfHostedRelayBase(url))
}

/** What a request to this base may carry; null when it is no self-hosted relay. */
export function selfHostedRelayAuthorizationFor(url: string | null | undefined): SelfHostedRelayAuthorization | null {
  if (!url || !isSelfHostedRelayBaseUrl(url)) return null
  const isActive = active?.baseUrl === normalizeSelfHostedRelayBase(url)
  return isActive && active?.credential ? { kind: 'relay', credential: active.credential } : { kind: 'blocked' }
}

export function isSkeinOnlyRoute(route: SelfHostedRelay | null): boolean {
  return route?.skeinOnly === true
}

/** Where the media object of this key is read, written and deleted. */
export function deviceLinkMediaApiBaseUrl(key: string): string {
  return isSharedTaskMediaKey(key) ? getOfficialDeviceLinkApiBaseUrl() : DEVICE_LINK_API_BASE_URL
}

function routeText(route: SelfHostedRelay | null): string {
  if (!route) return ''
  const { relayId, name, baseUrl, credential, signing, skeinOnly, shared } = route
  const identity = signing && [signing.deviceId, signing.ownerPublicKey, signing.seed, signing.skein ?? null]
  return JSON.stringify([relayId, name, baseUrl, credential, identity, skeinOnly === true, shared ?? null])
}
