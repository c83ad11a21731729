/*
 * Tests how the coordinator, the startup update, the emergency recovery and the reload guard
 * behave together, without a server. Clients are plain objects that offer one fixed update, and
 * the coordinator's headers and baseline live in an object that the tests can look into. The guard
 * is the real one on the key-value store, so its record outlasts a single test unless it is
 * removed.
 */
import { expect, test } from 'vitest'
import { createDeferred } from '@/lib/deferred'
import { keyValueStore } from '@/platform/storage/key-value-store'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import type { UpdateChannel } from '../channels/update-channel'
import {
  clearOtaReloadGuardIfLaunched,
  readOtaReloadGuard,
  recordOtaReload,
  shouldBlockOtaReload,
} from './reload-guard'
import { createOtaRequestCoordinator, SHARED_OTA_CLIENT_ID } from './request-coordinator'
import { runEmergencyOtaRecovery, runStartupOtaUpdate, type StartupOtaPorts } from './startup-update'

/**
 * Check and fetch name the same update. The reload merely resolves, so a test can go on after it
 * and play the next start.
 */
const offers = (id: string): BundleClient => ({
  checkForUpdateAsync: async () => ({ isAvailable: true, manifest: { id } }),
  fetchUpdateAsync: async () => ({ isNew: true, manifest: { id } }),
  reloadAsync: async () => undefined,
})

/**
 * `phone` holds what the device would keep. Passing its baseline to another call plays a restart:
 * the storage stays, the coordinator's memory is gone.
 */
function coordinate(client: BundleClient, stored: string | null = null) {
  const phone = { headers: {} as Record<string, string>, baseline: stored }
  const coordinator = createOtaRequestCoordinator({
    client,
    readBaseline: async () => phone.baseline,
    writeBaseline: async (text) => {
      phone.baseline = text
    },
    setRequestHeaders: (headers) => {
      phone.headers = headers
    },
  })
  // The running id is in capitals while the coordinator compares in lower case, so these runs
  // cover the conversion too. `more` comes last and can replace any of the values.
  const run = <Result>(channel: UpdateChannel, work: (client: BundleClient) => Promise<Result>, more = {}) =>
    coordinator.run(
      { updateUrl: 'https://u.example/manifest', channel, currentUpdateId: 'OLD', currentRuntimeVersion: '1', ...more },
      work,
    )
  return { phone, run }
}

test('a check leaves the headers as the running scripts need them; new scripts keep those that they came with', async () => {
  const { phone, run } = coordinate(offers('NEW'))
  await run('release', (client) => client.checkForUpdateAsync())
  // Nothing was stored, so the run noted a legacy baseline for the release channel, which has no
  // headers of its own. Those are what it goes back to.
  expect(phone.headers).toEqual({})
  await run('beta', async (client) => {
    // Looked at during the run, while the headers of the asked channel are set.
    expect(phone.headers).toEqual({ 'x-zephyn-update-channel': 'beta', 'eas-client-id': SHARED_OTA_CLIENT_ID })
    return client.fetchUpdateAsync()
  })
  // The fetch has saved a shared baseline for beta, so going back now leads to the same headers as
  // during the run.
  expect(phone.headers).toEqual({ 'x-zephyn-update-channel': 'beta', 'eas-client-id': SHARED_OTA_CLIENT_ID })
  expect(JSON.parse(phone.baseline ?? '')).toMatchObject({ mode: 'shared', updateId: 'new', channel: 'beta' })
})

test('the scripts that run are never offered as new ones', async () => {
  // 'old' is the running 'OLD' in another case.
  const { run } = coordinate(offers('old'))
  expect(await run('release', (client) => client.checkForUpdateAsync())).toEqual({ isAvailable: false })
  expect(await run('release', (client) => client.fetchUpdateAsync())).toEqual({ isNew: false })
})

