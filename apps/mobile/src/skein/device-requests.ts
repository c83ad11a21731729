/*
 * Answers requests for the account's devices from the peer network, and together with the plain
 * service where that is allowed. A request with another path or base, or made while the network is
 * inactive and encryption isn't required, comes back unhandled for the caller to send itself.
 * Otherwise `list` merges both directories, and `change` renames or removes in the network first
 * and then at a mixed relay. `guard` is repeated after waits, so that no answer reaches an owner
 * who has changed meanwhile.
 */
import { checkedBy } from 'tamber-shared/checked-by'
import { isRecord } from 'tamber-shared/is-record'
import type { SkeinDirectoryDevice } from 'tamber-shared/skein/certificates'
import { ApiError } from '@/auth/api-fetch'
import { getActiveSelfHostedRelay, isSkeinOnlyRoute, normalizeSelfHostedRelayBase } from '@/auth/self-hosted-relay'
import type { GuardedFetchOptions, PeerNetworkAnswer, PeerNetworkIdentity } from '@/auth/session/peer-network-requests'
import { DEVICE_LINK_API_BASE_URL } from '@/auth/session-realm'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { writeMobileSkeinDirectory } from '@/device-link/skein/directory-cache'
import { ensureMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { enrollmentUnavailable } from '@/device-link/skein/identity/service-post'
import {
  isMobileSkeinActive,
  mobileSkeinRequiresEncryption,
  waitForMobileSkeinPreferences,
} from '@/device-link/skein/skein-preferences'
import { captureSkeinScope } from '@/device-link/skein/skein-runtime'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord, readText } from '@/lib/read-record'

/**
 * Matches the list or exactly one device, whose id is captured still percent-encoded. A query, a
 * trailing slash or a deeper path doesn't match.
 */
