/*
 * Runs stored records through hydration and a device list through reconciliation, checking names,
 * order and that the given cache is left as it was.
 */
import { expect, test } from 'vitest'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { hydrateDeviceIdentityCache, reconcileDeviceIdentities } from './device-identity-cache'

const device = (deviceId: string, name: string, online = true): DeviceDirectoryEntry => ({
  ...{ deviceId, name, online, platform: 'linux', remoteControlEnabled: true, isSelf: false },
})

test('a name that is lost for a moment stays, and new computers come last', () => {
  // Places 0 and 1 are taken, so the next free one is 2.
  const cache = hydrateDeviceIdentityCache({ names: { a: ' Attic ' }, order: { b: 0, a: 1 } })
  // UNKNOWN counts as no name, so Attic stays. Places go out in reading order, new 2 and away 3,
  // with the offline computer behind the online ones.
  const read = [device('new', 'Aaa'), device('a', 'UNKNOWN'), device('away', 'Den', false), device('b', 'Zoo')]
  const { devices } = reconcileDeviceIdentities(read, cache)
  expect(devices.map(({ deviceId, name }) => [deviceId, name])).toEqual([
    ...[
      ['b', 'Zoo'],
      ['a', 'Attic'],
      ['new', 'Aaa'],
      ['away', 'Den'],
    ],
  ])
  expect(cache.names).toEqual({ a: 'Attic' })
})

// In the second row 2.9 floors to 2, -3 rises to 0, and the next place 3 beats the stored 1.
test.each([
  [null, {}, 0],
  [{ order: { a: 2.9, b: -3, ' ': 7, c: 'x' }, nextOrder: 1 }, { a: 2, b: 0 }, 3],
  [{ order: { a: 1 }, nextOrder: 9.5 }, { a: 1 }, 9],
  [{ nextOrder: -4 }, {}, 0],
])('a damaged record %o is mended', (value, order, nextOrder) => {
  expect(hydrateDeviceIdentityCache(value)).toEqual({ names: {}, order, nextOrder })
})
