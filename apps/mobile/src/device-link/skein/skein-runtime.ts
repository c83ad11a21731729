import { checkedBy } from 'tamber-shared/checked-by'
import type { SkeinCertificate, SkeinDirectoryDevice } from 'tamber-shared/skein/certificates'
import type { SkeinSocket } from 'tamber-shared/skein/client/socket'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import {
  getActiveSelfHostedRelay,
  getSelfHostedRelayRouteGeneration,
  subscribeSelfHostedRelayRoute,
  waitForSelfHostedRelayRoute,
} from '@/auth/self-hosted-relay'
import { CodedError } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { asRecord, readText } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { keepCertificateFresh } from './certificate-renewal'
import { readMobileSkeinDirectory, writeMobileSkeinDirectory } from './directory-cache'
import type { SkeinEnrollment } from './identity/enrollment'
import { clearMobileSkeinIdentity, ensureMobileSkeinIdentity, type MobileSkeinIdentity } from './identity/identity'
import { verifyMobileSkeinModeProof } from './identity/transport-proof'
import {
  getMobileSkeinPreferences,
  isMobileSkeinActive,
  subscribeMobileSkeinPreferences,
  waitForMobileSkeinPreferences,
} from './skein-preferences'

type Guard = () => void
const ownerChanged = () => new CodedError('SKEIN_OWNER_CHANGED')

/** The one socket of the account, and the check by which it notices that its time is over. */
let live: { socket: SkeinSocket; guard: Guard } | null = null
const opens = new Generation()

/** The account's devices as the network's service has just named them. */
export interface MobileSkeinDirectory {
  identity: MobileSkeinIdentity
  devices: readonly SkeinDirectoryDevice[]
  /** Of one socket: another one has another. */
  guard: Guard
}
export const mobileSkeinDirectory = createStore<MobileSkeinDirectory | null>(null)

/**
 * Asks the relay for the phone's place in its network, when the user wants one: the relay's owner may have decided only
 * now. With the place the route changes, and whoever follows it connects anew.
 */
export async function completeMobileSkeinMembership(enrollment: SkeinEnrollment): Promise<void> {
  await waitForMobileSkeinPreferences()
  await waitForSelfHostedRelayRoute()
  const relay = getActiveSelfHostedRelay()
  const isWanted = getMobileSkeinPreferences().enabled && !!relay?.credential && !relay.signing?.skein?.certificate
  if (isWanted) await ensureMobileSkeinIdentity(enrollment)
}

/** Throws once the account, the relay or the settings are others than now. */
export function captureSkeinScope(): Guard {
  const owner = getMobileAuthOwner()
  const route = getSelfHostedRelayRouteGeneration()
  const { generation } = getMobileSkeinPreferences()
  return () => {
    const isSame =
      owner.accountKey !== '' &&
      isMobileAuthOwnerCurrent(owner) &&
      getSelfHostedRelayRouteGeneration() === route &&
      getMobileSkeinPreferences().generation === generation
    if (!isSame) throw ownerChanged()
  }
}

/** Null when the peer network is not in use. */
export async function openMobileSkeinSocket(enrollment: SkeinEnrollment): Promise<SkeinSocket | null> {
  if (!isMobileSkeinActive()) return null
  const open = opens.next(ownerChanged)
  const checkScope = captureSkeinScope()
  const guard = () => {
    open.check()
    checkScope()
    if (!isMobileSkeinActive()) throw ownerChanged()
  }
  const checked = checkedBy(guard)

  let identity = await checked(ensureMobileSkeinIdentity(enrollment))
  const cached = await checked(readMobileSkeinDirectory(identity))
  const { openPeerSocket } = await checked(import('./peer-socket'))
  const socket = await openPeerSocket(
    {
      client: identity.api,
      assertCurrent: guard,
      userId: getMobileAuthOwner().accountId,
      cachedDirectory: withOwnEntry(cached?.devices ?? [], identity.api.certificate),
      directoryExpiresAt: cached?.expiresAt,
      onDirectory(devices) {
        mobileSkeinDirectory.set({ identity, devices, guard })
        void writeMobileSkeinDirectory(identity, devices).catch(() => undefined)
      },
    },
    () => identity.newTransportEngine(guard),
  )
  try {
    guard()
  } catch (error) {
    socket.close()
    throw error
  }

  const previous = live
  live = { socket, guard }
  previous?.socket.close()
  const certificate = keepCertificateFresh({
    expiresAt: () => identity.api.certificate.expiresAt,
    isNeeded: () => getActiveSelfHostedRelay() === null,
    async renew() {
      const renewed = await checked(ensureMobileSkeinIdentity(enrollment))
      if (renewed === identity) return
      await socket.replaceClient(renewed.api)
      identity = renewed
    },
  })
  const stopFollowing = appState.subscribe(() => {
    if (appState.get() !== 'active') return
    void certificate.renewNow()
    socket.wake().catch(() => undefined)
  })
  socket.on('close', () => {
    certificate.end()
    stopFollowing()
    if (live?.socket === socket) live = null
  })
  return socket
}

