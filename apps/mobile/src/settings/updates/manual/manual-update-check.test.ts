/*
 * Checks which result a manual update check gives for each answer of its surroundings, and which
 * message a store user reads. The check helper supplies a run in which new scripts are found,
 * fetched and started; a case overrides only what it is about. No device or network is needed,
 * because client, consent and phases are passed in.
 */
import { expect, test, vi } from 'vitest'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import { manualUpdateCheckMessage, runManualUpdateCheck } from './manual-update-check'

type Options = Parameters<typeof runManualUpdateCheck>[0]

/**
 * Options replace the defaults for the run, while client replaces single calls of the update
 * client.
 */
function check(change: Partial<Options>, client: Partial<BundleClient> = {}) {
  const full: BundleClient = {
    checkForUpdateAsync: async () => ({ isAvailable: true }),
    fetchUpdateAsync: async () => ({ isNew: true }),
    reloadAsync: async () => undefined,
    ...client,
  }
  return runManualUpdateCheck({
    otaEnabled: true,
    withOtaClient: (operation) => operation(full),
    isEmergencyLaunch: () => false,
    onPhase: () => undefined,
    ...change,
  })
}
/**
 * The spaces around the text show that the detail is trimmed: the result holds 'offline'.
 */
const fails = () => Promise.reject(new Error(' offline '))

test.each<[string, Partial<Options>, Partial<BundleClient>, object]>([
  ['new scripts', {}, {}, { kind: 'reloading' }],
  ['a new package', { checkBundleUpdate: async () => 'update-available' }, {}, { kind: 'bundle-update-available' }],
  ['no package to ask for', { checkBundleUpdate: async () => 'skipped' }, {}, { kind: 'reloading' }],
  ['a package check without a network', { checkBundleUpdate: fails }, {}, { kind: 'error', reason: 'bundle-check' }],
  ['no scripts in this build', { otaEnabled: false }, {}, { kind: 'ota-unavailable' }],
  ['scripts that are not new', {}, { fetchUpdateAsync: async () => ({ isNew: false }) }, { kind: 'up-to-date' }],
  ['no network', {}, { checkForUpdateAsync: fails }, { kind: 'error', reason: 'ota-check', detail: 'offline' }],
  [
    'a start that fails in need',
    { isEmergencyLaunch: () => true },
    { reloadAsync: fails },
    { kind: 'restart-required' },
  ],
])('with %s', async (_what, change, client, result) => {
  // For 'skipped' the run goes on to the scripts, whereas a failed package check ends it before
  // they are asked for.
  expect(await check(change, client)).toEqual(result)
})

test('consent taken back after the check keeps the scripts where they are', async () => {
  const fetchUpdateAsync = vi.fn(async () => ({ isNew: true }))
  // The first answer lets the check begin, the second is read after it and stops the download.
  const answers = [true, false]
  const result = await check({ isConsented: () => answers.shift() ?? false }, { fetchUpdateAsync })
  expect(result).toEqual({ kind: 'ota-unavailable' })
  expect(fetchUpdateAsync).not.toHaveBeenCalled()
})

test('who got the app from a store is told of the store', () => {
  // The translation returns its key, so the expected values are keys and not texts.
  const say = (isGooglePlayInstallation: boolean) =>
    manualUpdateCheckMessage(
      { kind: 'up-to-date' },
      { isTestFlightBuild: false, isGooglePlayInstallation, t: (key) => key },
    )
  expect([say(true), say(false)]).toEqual(['settings.version.googlePlayNoContentUpdate', 'settings.version.upToDate'])
})
