/*
 * Connects the phone as a guest to networks of other people, with a client for each membership
 * that isn't retired. When the client wants a socket, the live entry is fetched or prepared: a
 * signer made from the stored seed, and a delegation obtained through its lease. The socket then
 * runs over a second engine, and the delegation is renewed beneath it. Pins, connections and live
 * entries are all found by the route's key. Guards are asked again after waits, because the state
 * or the membership may have ended meanwhile.
 */
import { SKEIN_LABELS } from 'tamber-shared/skein'
import { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import type { SkeinSocket } from 'tamber-shared/skein/client/socket'
import { type SkeinDelegation, skeinChecks } from 'tamber-shared/skein/delegations'
import type { SkeinEngine } from 'tamber-shared/skein/engine/engine-types'
import { skeinSharingSubject } from 'tamber-shared/skein/sharing/invitations'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { getSecureItem } from '@/auth/secure-storage'
import { DeviceLinkClient } from '@/device-link/client/client'
import { keepCertificateFresh } from '@/device-link/skein/certificate-renewal'
import { serviceClientPlatform } from '@/device-link/skein/service-client'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { isSharedTaskGone } from '@/invitations/shared-task-errors'
import { CodedError } from '@/lib/coded-error'
import { mobileSkeinSharingEnabled } from './sharing-enabled'
import { originOf, routeKey, type SkeinSharingRoute } from './sharing-records'
import { business, localRegion, releaseLive, type SkeinSharingLive, type SkeinSharingState } from './sharing-state'
import { DELEGATION_MARGIN_MS, SkeinSharingTransport } from './sharing-transport'

const RENEW_RETRY_MS = 5_000
const APPLY_AGAIN_MS = 500
/** The client opens no socket without a token; a guest's socket proves itself by its own key. */
const PLACEHOLDER_TOKEN = 'guest-own-login'

type Guard = () => void

/** Gives a membership its connection; one that has ended keeps its place, so that nothing of it takes another way. */
export function install(state: SkeinSharingState, route: SkeinSharingRoute, onEnded: () => void): void {
  const { binding, pins, connections } = state
  const key = routeKey(route)
  // A route that already has its pin is left alone, so a repeated call never replaces a running
  // connection.
  if (!binding || pins.has(key)) return
  const { client, options } = binding
  if (route.retired) {
    pins.set(key, client.registerScopedConnection(route, 'blocked'))
    return
  }
  const connection = new DeviceLinkClient({
    ...options,
    scopedPeersOnly: true,
    frameAuth: () => null,
    directRuntime: null,
    transportAllowed: mobileSkeinSharingEnabled,
    // Only the leading "http" is replaced, which covers both schemes: http becomes ws, and https
    // becomes wss.
    getWsUrl: () => `${route.server.replace(/^http/, 'ws')}/api/skein/guest/ws`,
    async getToken() {
      state.guard()
      return PLACEHOLDER_TOKEN
    },
    createWebSocket: () =>
      openGuestSocket(state, route).catch((error) => {
        // The end is reported and the error still thrown on, so the client also learns that it got
        // no socket.
        if (isSharedTaskGone(error)) onEnded()
        throw error
      }),
  })
  // Entered before the listener is added, which compares against this map to tell whether the
  // connection is still the current one.
  connections.set(key, connection)
  // The network puts a guest out whose membership has ended, and one whose right has only lapsed. Asking anew tells.
  connection.onConnectionIssue((issue) => {
    if (issue?.kind !== 'device-removed') return
    void releaseLive(state, key)
    // The comparison is made when the timer fires, not now: a connection removed or replaced
    // within the half second isn't started again.
    setTimeout(() => connections.get(key) === connection && connection.start(), APPLY_AGAIN_MS)
  })
  pins.set(key, client.registerScopedConnection(route, connection))
}

async function openGuestSocket(state: SkeinSharingState, route: SkeinSharingRoute): Promise<SkeinSocket> {
  const live = await liveFor(state, route)
  const guard = () => {
    state.guard()
    live.signer.assertCurrent()
  }
  // Same seed, purpose and device as the signer, but with udp switched on, which the stored
  // settings leave off.
  const engine = await MobileSkeinEngine.create({ ...live.native, udp: true }, guard)
  let socket: SkeinSocket | null = null
  try {
    const { openPeerSocket } = await import('@/device-link/skein/peer-socket')
    socket = await openPeerSocket(
      { client: live.api, scoped: true, assertCurrent: guard, userId: getMobileAuthOwner().accountId },
      async () => engine,
    )
    // The membership may have ended while the socket was opening. Throwing here leads into the
    // catch below, which closes the new socket and destroys its engine.
    guard()
  } catch (error) {
    socket?.close()
    await engine.destroy()
    throw error
  }
  live.socket = socket
  keepDelegated(state, route, live, socket, guard)
  return socket
}

/** A guest's right ends by itself: it is renewed before, under the open socket. */
function keepDelegated(
  state: SkeinSharingState,
  route: SkeinSharingRoute,
  live: SkeinSharingLive,
  socket: SkeinSocket,
  guard: Guard,
): void {
  const right = keepCertificateFresh({
    expiresAt: () => live.api.delegation?.expiresAt ?? 0,
    // Compares the entry itself, not just its key: once another entry has taken its place, this
    // one is no longer renewed.
    isNeeded: () => state.live.get(routeKey(route)) === live,
    async renew() {
      guard()
      const delegation = await live.lease.acquire()
      guard()
      // The same signature means the same delegation, so the open socket needs no new client.
      if (delegation.signature === live.api.delegation?.signature) return
      const next = guestApi(route, live.signer, delegation, guard)
      // The socket changes over first. If that fails, live.api still holds the delegation that the
      // socket was using, and the expiry read above stays true to it.
      await socket.replaceClient(next)
      guard()
      live.api = next
    },
    ...{ marginMs: DELEGATION_MARGIN_MS, retryMs: RENEW_RETRY_MS },
  })
  socket.on('close', right.end)
}

const liveFor = (state: SkeinSharingState, route: SkeinSharingRoute): Promise<SkeinSharingLive> =>
  state.livePending.run(routeKey(route), () => prepareLive(state, route))

async function prepareLive(state: SkeinSharingState, route: SkeinSharingRoute): Promise<SkeinSharingLive> {
  const { context, storage, live } = state
  const key = routeKey(route)
  state.guard()
  const known = live.get(key)
  // An entry is reused only while more than the margin remains. Without a delegation the expiry
  // counts as 0, which is long past.
  if (known && (known.api.delegation?.expiresAt ?? 0) - Date.now() > DELEGATION_MARGIN_MS) return known
  // Looks the route up in the book anew, since the one passed in may be outdated. A membership
  // that was retired, or joined again under another seed, fails here.
  const guard = () => {
    state.guard()
    const kept = state.book.routes.find((candidate) => routeKey(candidate) === key)
    const isMember = kept && !kept.retired && kept.seedId === route.seedId
    if (!isMember || !mobileSkeinSharingEnabled()) throw new CodedError('SKEIN_SHARING_RETIRED')
  }
  // The right is about to lapse, but signer and lease still serve. The entry is changed in place,
  // so the renewal under an open socket still recognizes it as its own.
  if (known) {
    const delegation = await known.lease.acquire()
    guard()
    known.signer.assertCurrent()
    known.api = guestApi(route, known.signer, delegation, guard)
    return known
  }

  guard()
  const seed = await getSecureItem(`${storage}.${route.seedId}`)
  guard()
  if (!seed) throw new CodedError('SKEIN_SHARING_SEED_UNAVAILABLE')
  const { rootPublicKey, kind, resourceId } = route
  // Written as a JSON array so that the parts keep their borders: "ab" and "c" can't give the same
  // purpose as "a" and "bc".
  const purpose = JSON.stringify([SKEIN_LABELS.sharingTransport, rootPublicKey, kind, resourceId])
  const native = { seed, context: purpose, deviceId: context.deviceId, udp: false }
  const applicant = await MobileSkeinEngine.create(native, guard)
  let lease: SkeinSharingTransport | null = null
  try {
    const guestSubject = skeinSharingSubject(getMobileAuthOwner().accountId, localRegion(), route.region)
    lease = new SkeinSharingTransport({
      client: await business(state, originOf(route)),
      ...{ applicant, assertCurrent: guard, scope: { ...route, guestSubject } },
      ...skeinChecks,
    })
    const delegation = await lease.acquire()
    guard()
    const entry = { api: guestApi(route, applicant, delegation, guard), signer: applicant, native, lease }
    // Stored only with a delegation in hand and the guard passed, so a failed attempt leaves no
    // half-made entry for the next one to reuse.
    live.set(key, entry)
    return entry
  } catch (error) {
    // The lease is still null if the business client couldn't be had; the applicant exists in any
    // case and must be destroyed.
    lease?.close()
    await applicant.destroy()
    throw error
  }
}

function guestApi(
  { server, rootPublicKey }: SkeinSharingRoute,
  signer: SkeinEngine,
  delegation: SkeinDelegation,
  assertCurrent: Guard,
): PortableSkeinClient {
  return new PortableSkeinClient(server, signer, delegation.issuerCertificate, rootPublicKey, {
    ...serviceClientPlatform,
    ...{ delegation, assertCurrent },
  })
}