/** With the phone's own entry the socket can open while the service is out of reach. */
function withOwnEntry(devices: SkeinDirectoryDevice[], certificate: SkeinCertificate): SkeinDirectoryDevice[] {
  if (devices.some((device) => device.certificate.deviceId === certificate.deviceId)) return devices
  return [...devices, { certificate, name: '', online: false, remoteControlEnabled: false, capabilities: [] }]
}

function stopMobileSkeinRuntime(): void {
  opens.next()
  const ended = live
  live = null
  mobileSkeinDirectory.set(null)
  ended?.socket.close()
  void clearMobileSkeinIdentity()
}

function liveSocket(): SkeinSocket | null {
  try {
    live?.guard()
    return live?.socket ?? null
  } catch {
    return null
  }
}

/** The device's certificate by which media is encrypted for it. */
export function mobileSkeinMediaPeer(deviceId: string): { certificate: SkeinCertificate } | null {
  const certificate = liveSocket()?.certificateFor(deviceId)
  return certificate ? { certificate } : null
}

/** Whether media for the device goes encrypted. Throws for one that left the network: its media must not go plainly now. */
export function canUploadMobileSkeinMedia(deviceId: string): boolean {
  if (!deviceId || !isMobileSkeinActive()) return false
  const socket = liveSocket()
  if (socket?.certificateFor(deviceId)) return true
  if (socket?.knowsPeer(deviceId)) throw new CodedError('SKEIN_MEDIA_PEER_UNAVAILABLE')
  return false
}

/** A computer that the network has never named still speaks over the plain relay alone. */
export const mobileSkeinShouldUseLegacyPeer = (deviceId: string): boolean => {
  const socket = liveSocket()
  return socket !== null && !socket.knowsPeer(deviceId)
}
/** It belongs to the network but isn't there: it may be waiting on the plain relay. */
export const mobileSkeinShouldProbeLegacyPeer = (deviceId: string): boolean => {
  const socket = liveSocket()
  return !!socket?.knowsPeer(deviceId) && !socket.supports(deviceId)
}

/**
 * What a device says about its transport when it answers over the plain relay. For one of the network only its own
 * signature counts: whoever runs the relay could talk both sides out of their encryption otherwise.
 */
export function mobileSkeinPrefersPrimary(payload: unknown, deviceId: string): boolean {
  const proof = asRecord(asRecord(payload)?.transportAttestation)
  if (!verifyMobileSkeinTransportProof(deviceId, readText(proof?.requestId) ?? '', proof)) return true
  return proof?.enabled === true
}

/** Whether a device's word about its transport is its own. One that the network doesn't know needs none. */
function verifyMobileSkeinTransportProof(deviceId: string, requestId: string, proof: unknown): boolean {
  const socket = liveSocket()
  if (!socket?.knowsPeer(deviceId)) return true
  const certificate = socket.certificateFor(deviceId)
  return !!certificate && verifyMobileSkeinModeProof(certificate, socket.deviceId, requestId, proof)
}

subscribeMobileAuthOwner(stopMobileSkeinRuntime)
subscribeSelfHostedRelayRoute(stopMobileSkeinRuntime)
subscribeMobileSkeinPreferences(stopMobileSkeinRuntime)
