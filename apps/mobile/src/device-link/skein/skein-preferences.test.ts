/*
 * Tests the stored skein preferences through restarts, failed writes and unreadable records.
 * `start` puts a record in the store and imports the module afresh, so that what a test sees
 * afterwards comes from storage and not from memory left by an earlier import.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { setActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { keyValueStore } from '@/platform/storage/key-value-store'

const KEY = 'zephyn.mobile.skein.preferences.v1'
const stored = async () => JSON.parse((await keyValueStore.getItem(KEY)) ?? 'null')

/** As after a start of the app. */
async function start(record: string | null) {
  vi.resetModules()
  vi.restoreAllMocks()
  await (record === null ? keyValueStore.removeItem(KEY) : keyValueStore.setItem(KEY, record))
  // The module loaded anew must share this very store; with its own copy it could miss the record
  // and the spy on `setItem`.
  vi.doMock('@/platform/storage/key-value-store', () => ({ keyValueStore }))
  return import('./skein-preferences')
}
beforeEach(() => setActiveSelfHostedRelay(null))

test('a choice holds at once and after a restart, and is taken back when it can’t be stored', async () => {
  const skein = await start(null)
  // Nothing has been read yet, so encryption is required whatever the choice may turn out to be.
  expect([skein.mobileSkeinRequiresEncryption(), skein.mobileSkeinAllowsLegacy()]).toEqual([true, false])
  // Two waits share one load: the generation ends at 1, not 2.
  await Promise.all([skein.waitForMobileSkeinPreferences(), skein.waitForMobileSkeinPreferences()])
  expect(skein.getMobileSkeinPreferences()).toEqual({
    ready: true,
    enabled: false,
    onlyEncrypted: false,
    generation: 1,
  })
  // Changes run one after the other, each merged into the last, so neither loses the other's
  // field.
  await Promise.all([
    skein.setMobileSkeinPreferences({ enabled: true }),
    skein.setMobileSkeinPreferences({ onlyEncrypted: true }),
  ])
  expect(await stored()).toEqual({ version: 1, enabled: true, onlyEncrypted: true })
  expect(skein.mobileSkeinRequiresEncryption()).toBe(true)

  const { generation } = skein.getMobileSkeinPreferences()
  vi.spyOn(keyValueStore, 'setItem').mockRejectedValueOnce(new Error('disk full'))
  await expect(skein.setMobileSkeinPreferences({ enabled: false })).rejects.toThrow('disk full')
  // Two steps up: one for switching off at once, one for taking it back.
  expect(skein.getMobileSkeinPreferences()).toMatchObject({ enabled: true, generation: generation + 2 })

  const next = await start(JSON.stringify(await stored()))
  await next.waitForMobileSkeinPreferences()
  expect(next.getMobileSkeinPreferences()).toMatchObject({ enabled: true, onlyEncrypted: true })
})

// One record is valid JSON of an unknown version, the other no JSON at all; both must end in the
// same error.
test.each(['{"version":2,"enabled":true,"onlyEncrypted":false}', 'half a rec'])(
  'a record that nobody can read keeps everything shut until the user switches off: %s',
  async (record) => {
    const skein = await start(record)
    await expect(skein.waitForMobileSkeinPreferences()).rejects.toThrow('SKEIN_PREFERENCES_UNREADABLE')
    await expect(skein.setMobileSkeinPreferences({ enabled: true })).rejects.toThrow('SKEIN_PREFERENCES_UNREADABLE')
    expect([skein.mobileSkeinRequiresEncryption(), skein.isMobileSkeinChoiceLost()]).toEqual([true, true])
    // Switching off is the one change let through, and it replaces the record.
    await skein.setMobileSkeinPreferences({ enabled: false })
    expect(await stored()).toEqual({ version: 1, enabled: false, onlyEncrypted: false })
    expect([skein.mobileSkeinAllowsLegacy(), skein.isMobileSkeinChoiceLost()]).toEqual([true, false])
  },
)
