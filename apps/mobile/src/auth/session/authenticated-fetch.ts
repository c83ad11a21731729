/*
 * Sends requests with the signed-in account's access token and, after a refusal that renewal can
 * cure, repeats them once with another token. Certain device-link paths are offered to the peer
 * network first and go on to the service when it does not handle them. A check built at the start
 * compares owner, relay route and device after waits, so that an answer or a retry does not cross
 * over to another account. Refusals that show the session to be finished end it through
 * loseHeldSession.
 */
import { asRecord } from '@/lib/read-record'
import { ApiError, type ApiFetchOptions, apiFetchRaw } from '../api-fetch'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '../auth-owner'
import { getSelfHostedRelayRouteGeneration, isSelfHostedRelayBaseUrl } from '../self-hosted-relay'
import { authCodeError } from '../service/auth-api-error'
import { isRefreshableUnauthorizedCode } from '../service/refusal-codes'
import type { GuardedFetchOptions } from './peer-network-requests'
import { readPersistedAuthSession } from './persisted-session'
import type { SessionCore } from './session-core'
import { loseSession } from './session-end'
import { getSessionAccessToken, refreshSession } from './session-refresh'

/** A request in the name of the signed-in account. It ends rather than reach the service for another account. */
export async function authenticatedFetch<Answer>(
  core: SessionCore,
  path: string,
  options: ApiFetchOptions,
): Promise<Answer> {
  options.assertCurrent?.()
  const owner = getMobileAuthOwner()
  const route = getSelfHostedRelayRouteGeneration()
  const { deviceId } = core.current
  // A changed route is enough to fail: with generation 4 at the start and 5 now, the request ends
  // even if the account is the same.
  const assertCurrent = () => {
    options.assertCurrent?.()
    const isSame = route === getSelfHostedRelayRouteGeneration() && deviceId === core.current.deviceId
    if (!isSame || !isMobileAuthOwnerCurrent(owner)) throw authCodeError('SKEIN_OWNER_CHANGED')
  }
  const guarded = { ...options, assertCurrent }
  const plain = () => plainRequest(core, path, guarded)

  const peers = core.ports.peerNetwork
  if (peers && deviceId) {
    const identity = { deviceId, deviceName: deviceId, getAccessToken: () => getSessionAccessToken(core) }
    // Media goes to the peers only when the body names a key that they recognise; otherwise the
    // request takes the usual way.
    const key = asRecord(options.body)?.key
    if (path.startsWith('/api/device-link/media') && typeof key === 'string' && peers.isMediaReference(key)) {
      const answer = await peers.requestMedia(path, guarded, identity)
      if (answer.handled) return answer.value as Answer
    }
    // Matches "/api/device-link/devices" and "/api/device-link/devices/x", but not
    // "/api/device-link/devices-x". The plain request goes along as a fallback that the peer
    // network can call itself.
    if (/^\/api\/device-link\/devices(?:\/|$)/.test(path)) {
      const answer = await peers.requestDevices(path, guarded, identity, plain)
      if (answer.handled) return answer.value as Answer
    }
  }
  return (await plain()) as Answer
}

async function plainRequest(core: SessionCore, path: string, options: GuardedFetchOptions): Promise<unknown> {
  const { assertCurrent, ...request } = options
  // The relay's requests leave here before a token is fetched, so the account's token is not added
  // and a refusal triggers no renewal.
  if (isSelfHostedRelayBaseUrl(request.baseUrl)) return apiFetchRaw(path, request)
  const token = await getSessionAccessToken(core)
  // Getting the token may have taken a whole refresh, during which the account can change.
  assertCurrent()
  if (!token) throw authCodeError('UNAUTHENTICATED')

  const refused = await attempt(path, request, token, assertCurrent)
  if (!('refusal' in refused)) return refused.answer
  const first = refused.refusal
  if (first.code === 'ACCOUNT_UNAVAILABLE') await loseHeldSession(core, first.code)
  if (!isRefreshableUnauthorizedCode(first.code)) throw first

  // Another call may have renewed the token before this refusal arrived.
  const held = core.current.accessToken
  // If the request went out with token A and the session now holds B, B is tried without another
  // refresh. If nothing is held, a refresh is needed.
  const isRenewedAlready = held !== null && held !== token
  const renewed = isRenewedAlready ? held : await refreshSession(core)
  assertCurrent()
  // A failed read gives undefined, not null, so an unreadable store does not end the session.
  if (!renewed) {
    // Without a token the session is over only when nothing is stored that could bring it back.
    if ((await readPersistedAuthSession().catch(() => undefined)) === null) await loseHeldSession(core)
    throw first
  }
  const repeated = await attempt(path, request, renewed, assertCurrent)
  if (!('refusal' in repeated)) return repeated.answer
  const { refusal } = repeated
  if (refusal.code === 'ACCOUNT_UNAVAILABLE') await loseHeldSession(core, refusal.code)
  // Only a token made for this call proves that renewing does not help; after any other the next call renews.
  else if (!isRenewedAlready && isRefreshableUnauthorizedCode(refusal.code)) await loseHeldSession(core)
  throw refusal
}

/** The answer, or the refusal of the token; every other failure is thrown. */
async function attempt(
  path: string,
  request: ApiFetchOptions,
  token: string,
  assertCurrent: () => void,
): Promise<{ answer: unknown } | { refusal: ApiError }> {
  try {
    return { answer: await apiFetchRaw(path, { ...request, token }) }
  } catch (error) {
    // Comes before the failure is sorted, so that a refusal meant for an earlier account cannot
    // end or renew the session of the present one.
    assertCurrent()
    if (error instanceof ApiError && error.status === 401) return { refusal: error }
    throw error
  }
}

async function loseHeldSession(core: SessionCore, reason?: 'ACCOUNT_UNAVAILABLE'): Promise<void> {
  // Without a user there is no session left to end, for instance when a parallel request has
  // already done it.
  if (core.current.user) await loseSession(core, reason)
}
