/*
 * Sets up a whole scene for a test: a sandbox relay with one computer, a phone paired with it, and
 * the phone's running device link. By default the phone talks through a listening proxy, so that a
 * test can read or change the traffic. Pairing yields the route and signing data, which are saved
 * with the preferences before membership is completed and the runtime starts. Each step registers
 * its cleanup with the running test, so it has to be called from inside one.
 */
import { createHost } from 'computer/create-host'
import { expect, onTestFinished, vi } from 'vitest'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import { startSelfHostedRelay } from '../../../../../../packages/sandbox/src/self-hosted/self-hosted-relay.ts'
import { clearSelfHostedRelay, saveSelfHostedRelay } from '../../own-relay/relay-settings'
import { isMobileSkeinActive, setMobileSkeinPreferences } from '../../skein/skein-preferences'
import { completeMobileSkeinMembership } from '../../skein/skein-runtime'
import { joinAsPhone, listenIn } from './join-relay'
import { startPhone } from './start-phone'

interface Options {
  enabled?: boolean
  /**
   * Follows `enabled` when left out, so `{ enabled: false }` alone turns both off.
   */
  onlyEncrypted?: boolean
  /** By whoever runs the relay. */
  isOverheard?: boolean
  /** Computers that know only the relay. */
  oldComputers?: string[]
}

/** A phone at somebody's relay and in its peer network, with one computer there. */
export async function joinNetwork(options: Options = {}) {
  const { enabled = true, onlyEncrypted = enabled, isOverheard = true, oldComputers } = options
  const relay = await startSelfHostedRelay({ port: 0, accountId: 'ada', computers: ['Desk'], oldComputers, createHost })
  onTestFinished(() => relay.close())
  // Without a listener the operator keeps the same shape, but `heard` stays empty and a changed
  // `alter` has no effect.
  const { operator, origin } = isOverheard
    ? await listenIn(relay.origin)
    : { operator: { heard: '', alter: (text: string) => text }, origin: relay.origin }
  const { signing, ...route } = await joinAsPhone(origin)
  const enrollment = { deviceId: signing.deviceId, deviceName: 'Phone', getAccessToken: async () => null }
  setMobileAuthOwner('ada')
  await saveSelfHostedRelay({ ...route, ...signing, owner: getMobileAuthOwner() })
  onTestFinished(clearSelfHostedRelay)
  await setMobileSkeinPreferences({ enabled, onlyEncrypted })
  await completeMobileSkeinMembership(enrollment)
  expect(isMobileSkeinActive()).toBe(enabled)

  const runtime = await startPhone({ accountId: 'ada', accessToken: 'unused', deviceId: signing.deviceId })
  onTestFinished(() => runtime.stop())
  const { openLink, readDeviceList, getPresenceAvailability } = runtime.operations
  const { devices } = await readDeviceList()
  const computer = devices.find(({ name }) => name === 'Desk')?.deviceId as string
  // The link is opened only once the computer counts as present, which may take longer than the
  // one second `waitFor` allows by default.
  await vi.waitFor(() => expect(getPresenceAvailability(computer)).toBe(true), { timeout: 15_000 })
  await openLink(computer)
  return {
    ...{ operator, runtime, devices, computer, enrollment, baseUrl: route.baseUrl },
    // Goes to the relay itself and not through the proxy, so these requests never show up in
    // `operator.heard`. With a body it is a POST, without one a GET.
    steer: (path: string, body?: object) =>
      fetch(`${relay.origin}/__sandbox/${path}`, {
        ...(body && { method: 'POST', body: JSON.stringify(body) }),
        headers: { 'content-type': 'application/json' },
      }),
  }
}
