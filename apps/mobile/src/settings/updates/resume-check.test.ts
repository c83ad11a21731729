/*
 * Drives the resume checker with a clock set by hand and a switchable isCurrent, and records which
 * ports it calls. Both kinds of check find something whenever they run, so the tests turn on when
 * a check may start and which findings still count.
 */
import { expect, test } from 'vitest'
import type { BundleUpdateEvaluation } from './packages/release-manifests'
import { createResumeUpdateChecker } from './resume-check'

const target = { version: '2.0.0', runtimeVersion: 'r2', installUrl: 'https://updates.example/a.apk', itmsUrl: '' }
const MINUTES = 60_000

function startChecker(forced: boolean) {
  const phone = { now: 0, isCurrent: true, calls: [] as string[] }
  const note = (call: string) => void phone.calls.push(call)
  const evaluation: BundleUpdateEvaluation = { needsUpdate: true, forced, target }
  const client = {
    checkForUpdateAsync: async () => ({ isAvailable: true }),
    fetchUpdateAsync: async () => {
      note('fetch scripts')
      return { isNew: true }
    },
  }
  const checker = createResumeUpdateChecker({
    otaEnabled: true,
    withOtaClient: (operation) => operation(client),
    bundleCheckEnabled: true,
    fetchLatest: async () => null,
    evaluateLatest: () => evaluation,
    onForcedUpdate: () => note('forced'),
    onAvailableUpdate: () => note('available'),
    now: () => phone.now,
    isCurrent: () => phone.isCurrent,
  })
  // Hands back the promise without waiting for it, so a test can act while the check is still
  // running.
  const comeBack = (minutes: number) => {
    checker.handleAppStateChange('background')
    phone.now += minutes * MINUTES
    return checker.handleAppStateChange('active')
  }
  return { phone, checker, comeBack }
}

test('looks again when the user comes back, every five minutes at most', async () => {
  const { phone, checker, comeBack } = startChecker(false)
  phone.now = 10 * MINUTES
  // Ten minutes have passed, but the app was never in the background, so this is no return.
  expect(checker.handleAppStateChange('active')).toBeNull()
  expect(await comeBack(0)).toEqual({ ota: 'fetched', bundle: 'update-available' })
  // The last check started at minute 10. Minute 14 is too early; a refusal leaves that start
  // untouched, so minute 15 is enough.
  expect(comeBack(4)).toBeNull()
  const running = comeBack(1)
  expect(running).not.toBeNull()
  // Minute 21 is six minutes after the last start, so here it is the unfinished check that stands
  // in the way.
  expect(comeBack(6)).toBeNull()
  await running
  // Sorted, because the two checks run side by side and the order of their calls is not what is
  // tested.
  expect(phone.calls.sort()).toEqual(['available', 'available', 'fetch scripts', 'fetch scripts'])
})

test('what is found for another channel, or after the end, changes nothing', async () => {
  const { phone, comeBack } = startChecker(true)
  const running = comeBack(5)
  phone.isCurrent = false
  expect(await running).toEqual({ ota: 'skipped', bundle: 'skipped' })
  phone.isCurrent = true
  expect(await comeBack(5)).toMatchObject({ bundle: 'forced' })
  // One call of each kind, both from the second return: the first stopped before it fetched
  // scripts or reached a handler.
  expect(phone.calls.sort()).toEqual(['fetch scripts', 'forced'])
})
