/*
 * Checks the texts of the settings with small changes to one shared input. The tables cover the
 * relay's state and the choice between name and address; the last test builds the debug rows
 * alone.
 */
import { expect, test } from 'vitest'
import { i18n } from '@/i18n/i18n'
import { buildMobileDebugRows, buildMobileSettingsOverview, type SettingsOverviewInput } from './settings-overview'

// The expected texts below are the English ones.
i18n.changeLanguage('en')

const input: SettingsOverviewInput = {
  relayStatus: 'online',
  deviceName: ' ',
  platform: 'android',
  authBaseUrl: 'https://auth.example',
}
/**
 * Built from local parts, because the overview shows local hours; the expected time so holds in
 * any time zone.
 */
const at = (hours: number, minutes: number, seconds: number) => new Date(2026, 6, 7, hours, minutes, seconds).getTime()

// A sync time of 0 counts as none, and a time is shown only when online: the connecting row has
// one and still gets the hint.
test.each([
  [{ lastSyncedAt: at(9, 5, 3) }, 'Connected', 'Last synced at 09:05:03', 'ready'],
  [{ lastSyncedAt: 0 }, 'Connected', 'Your tasks can be synced', 'ready'],
  [
    { relayStatus: 'connecting', lastSyncedAt: 1 },
    'Connecting',
    'Tasks update as soon as the connection stands',
    'busy',
  ],
  [{ relayStatus: 'what?' }, 'Not connected', 'The connection returns when this app can reach the network', 'off'],
])('the way to the relay: %o', (change, relayLabel, relayDetail, relayTone) => {
  const { header } = buildMobileSettingsOverview({ ...input, ...change })
  expect(header).toMatchObject({ relayLabel, relayDetail, relayTone })
})

// Both values are trimmed before they are compared, so the leading space in the last row does not
// bring the address back.
test.each([
  [{}, 'Not signed in', undefined],
  [{ userEmail: 'ada@example.com' }, 'ada@example.com', undefined],
  [{ userName: 'Ada ', userEmail: 'ada@example.com' }, 'Ada', 'ada@example.com'],
  [{ userName: 'ada@example.com', userEmail: ' ada@example.com' }, 'ada@example.com', undefined],
])('an address is never shown twice: %o', (change, name, email) => {
  const { header } = buildMobileSettingsOverview({ ...input, ...change })
  expect(header).toMatchObject({ name, deviceName: 'This device' })
  expect(header.email).toBe(email)
})

test('only what is known can be copied, and what is empty has no row', () => {
  const rows = buildMobileDebugRows({ userId: ' ', deviceId: 'phone-1', authBaseUrl: '' })
  // The empty server address has lost its row, and a missing region reads as CN.
  expect(rows.map(({ value, copyValue }) => [value, copyValue])).toEqual([
    ['Not known yet', undefined],
    ['phone-1', 'phone-1'],
    ['CN', undefined],
  ])
})
