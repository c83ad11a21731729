/*
 * Checks how stored consent is read at startup and when an earlier login may count as consent. A
 * map replaces the key-value store, and each start imports the module afresh, because its state
 * lives in module variables.
 */
import { beforeEach, expect, test, vi } from 'vitest'

/**
 * Hoisted because `vi.mock` is moved above ordinary declarations.
 */
const items = vi.hoisted(() => new Map<string, string>())
vi.mock('@/platform/storage/key-value-store', () => ({
  keyValueStore: {
    getItem: async (key: string) => items.get(key) ?? null,
    setItem: async (key: string, value: string) => void items.set(key, value),
    removeItem: async (key: string) => void items.delete(key),
  },
}))
const KEY = 'zephyn.mobile.analytics.consent'
/** A fresh process that finds this in the store. */
async function startWith(stored?: string) {
  items.clear()
  if (stored !== undefined) items.set(KEY, stored)
  vi.resetModules()
  return import('./analytics-consent')
}
beforeEach(() => items.clear())

// Only a literal true is consent, and a stored `enabled` of false overrides it.
test.each([
  ['{"consent":true}', true],
  ['{"consent":true,"enabled":false}', false],
  ['{"consent":"yes"}', false],
  ['not json', false],
])('with %s stored, analytics may run: %s', async (stored, expected) => {
  const consent = await startWith(stored)
  await consent.hydrateAnalyticsConsent()
  expect(consent.isAnalyticsAllowed()).toBe(expected)
})

test('an earlier login counts as consent only where nobody was ever asked', async () => {
  const fresh = await startWith()
  expect(await fresh.migrateExistingLoginAsConsented()).toBe(true)
  await fresh.clearAnalyticsConsent()
  expect(await fresh.migrateExistingLoginAsConsented()).toBe(false)

  // Clearing writes a record even into an empty store, which is what blocks the migration
  // afterwards.
  const signedOutAtOnce = await startWith()
  await signedOutAtOnce.clearAnalyticsConsent()
  expect(await signedOutAtOnce.migrateExistingLoginAsConsented()).toBe(false)
})
