import { expect, test } from 'vitest'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { DeviceDirectoryEntry } from '../provider/device-link-types'
import { toDeviceListItem, toDeviceListItems } from './device-list-items'
import { mergeDeviceViewsWithFreshPresence, patchDeviceViewsWithPresence } from './presence-freshness'

const NOW = Date.parse('2026-03-01T12:00:00.000Z')
const device = (more: Partial<DeviceDirectoryEntry> = {}): DeviceDirectoryEntry => ({
  ...{ deviceId: 'pc', name: 'Desk', platform: 'linux', online: true, remoteControlEnabled: true, isSelf: false },
  ...more,
})
const ago = (minutes: number) => ({ online: false, lastSeenAt: new Date(NOW - minutes * 60_000).toISOString() })

test.each([
  [{}, 'ready', true, '已允许远程控制'],
  [{ busy: true }, 'busy', true, '电脑端正在处理任务'],
  [{ deviceId: 'gone' }, 'access_revoked', false, '需要在电脑端恢复这台手机的访问权限'],
  [{ deviceId: 'gone', isSelf: true }, 'self', false, '当前手机'],
  [{ platform: 'android' }, 'ready', false, '已允许远程控制'],
  [ago(0.9), 'offline', false, '刚刚在线'],
  [ago(60), 'offline', false, '1 小时前在线'],
  [ago(7 * 24 * 60 - 60), 'offline', false, '6 天前在线'],
  [{ online: false, lastSeenAt: 'soon' }, 'offline', false, '上次在线时间未知'],
  [{ online: false }, 'offline', false, '从未上线'],
])('a device with %o', (more, state, canOpen, statusDetail) => {
  expect(toDeviceListItem(device(more), NOW, new Set(['gone']), null)).toMatchObject({ state, canOpen, statusDetail })
})

test('lists computers only, those that can be opened first', () => {
  const devices = [
    device({ deviceId: '1', name: 'Away', online: false }),
    device({ deviceId: '2', name: 'Zoo' }),
    device({ deviceId: '3', name: 'Phone', platform: 'ios' }),
    device({ deviceId: '4', name: 'Attic' }),
  ]
  expect(toDeviceListItems(devices, NOW).map((item) => item.device.name)).toEqual(['Attic', 'Zoo', 'Away'])
})

test('namesakes are numbered, and a computer without a name says so', () => {
  const directory = [device({ deviceId: 'b', name: 'Studio' }), device({ deviceId: 'a', name: ' studio' })]
  expect(deviceDisplayName('b', 'Studio', directory)).toBe('Studio (2)')
  expect(deviceDisplayName('a', 'studio', directory)).toBe('studio (1)')
  expect(deviceDisplayName('x', 'x', [], 'Unnamed')).toBe('Unnamed')
})

test('news of a computer that came while the directory was read is newer than its answer', () => {
  const before = [device()]
  const { devices, changed } = patchDeviceViewsWithPresence(
    before,
    { deviceId: 'pc', online: false, lastSeenAt: Number.NaN },
    'me',
  )
  expect([changed, devices[0]?.online, devices[0]?.name]).toEqual([true, false, 'Desk'])
  expect(mergeDeviceViewsWithFreshPresence(before, devices, new Set(['pc']))).toEqual(devices)
  expect(mergeDeviceViewsWithFreshPresence(before, devices, new Set())).toEqual(before)
  expect(patchDeviceViewsWithPresence(before, { deviceId: 'me', online: true }, 'me').changed).toBe(false)
})
