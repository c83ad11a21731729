/*
 * Checks that records are reused between two builds: when one computer stops responding, its
 * record changes while the record of the other stays the same object.
 */
import { expect, test } from 'vitest'
import { buildHomeProjectMachineIdentities } from './project-machines'

test('a change at one computer leaves the records of the others, and their headers undrawn', () => {
  const project = (deviceId: string) => ({ key: deviceId, deviceId, deviceName: deviceId }) as never
  const home = { deviceFilters: [], projects: [project('pc'), project('mac')], selectedDeviceId: null }
  const link = { status: 'online', getPresenceAvailability: () => true, revoked: new Set<string>() } as const
  const before = buildHomeProjectMachineIdentities(home, { ...link, unresponsive: new Set() })
  const after = buildHomeProjectMachineIdentities(home, { ...link, unresponsive: new Set(['mac']) }, before)
  // toBe compares identity, which is what spares the redraw; equal contents in a new object would
  // fail here.
  expect(after.get('pc')).toBe(before.get('pc'))
  expect(after.get('mac')).toEqual({ ...before.get('mac'), disconnected: true })
})