const DEVICES = /^\/api\/device-link\/devices(?:\/([^/?#]+))?$/

/**
 * Reads a numeric `status` off any record or error, whatever its class; anything else gives null.
 */
const statusOf = (error: unknown): number | null => {
  const status = isRecord(error) || error instanceof Error ? (error as { status?: unknown }).status : null
  return typeof status === 'number' ? status : null
}

/** The account's computers, listed, renamed and removed where the peer network keeps them. */
export async function mobileSkeinDeviceRequest(
  path: string,
  options: GuardedFetchOptions,
  enrollment: PeerNetworkIdentity,
  plain: () => Promise<unknown>,
): Promise<PeerNetworkAnswer> {
  const match = DEVICES.exec(path)
  const base = normalizeSelfHostedRelayBase(options.baseUrl)
  if (!match || base !== normalizeSelfHostedRelayBase(DEVICE_LINK_API_BASE_URL)) return { handled: false }
  // While the app starts, nobody knows yet whether this may go out in the clear.
  await waitForMobileSkeinPreferences().catch(() => undefined)
  if (!isMobileSkeinActive()) {
    // Leaving the request unhandled would let it go out plainly, so it fails here instead.
    if (mobileSkeinRequiresEncryption()) throw new CodedError('SKEIN_ENCRYPTED_IDENTITY_REQUIRED')
    return { handled: false }
  }
  const checkScope = captureSkeinScope()
  const guard = () => {
    options.assertCurrent()
    if (options.signal?.aborted) throw new CodedError('SKEIN_OWNER_CHANGED')
    checkScope()
  }
  guard()
  const checked = checkedBy(guard)
  const identity = await checked(ensureMobileSkeinIdentity(enrollment))
  const readDirectory = () => checked(identity.api.directory())

  // Renames for PATCH and deletes for DELETE; the caller has already turned other methods away.
  async function change(deviceId: string): Promise<PeerNetworkAnswer> {
    const { method, body, signal } = options
    const relay = getActiveSelfHostedRelay()
    const isMixed = relay !== null && !isSkeinOnlyRoute(relay)
    // Where encryption is required and no mixed relay is in use, there is no plain side to pass an
    // unknown device to, so the directory isn't read first.
    if (isMixed || !mobileSkeinRequiresEncryption()) {
      const devices = await readDirectory()
      // A device the network doesn't know belongs to the plain side. With a mixed relay its answer
      // is fetched here; without one the caller sends the request.
      if (!devices.some(({ certificate }) => certificate.deviceId === deviceId))
        return isMixed ? { handled: true, value: await checked(plain()) } : { handled: false }
    }
    const target = `/devices/${encodeURIComponent(deviceId)}`
    const isRenaming = method === 'PATCH'
    const answer = await checked(
      identity.api.request(isRenaming ? 'PATCH' : 'DELETE', target, isRenaming ? body : undefined, { signal }),
    )
    if (isMixed) {
      // The relay needs the same change, but may never have known the device. Only a 404 with the
      // code NOT_FOUND is accepted; any other failure is thrown.
      await plain().catch((error) => {
        if (statusOf(error) !== 404 || errorCode(error) !== 'NOT_FOUND') throw error
      })
      // `plain` was awaited without `checked`, so the guard is called by hand.
      guard()
    }
    if (!isRenaming) return { handled: true, value: { deviceId, deleted: true } }
    // The name in the network's answer goes before the one that was asked for.
    const name = readText(asRecord(answer)?.name) ?? readText(asRecord(body)?.name)
    return { handled: true, value: { deviceId, name } }
  }

  async function list(): Promise<unknown> {
    const fromNetwork = async () => {
      const devices = await readDirectory()
      // Each directory read for a list is also written to the cache.
      await checked(writeMobileSkeinDirectory(identity, devices))
      return devices.map((device) => entryOf(device, enrollment.deviceId))
    }
    // Where encryption is required, the plain service isn't asked at all.
    if (mobileSkeinRequiresEncryption()) return { devices: await fromNetwork() }
    // Both are left to finish, so that the failure of one doesn't lose the other's answer.
    const [service, network] = await Promise.allSettled([plain(), fromNetwork()])
    guard()
    // One may stand in for the other that is away, never for one that refuses.
    for (const result of [service, network])
      if (result.status === 'rejected' && !enrollmentUnavailable(result.reason)) throw result.reason
    if (network.status === 'rejected') {
      // With both away, the network's error is the one reported.
      if (service.status === 'rejected') throw network.reason
      return service.value
    }
    if (service.status === 'rejected') return { devices: network.value }
    const answer = asRecord(service.value) ?? {}
    // An answer without a proper list counts as knowing no devices; its other fields are kept in
    // the result.
    const known = Array.isArray(answer.devices) ? (answer.devices as DeviceDirectoryEntry[]) : []
    return { ...answer, devices: merge(known, network.value) }
  }

  const [, segment] = match
  const { method = 'GET' } = options
  try {
    if (!segment && method === 'GET') {
      const value = await list()
      guard()
      return { handled: true, value }
    }
    if (!segment || (method !== 'PATCH' && method !== 'DELETE'))
      throw new CodedError('SKEIN_UNSUPPORTED_DEVICE_REQUEST')
    const answer = await change(decodeURIComponent(segment))
    guard()
    return answer
  } catch (error) {
    // If the owner has changed meanwhile, that error replaces the one caught.
    guard()
    const status = statusOf(error)
    const code = errorCode(error)
    // An error with both a status and a code becomes an `ApiError`, so callers can treat it like a
    // failure of the plain service. Others pass unchanged.
    throw status !== null && code && !(error instanceof ApiError) ? new ApiError(code, status, code) : error
  }
}

/**
 * Turns a network device into the entry that the plain service would give. Missing text becomes
 * null, except `selfName`, which falls back to `name`; a missing `busy` becomes false, and the
 * last-seen time becomes an ISO string.
 */
function entryOf(device: SkeinDirectoryDevice, ownId: string): DeviceDirectoryEntry {
  const { certificate, name, selfName, platform, appVersion, lastSeenAt, online, busy, remoteControlEnabled } = device
  const { deviceId } = certificate
  return {
    ...{ deviceId, name, selfName: selfName ?? name, platform: platform ?? null, appVersion: appVersion ?? null },
    lastSeenAt: lastSeenAt ? new Date(lastSeenAt).toISOString() : null,
    ...{ online, busy: busy === true, remoteControlEnabled, isSelf: deviceId === ownId },
  }
}

/** A device that one of the two sees is there. */
function merge(known: DeviceDirectoryEntry[], named: DeviceDirectoryEntry[]): DeviceDirectoryEntry[] {
  // A map keeps the place of a key that is set again, so known devices stay in order and new ones
  // follow.
  const merged = new Map(known.map((device) => [device.deviceId, device]))
  for (const device of named) {
    const plain = merged.get(device.deviceId)
    // The plain service can reach it and the network can't, so its entry stays as it is.
    if (plain?.online && !device.online) continue
    // Otherwise the network's fields win, but `deviceInfo` comes from the plain entry: a computer
    // known there with 8 GB of memory keeps that figure.
    merged.set(device.deviceId, plain ? { ...plain, ...device, deviceInfo: plain.deviceInfo } : device)
  }
  return [...merged.values()]
}
