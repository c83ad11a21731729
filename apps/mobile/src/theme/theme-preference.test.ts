/*
 * Checks that a saved theme comes back on the next read, that any other stored text follows the
 * device, and how preference and device scheme combine into a mode.
 */
import { expect, test } from 'vitest'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { readThemePreference, resolveThemeMode, saveThemePreference } from './theme-preference'

const KEY = 'zephyn.mobile.theme-preference.v1'

test('a chosen theme is there after a restart; following the device leaves nothing behind', async () => {
  await saveThemePreference('dark')
  expect(await readThemePreference()).toBe('dark')
  await saveThemePreference('system')
  // Choosing "system" removes the entry, so "never chosen" and "follow the device" are one state
  // in the store.
  expect(await keyValueStore.getItem(KEY)).toBeNull()
})

test.each(['system', '', 'Dark', 'blue'])('a stored "%s" follows the device', async (stored) => {
  await keyValueStore.setItem(KEY, stored)
  expect(await readThemePreference()).toBe('system')
})

test.each([
  ['system', 'dark', 'dark'],
  ['system', null, 'light'],
  ['light', 'dark', 'light'],
] as const)('%s on a device in %s mode is %s', (preference, device, mode) => {
  expect(resolveThemeMode(preference, device)).toBe(mode)
})
