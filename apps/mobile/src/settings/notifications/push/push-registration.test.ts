/*
 * Plays permissions, sign-outs and changes of account through the push registration and checks
 * which requests reach the cloud. apiFetch records each request and fails for the path that
 * `refusal` names, while testPhone plays the system with its permission, its token and the tokens
 * it gave up. beforeEach clears the store and signs ada in, but the registration module's own
 * variables live on from test to test.
 */
import { beforeEach, expect, test } from 'vitest'
import { ApiError, type ApiFetchOptions } from '@/auth/api-fetch'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { loadMobileEndpointsForRealm } from '@/auth/session-realm'
import { createDeferred } from '@/lib/deferred'
import { testPhone } from '@/platform/notifications/notifications.node'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { readPushEnabled } from './push-preferences'
import {
  enablePushNotifications,
  retryPendingUnregister,
  syncPushRegistration,
  unregisterPushTokenBestEffort,
} from './push-registration'

let requests: string[]
let refusal: { path: string; status: number } | null

/** The cloud, as far as it hears of this phone. */
const apiFetch = async <Answer>(path: string, { method, body }: ApiFetchOptions): Promise<Answer> => {
  // A registration reads "PUT /v1/push-token token"; without a token in the body, trim drops the
  // space left at the end.
  requests.push(`${method} ${path} ${(body as { token?: string } | undefined)?.token ?? ''}`.trim())
  if (refusal && path === refusal.path) throw new ApiError('REFUSED', refusal.status, 'Refused')
  return {} as Answer
}
const TASKS = '/api/device-link/push-token'
const CHAT = '/v1/push-token'

beforeEach(async () => {
  requests = []
  refusal = null
  testPhone.permission = { granted: true, canAskAgain: true }
  testPhone.pushToken = { type: 'android', data: 'token' }
  testPhone.forgottenTokens = []
  await keyValueStore.multiRemove(await keyValueStore.getAllKeys())
  await loadMobileEndpointsForRealm('cn')
  setMobileAuthOwner('ada', 'cn')
})

test('both services learn the token; a chat service without notifications is no failure', async () => {
  refusal = { path: CHAT, status: 404 }
  expect(await enablePushNotifications({ apiFetch, onEnabled: () => undefined })).toBe('registered')
  // Sorted, because the order in which the two services are asked doesn't matter here.
  expect(requests.sort()).toEqual([`PUT ${TASKS} token`, `PUT ${CHAT} token`])
  expect(await readPushEnabled()).toBe(true)

  // The system reports the same token again and again.
  const deviceToken = { type: 'android', data: 'token' }
  // The reported token is the one that the registration above noted, so this run ends before it
  // sends anything.
  expect(await syncPushRegistration({ enabled: true, apiFetch, deviceToken })).toBe('skipped')
  expect(requests).toHaveLength(2)
})

test('a refusal of the system leaves notifications off; a phone without a push service has them all the same', async () => {
  testPhone.permission = { granted: false, canAskAgain: false }
  expect(await enablePushNotifications({ apiFetch, onEnabled: () => undefined })).toBe('permission-denied')
  expect(await readPushEnabled()).toBe(false)
  testPhone.permission = { granted: true, canAskAgain: true }
  testPhone.pushToken = null
  // The preference is written once permission is granted, before a token is asked for, so the
  // missing token doesn't keep notifications off.
  expect(await enablePushNotifications({ apiFetch, onEnabled: () => undefined })).toBe('local-only')
  expect(await readPushEnabled()).toBe(true)
  expect(requests).toEqual([])
})

test('a registration that could not be taken back at the sign-out is taken back before the next one', async () => {
  await syncPushRegistration({ enabled: true, apiFetch })
  // Without an access token the removal from both services is only noted as pending.
  await unregisterPushTokenBestEffort(null, 'cn')
  setMobileAuthOwner(null)
  setMobileAuthOwner('ada', 'cn')
  requests = []
  await retryPendingUnregister(apiFetch)
  await syncPushRegistration({ enabled: true, apiFetch })
  expect(requests.map((request) => request.split(' ')[0])).toEqual(['DELETE', 'DELETE', 'PUT', 'PUT'])
  // The leftover registration is ada's own, so it was removed by request and the token could stay.
  expect(testPhone.forgottenTokens).toEqual([])
})

test("the next person gets a token of their own, and never the last one's notifications", async () => {
  await syncPushRegistration({ enabled: true, apiFetch })
  await unregisterPushTokenBestEffort(null, 'cn')
  setMobileAuthOwner('grace', 'cn')
  requests = []
  // The realm is still noted for ada, so this run stops before it asks for permission or a token.
  expect(await syncPushRegistration({ enabled: true, apiFetch })).toBe('local-only')
  await retryPendingUnregister(apiFetch)
  // Ada's registration can't be removed in grace's name, so the token itself is given up and the
  // phone hands out push-token-2.
  expect(testPhone.forgottenTokens).toEqual(['token'])
  expect(await syncPushRegistration({ enabled: true, apiFetch })).toBe('registered')
  expect(requests.sort()).toEqual([`PUT ${TASKS} push-token-2`, `PUT ${CHAT} push-token-2`])
})

test('a sign-out while the registration is on its way leaves nothing behind', async () => {
  const arrival = createDeferred<void>()
  const sent = createDeferred<void>()
  // Holds each request between `sent` and `arrival`, so that the sign-out falls into the middle of
  // the run.
  const slow = async <Answer>(path: string, options: ApiFetchOptions): Promise<Answer> => {
    sent.resolve()
    await arrival.promise
    return apiFetch(path, options)
  }
  const run = syncPushRegistration({ enabled: true, apiFetch: slow })
  await sent.promise
  await unregisterPushTokenBestEffort(null, 'cn')
  arrival.resolve()
  // The requests did arrive, but the sign-out has made the run outdated, and the check after them
  // ends it.
  expect(await run).toBe('skipped')
  requests = []
  await retryPendingUnregister(apiFetch)
  // The realm was noted before the first request, which is how the sign-out knew that a removal
  // was owed.
  expect(requests).toContain(`DELETE ${TASKS} token`)
})
