/*
 * Checks the refresh of the widget store against made-up computers, with a fake `invoke` and a
 * fixed clock. Each test may fill `answers`, runs `refresh`, then looks at `asked` for who was
 * called in which order and at the returned store for what was kept or replaced. `beforeEach`
 * empties both, as the tests share them.
 */
import { beforeEach, expect, test } from 'vitest'
import type { DeviceDirectoryEntry, DeviceInvoke } from '@/device-link/provider/device-link-types'
import { refreshUsageWidgetStore } from './refresh-usage-widgets'
import type { UsageSnapshot, UsageWidgetStore } from './usage-widget-store'

const SNAPSHOT: UsageSnapshot = { version: 1, sources: [], usage: { daily: [], days: [] } }
const NOW = 5_000

const device = (deviceId: string, more: Partial<DeviceDirectoryEntry> = {}): DeviceDirectoryEntry => ({
  ...{ deviceId, name: deviceId, platform: 'linux', online: true, remoteControlEnabled: true, isSelf: false },
  ...more,
})
/**
 * Received at 1, not at NOW, so that a state kept from before can be told from one fetched in the
 * refresh.
 */
const kept = (deviceName: string) => ({ kind: 'snapshot', receivedAtMs: 1, deviceName, snapshot: SNAPSHOT }) as const
const stored = (autoDeviceId: string | null, ...ids: string[]): UsageWidgetStore => ({
  ...{ version: 2, autoDeviceId, computers: [] },
  states: Object.fromEntries(ids.map((id) => [id, kept(id)])),
})

let answers: Record<string, unknown>
let asked: string[]
const invoke = (async (deviceId: string) => {
  asked.push(deviceId)
  // A computer with no entry in `answers` replies with a valid snapshot; an Error as its entry
  // makes the call reject.
  const answer = answers[deviceId] ?? { ok: true, snapshot: SNAPSHOT }
  if (answer instanceof Error) throw answer
  return answer
}) as DeviceInvoke
const refresh = (previous: UsageWidgetStore | null, devices: DeviceDirectoryEntry[], pinned: string[] = []) =>
  refreshUsageWidgetStore(previous, devices, invoke, pinned, () => NOW)
const TOO_OLD = new Error('CHANNEL_NOT_ALLOWED: usage')

beforeEach(() => {
  answers = {}
  asked = []
})

test('the first computer that answers is shown; phones and closed computers are not even listed', async () => {
  // mac is asked first as the only darwin candidate, but a snapshot of version 2 is refused, so pc
  // comes next. gone is not among the devices, so both its state and its role as automatic choice
  // are dropped.
  answers.mac = { ok: true, snapshot: { version: 2 } }
  const devices = [
    device('pc', { selfName: 'Desk' }),
    device('mac', { platform: 'darwin' }),
    device('phone', { platform: 'android' }),
    device('closed', { remoteControlEnabled: false }),
    device('here', { isSelf: true }),
  ]
  const store = await refresh(stored('gone', 'mac', 'gone'), devices)
  expect(asked).toEqual(['mac', 'pc'])
  expect(store).toEqual({
    version: 2,
    autoDeviceId: 'pc',
    computers: [
      { id: 'pc', name: 'Desk' },
      { id: 'mac', name: 'mac' },
    ],
    states: { mac: kept('mac'), pc: { ...kept('Desk'), receivedAtMs: NOW } },
  })
})

test('computers that are off keep what they have said, also the pinned ones', async () => {
  const devices = [device('pc', { online: false }), device('mac', { online: false })]
  const store = await refresh(stored('pc', 'pc', 'mac'), devices, ['mac'])
  expect(asked).toEqual([])
  expect(store).toMatchObject({ autoDeviceId: 'pc', states: { pc: kept('pc'), mac: kept('mac') } })
})

test('an old computer asks for its update where it is pinned, or where there is no newer one', async () => {
  const update = { kind: 'update-desktop', receivedAtMs: NOW }
  answers = { old: TOO_OLD, older: TOO_OLD }
  const devices = [device('old'), device('older')]
  expect(await refresh(null, devices)).toMatchObject({ autoDeviceId: 'old', states: { old: update, older: update } })

  // new answers first as the remembered choice, so old is not asked and gets no state; older is
  // asked only because it is pinned.
  const mixed = await refresh(stored('new'), [...devices, device('new')], ['older'])
  expect(mixed.autoDeviceId).toBe('new')
  expect(Object.keys(mixed.states).sort()).toEqual(['new', 'older'])
  expect(mixed.states.older).toEqual(update)
})