test('fetched scripts are not fetched twice, but get another chance when a start has not taken them', async () => {
  const { phone, run } = coordinate(offers('NEW'))
  await run('release', (client) => client.fetchUpdateAsync())
  // The same coordinator remembers 'new' as fetched and waiting, so the offer is hidden.
  expect(await run('release', (client) => client.checkForUpdateAsync())).toEqual({ isAvailable: false })
  // 'OLD' runs again after the restart, so the fetched scripts were not taken. The stored shared
  // baseline fits through runtime version '1', but nothing is remembered as fetched, and 'NEW' is
  // offered once more.
  const restarted = coordinate(offers('NEW'), phone.baseline)
  expect(await restarted.run('release', (client) => client.checkForUpdateAsync())).toMatchObject({ isAvailable: true })
})

test('the next request waits for a call that outlived its limit', async () => {
  const slow = createDeferred<{ isAvailable: boolean }>()
  const { run } = coordinate({ ...offers('NEW'), checkForUpdateAsync: () => slow.promise })
  // The check stays open until the test resolves it, so the limit of 5 ms is sure to pass first.
  const first = run('beta', (client) => client.checkForUpdateAsync(), { checkTimeoutMs: 5 })
  let hasBegun = false
  const second = run('release', async () => {
    hasBegun = true
  })
  await expect(first).rejects.toThrow('ota-request-timeout(5ms)')
  // Long enough for the second run to begin if the queue did not hold it back.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(hasBegun).toBe(false)
  // The end of the late check frees the queue, even though its caller was already turned away.
  slow.resolve({ isAvailable: false })
  await second
  expect(hasBegun).toBe(true)
})

const ports = (client: BundleClient, change: Partial<StartupOtaPorts> = {}): StartupOtaPorts => ({
  ...client,
  enabled: true,
  isEmergencyLaunch: () => false,
  currentUpdateId: () => 'old',
  // The same wiring as at the real start, so that the limit of reloads is tested with stored
  // counts.
  isReloadBlocked: async (id) => shouldBlockOtaReload(await readOtaReloadGuard(), id),
  recordReload: recordOtaReload,
  ...change,
})

test('scripts that never get to their first screen are started twice, then others are waited for', async () => {
  // Starts from an empty guard, whatever was recorded before.
  await keyValueStore.removeItem('zephyn.mobile.update.reloadGuard')
  const start = (id: string) => runStartupOtaUpdate(ports(offers(id)))
  // The first start records 1 and the second 2; the third finds 2, which reaches the limit, and
  // does not reload.
  expect([await start('bad'), await start('bad'), await start('bad')]).toEqual([
    'reloading',
    'reloading',
    'reload-blocked',
  ])
  // The recovery asks the same guard and leaves the blocked scripts unfetched.
  expect(await runEmergencyOtaRecovery(ports(offers('bad')))).toBe('known-bad')
  // Another id is not blocked, and recording it replaces the record of 'bad'.
  expect(await start('good')).toBe('reloading')
  await clearOtaReloadGuardIfLaunched('good')
  expect(await readOtaReloadGuard()).toEqual({ targetUpdateId: null, reloadCount: 0 })
})

// Each row gives a name, changes to the client, changes to the ports and the expected outcome.
test.each([
  ['no update', { checkForUpdateAsync: async () => ({ isAvailable: false }) }, {}, 'up-to-date'],
  ['a server that hangs', { checkForUpdateAsync: () => new Promise<never>(() => undefined) }, {}, 'error'],
  ['the fallback after a failed start', {}, { isEmergencyLaunch: () => true }, 'emergency-launch'],
  ['the scripts that run', {}, { currentUpdateId: () => 'new' }, 'already-running'],
] as const)('with %s the app goes on', async (_what, client, change, outcome) => {
  // The hanging check never settles, so this short limit alone ends that case.
  const limits = { checkTimeoutMs: 10 }
  expect(await runStartupOtaUpdate(ports({ ...offers('new'), ...client }, change), limits)).toBe(outcome)
})
