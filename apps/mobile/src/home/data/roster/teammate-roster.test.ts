/*
 * Runs a roster over two fake computers that give the same manifest when they answer, with b
 * refusing at first. It checks who is asked again after a failure, and that the three target lists
 * outlive a moment in which the devices are unknown.
 */
import { expect, test } from 'vitest'
import { type DeviceListItem, toDeviceListItem } from '@/device-link/devices/device-list-items'
import { CodedError } from '@/lib/coded-error'
import { ManualClock, settle } from '@/lib/manual-clock'
import { TeammateRoster } from './teammate-roster'

const computer = (deviceId: string): DeviceListItem =>
  toDeviceListItem({
    ...{ deviceId, name: deviceId, platform: 'linux', lastSeenAt: null },
    ...{ online: true, busy: false, remoteControlEnabled: true, isSelf: false },
  })
const place = { title: 'Those who help', placement: 'home-scope' }
const manifest = {
  collections: [
    { id: 'teammates', resourceKind: 'bot', ...place, actions: [{ id: 'open-create', label: 'New' }] },
    { id: 'bot-groups', resourceKind: 'bot-group', ...place },
  ],
}

test('a computer that did not answer is asked again alone; while no computer is known, all teammates stay', async () => {
  const clock = new ManualClock()
  const asked: string[] = []
  const away = new Set(['b'])
  let devices: DeviceListItem[] | null = ['a', 'b'].map(computer)
  const invoke = async <Result>(deviceId: string): Promise<Result> => {
    asked.push(deviceId)
    if (away.has(deviceId)) throw new CodedError('DEVICE_UNRESPONSIVE')
    // The manifest has a teammate collection with the create action and a group collection, so a
    // computer that answers lands in all three lists at once.
    return manifest as Result
  }
  const link = () => ({ status: 'online' as const, invoke, openLink: async () => ({}) as never })
  const roster = new TeammateRoster({ link, devices: () => devices, userId: 'me' }, clock)
  const stop = roster.activate()
  const lists = () => {
    const { targets, createTargets, groupTargets } = roster.state.get()
    return [targets, createTargets, groupTargets].map((list) => list.map(({ deviceId }) => deviceId).join(' '))
  }
  await settle(100)
  // Nothing was known of b before, so its failure leaves it out of the lists instead of keeping an
  // earlier entry.
  expect(lists()).toEqual(['a', 'a', 'a'])
  expect(roster.state.get()).toMatchObject({ settled: true, loading: false, error: expect.any(String) })
  away.clear()
  await clock.advance(900)
  await settle(100)
  expect(asked).toEqual(['a', 'b', 'b'])
  expect(lists()).toEqual(['a b', 'a b', 'a b'])
  // With null for devices the pass ends before it compares anything, so the lists are not emptied.
  devices = null
  await roster.request('changed')
  expect(lists()).toEqual(['a b', 'a b', 'a b'])
  stop()
})
