/*
 * Works out the next widget store from the previous one, the device list and fresh answers. It
 * drops the states of computers that are no longer eligible, asks the candidates in turn until one
 * answers, then asks the pinned ones not yet reached. The outcomes gathered on the way decide
 * which outdated computers show a request to update, so that step must follow both rounds. A call
 * that fails becomes an outcome and does not reject the refresh.
 */
import { HOST } from 'tamber-shared/channels'
import type { DeviceDirectoryEntry, DeviceInvoke } from '@/device-link/provider/device-link-types'
import { asRecord } from '@/lib/read-record'
import type { UsageSnapshot, UsageWidgetComputerState, UsageWidgetStore } from './usage-widget-store'

type Outcome = 'answered' | 'failed' | 'too-old'

const NOT_COMPUTERS = ['ios', 'android', 'web']

const nameOf = (device: DeviceDirectoryEntry): string => device.selfName || device.name

/**
 * A missing platform counts as a computer. Being online plays no part here, so a computer that is
 * off stays listed and keeps its state.
 */
const isWidgetComputer = ({ isSelf, remoteControlEnabled, platform }: DeviceDirectoryEntry): boolean =>
  !isSelf && remoteControlEnabled && !NOT_COMPUTERS.includes(platform ?? '')

/** The computers to ask, the best one first. */
export function usageWidgetCandidates(
  devices: readonly DeviceDirectoryEntry[],
  preferredDeviceId: string | null = null,
): DeviceDirectoryEntry[] {
  // With pc (linux) before mac (darwin) in the list, the order is mac, pc; if pc is preferred, it
  // is pc, mac. Equal ranks keep the order of the device list, since the sort is stable.
  const rank = ({ deviceId, platform }: DeviceDirectoryEntry) =>
    deviceId === preferredDeviceId ? 0 : platform === 'darwin' ? 1 : 2
  return devices.filter((device) => device.online && isWidgetComputer(device)).sort((a, b) => rank(a) - rank(b))
}

/** What the widgets shall show now. Computers that do not answer keep what they have said before. */
export async function refreshUsageWidgetStore(
  previous: UsageWidgetStore | null,
  devices: readonly DeviceDirectoryEntry[],
  invoke: DeviceInvoke,
  pinnedDeviceIds: readonly string[] = [],
  now: () => number = Date.now,
): Promise<UsageWidgetStore> {
  const computers = devices.filter(isWidgetComputer)
  const isKnown = (id: string | null | undefined) => computers.some(({ deviceId }) => deviceId === id)
  const states = new Map(Object.entries(previous?.states ?? {}).filter(([id]) => isKnown(id)))
  let autoDeviceId = isKnown(previous?.autoDeviceId) ? (previous?.autoDeviceId ?? null) : null
  const candidates = usageWidgetCandidates(devices, autoDeviceId)
  const outcomes = new Map<string, Outcome>()

  const ask = async (device: DeviceDirectoryEntry) => {
    const { outcome, state } = await askComputer(device, invoke, now)
    // A failed or too old computer brings no state, so its earlier one stays in place.
    if (state) states.set(device.deviceId, state)
    outcomes.set(device.deviceId, outcome)
    return outcome === 'answered'
  }
  const answering = await firstThat(candidates, ask)
  if (answering) autoDeviceId = answering.deviceId
  for (const id of pinnedDeviceIds) {
    const pinned = candidates.find(({ deviceId }) => deviceId === id)
    // Skips a computer that the first round, or the same id earlier among the pins, has already
    // asked.
    if (pinned && !outcomes.has(id)) await ask(pinned)
  }

  // `every` is true for an empty list, hence the check of the length. A candidate that was not
  // asked has no outcome and makes this false.
  const areAllTooOld = candidates.length > 0 && candidates.every(({ deviceId }) => outcomes.get(deviceId) === 'too-old')
  if (areAllTooOld) autoDeviceId = candidates[0]?.deviceId ?? null
  // As long as some candidate is not too old, an unpinned outdated one keeps whatever state it
  // had.
  for (const [id, outcome] of outcomes)
    if (outcome === 'too-old' && (areAllTooOld || pinnedDeviceIds.includes(id)))
      states.set(id, { kind: 'update-desktop', receivedAtMs: now() })

  return {
    version: 2,
    autoDeviceId,
    computers: computers.map((device) => ({ id: device.deviceId, name: nameOf(device) })),
    states: Object.fromEntries(states),
  }
}

async function firstThat<Item>(items: readonly Item[], test: (item: Item) => Promise<boolean>) {
  for (const item of items) if (await test(item)) return item
}

async function askComputer(
  device: DeviceDirectoryEntry,
  invoke: DeviceInvoke,
  now: () => number,
): Promise<{ outcome: Outcome; state?: UsageWidgetComputerState }> {
  try {
    const answer = asRecord(await invoke(device.deviceId, HOST.getUsageWidgetSnapshot.channel))
    if (answer?.ok !== true || !isUsageSnapshot(answer.snapshot)) return { outcome: 'failed' }
    const { snapshot } = answer
    const state = { kind: 'snapshot', receivedAtMs: now(), deviceName: nameOf(device), snapshot } as const
    return { outcome: 'answered', state }
  } catch (error) {
    // Anything can be thrown, and taking fields from null would throw again. Code and message are
    // joined because the mark may stand in either.
    const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown }
    return { outcome: `${code} ${message}`.includes('CHANNEL_NOT_ALLOWED') ? 'too-old' : 'failed' }
  }
}

function isUsageSnapshot(value: unknown): value is UsageSnapshot {
  const snapshot = asRecord(value)
  const usage = asRecord(snapshot?.usage)
  return (
    snapshot?.version === 1 &&
    Array.isArray(snapshot.sources) &&
    Array.isArray(usage?.daily) &&
    Array.isArray(usage.days)
  )
}
