/*
 * Runs the push registration against a fake native module and a stubbed fetch, recording what goes
 * to the service and what onRegistered hears. The tests share variables that beforeEach sets anew,
 * and steer the code by replacing registration or answer before the next sync. The clock is never
 * advanced, so the spacing between refreshes stays closed once one has gone out.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { loadMobileEndpointsForRealm } from '@/auth/session-realm'
import { createDeferred } from '@/lib/deferred'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { ActivityPushRegistration, AgentActivityModule } from './activity-native'
import { activityAccountScope, startActivityPushSync, unregisterActivityPush } from './activity-push-sync'

let registration: ActivityPushRegistration
let answer: () => Promise<Response>
let sent: { method: string; body: Record<string, unknown> | null }[]
let reports: boolean[]
const clock = new ManualClock()

const native: AgentActivityModule = {
  getPushRegistration: async () => registration,
  getPushEnvironment: async () => 'development',
  addListener: () => ({ remove: () => undefined }),
  configureAccount: async () => undefined,
  setState: () => undefined,
  markStale: () => undefined,
}
/**
 * Starting queues a sync of its own, so an awaited sync() is already the second pass.
 */
const start = (module: AgentActivityModule | null = native) => {
  const options = { accountScope: activityAccountScope('ada'), labels: { running: 'Works' }, urlScheme: 'zephyn' }
  const callbacks = { getAccessToken: async () => 'token', onRegistered: (is: boolean) => void reports.push(is) }
  return startActivityPushSync({ ...options, ...callbacks }, module, clock)
}

beforeEach(async () => {
  await loadMobileEndpointsForRealm('cn')
  setMobileAuthOwner('ada', 'cn')
  // Must match the scope that start passes, or register returns without sending.
  registration = { accountScope: activityAccountScope('ada'), enabled: true, updateToken: 'u1' }
  sent = []
  reports = []
  answer = async () => new Response('{}')
  vi.stubGlobal('fetch', (_url: string, { method = '', body }: RequestInit) => {
    sent.push({ method, body: body ? JSON.parse(String(body)) : null })
    return answer()
  })
})
afterEach(() => vi.unstubAllGlobals())

test('a device without such a surface says so at once', async () => {
  const { sync, dispose } = start(null)
  // Reported before any await, as there is nothing to ask.
  expect(reports).toEqual([false])
  await sync()
  dispose()
  await unregisterActivityPush(null)
  expect(sent).toEqual([])
})

test('registers once, again when asked for, and withdraws', async () => {
  const { sync } = start()
  await sync()
  expect(sent).toEqual([
    {
      method: 'PUT',
      body: expect.objectContaining({ updateToken: 'u1', schemaVersion: 1, urlScheme: 'zephyn', apnsEnv: 'sandbox' }),
    },
  ])
  // The first refresh is due at once; the second falls within 30 seconds of it and sends nothing,
  // which leaves two requests.
  await sync(true)
  await sync(true)
  expect(sent).toHaveLength(2)
  // Turning it off changes the body, so this goes out without a refresh, as a DELETE.
  registration = { ...registration, enabled: false }
  await sync()
  expect(sent.at(-1)).toEqual({ method: 'DELETE', body: null })
  expect(reports).toEqual([true, true, false])
})

test('a service without such a register is not asked again', async () => {
  answer = async () => new Response('', { status: 404 })
  const { sync } = start()
  await sync()
  // Even a new token and a refresh stay unsent after the 404, and false is reported just once.
  registration = { ...registration, updateToken: 'u2' }
  await sync(true)
  expect(sent).toHaveLength(1)
  expect(reports).toEqual([false])
})

test('signing out waits for the request that is under way and hears nothing of it', async () => {
  const request = createDeferred<Response>()
  answer = () => request.promise
  const { sync } = start()
  await vi.waitFor(() => expect(sent).toHaveLength(1))
  let isOut = false
  const signOut = unregisterActivityPush(native).then(() => (isOut = true))
  await settle()
  expect(isOut).toBe(false)
  // The answer comes after the sign-out began, so the run is stale and drops it without a report.
  request.resolve(new Response('{}'))
  await Promise.all([signOut, sync()])
  expect(reports).toEqual([])
})
