/*
 * Checks the channel choices both by what the functions answer and by what is left in storage.
 * Each test starts with freshly imported modules over an emptied store, and one that needs earlier
 * data calls startWith again with it. The flag and the meta record are looked up by their literal
 * keys, so a renamed key shows up here.
 */
import { beforeEach, expect, test, vi } from 'vitest'

const META = 'zephyn.mobile.update.beta.meta.v1'
const FLAG = 'zephyn.mobile.update.beta'
let store: typeof import('@/platform/storage/key-value-store').keyValueStore
let beta: typeof import('./beta-channel')
let channels: typeof import('./update-channel')
let canary: typeof import('./canary-channel')

/** The app as it starts with this in its storage. */
async function startWith(stored: Record<string, string>) {
  // Drops the loaded modules, so nothing held in memory outlives the restart. The store is
  // imported after this, so that the test and the channel modules share one instance.
  vi.resetModules()
  store = (await import('@/platform/storage/key-value-store')).keyValueStore
  await store.multiRemove(await store.getAllKeys())
  for (const [key, value] of Object.entries(stored)) await store.setItem(key, value)
  beta = await import('./beta-channel')
  canary = await import('./canary-channel')
  channels = await import('./update-channel')
}
const storedMeta = async () => JSON.parse((await store.getItem(META)) ?? 'null')
beforeEach(() => startWith({}))

test('the account’s canary goes over the user’s beta, and ends with the account', async () => {
  await beta.syncBetaChannel(true)
  await canary.syncCanaryChannel(true)
  expect(await channels.readUpdateChannel()).toBe('canary')
  await canary.clearCanaryChannel()
  // Asked without hydrating again: clearing the canary is enough to uncover the beta.
  expect(channels.resolveUpdateChannelForDevice()).toBe('beta')
})

test.each([
  ['a new device takes the organisation’s default', false, true],
  ['one that was in use before does not', true, false],
])('%s', async (_what, hadExistingDeviceId, isEnabled) => {
  await beta.prepareBetaChannelForDevice({ hadExistingDeviceId })
  expect(await beta.enableUncustomizedBetaChannel()).toBe(isEnabled)
  expect([beta.isBetaChannel(), await store.getItem(FLAG)]).toEqual([isEnabled, isEnabled ? 'true' : null])
  // Whoever has chosen is left alone.
  await beta.syncBetaChannel(false)
  expect(await beta.enableUncustomizedBetaChannel()).toBe(false)
})

test('an early choice is carried over; what can not be read is replaced by the user alone', async () => {
  await startWith({ [FLAG]: 'true' })
  expect(await beta.hydrateBetaChannel()).toBe(true)
  await beta.prepareBetaChannelForDevice({ hadExistingDeviceId: true })
  expect(await storedMeta()).toMatchObject({ userOverride: true, legacyMigrationHold: false })

  // Valid JSON, but of version 2: preparing must leave it untouched, and only the user's own
  // choice writes version 1 over it.
  await startWith({ [META]: '{"version":2}' })
  await beta.prepareBetaChannelForDevice({ hadExistingDeviceId: false })
  expect(await storedMeta()).toEqual({ version: 2 })
  await beta.syncBetaChannel(true)
  expect(await storedMeta()).toMatchObject({ version: 1, userOverride: true })
})

test('a choice that was not stored is not taken', async () => {
  await beta.hydrateBetaChannel()
  // Fails the next write alone; the error must reach the caller while the value in memory stays
  // false.
  vi.spyOn(store, 'setItem').mockRejectedValueOnce(new Error('disk full'))
  await expect(beta.syncBetaChannel(true)).rejects.toThrow('disk full')
  expect(beta.isBetaChannel()).toBe(false)
})
