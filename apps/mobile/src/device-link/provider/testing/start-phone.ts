/*
 * Runs the phone's device link in a test with fixed surroundings: the app is in front and the
 * network is a working Wi-Fi. `startPhone` takes finished credentials and returns once the
 * published status is online. `startNewPhone` first creates a person at the sandbox, signs in over
 * HTTP for an access token, and then goes through `startPhone`. Neither stops the runtime, so that
 * is left to the caller.
 */
import type { DirectRuntime } from 'tamber-shared/direct-link/types'
import { expect, vi } from 'vitest'
import { apiFetchRaw } from '@/auth/api-fetch'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, setMobileAuthOwner } from '@/auth/auth-owner'
import type { SandboxControl } from '../../../../../../packages/sandbox/src/control-client.ts'
import { RoutedDeviceLinkClient } from '../../client/routed-client'
import { DeviceLinkRuntime } from '../device-link-runtime'
import { ProviderState } from '../provider-state'
import { createRnWebSocket } from '../relay-socket'

export interface TestPhone {
  accountId: string
  accessToken: string
  deviceId: string
  directRuntime?: DirectRuntime
}

/** The phone's whole device link without its screens, signed in and connected. */
export async function startPhone({ accountId, accessToken, deviceId, directRuntime }: TestPhone) {
  setMobileAuthOwner(accountId)
  const owner = getMobileAuthOwner()
  const runtime = new DeviceLinkRuntime({
    state: new ProviderState(),
    owner,
    deviceId,
    deviceName: 'Phone',
    appVersion: '1.0.0',
    // Compared with the owner captured above, so a later sign-in by somebody else makes this
    // runtime's scope outdated.
    isScopeCurrent: () => isMobileAuthOwnerCurrent(owner),
    getAccessToken: async () => accessToken,
    // The token comes after the spread and so wins over one in `options`.
    apiFetch: (path, options) => apiFetchRaw(path, { ...options, token: accessToken }),
    openRelaySocket: createRnWebSocket,
    createClient: (...options) => new RoutedDeviceLinkClient(...options),
    isAppActive: () => true,
    readNetwork: async () => ({ type: 'WIFI', isConnected: true, isInternetReachable: true }),
    ...(directRuntime && { directRuntime }),
  })
  runtime.start()
  // `start` does not wait for the connection, so its outcome is read from the published state.
  await vi.waitFor(() => expect(runtime.state.published.get().status).toBe('online'))
  return runtime
}

/** The phone of somebody new at the sandbox, who has one computer. */
export async function startNewPhone(origin: string, control: SandboxControl, directRuntime?: DirectRuntime) {
  // A random name keeps tests that share a sandbox from running into each other's people.
  const name = crypto.randomUUID()
  const email = `${name}@example.com`
  const person = await control.addPerson({ name, email, computers: ['Desk'] })
  // Login and runtime have to use the same device id, since the token is requested for it.
  const deviceId = crypto.randomUUID()
  const signedIn = await fetch(`${origin}/api/auth/password/login`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ username: email, password: 'test', deviceId }),
  })
  const { accessToken } = await signedIn.json()
  const runtime = await startPhone({ accountId: person.id, accessToken, deviceId, directRuntime })
  const computer = person.computers[0]?.deviceId as string
  // Being online concerns the phone alone; the presence of its computer may arrive later.
  await vi.waitFor(() => expect(runtime.operations.getPresenceAvailability(computer)).toBe(true))
  const apiFetch: typeof apiFetchRaw = (path, options) => apiFetchRaw(path, { ...options, token: accessToken })
  return { runtime, computer, deviceId, apiFetch }
}
