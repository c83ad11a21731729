/*
 * Keeps the phone's list of computers in step with pushed presence and with directory reads that
 * may finish late. A push is laid over the known entry, and the result also says whether anything
 * changed and whether the computer has just become controllable. The tracker numbers each mark, so
 * a caller can note the epoch before reading the directory and afterwards ask which devices were
 * marked since. Entries of those devices are then taken from the live list and the rest from the
 * directory. The merges return new arrays; only the tracker is changed in place.
 */
import type { DeviceDirectoryEntry, PresenceSnapshot } from '../provider/device-link-types'
import { type DeviceAccessState, isControllableDevice } from './device-list-items'

/** What happens to a computer's tasks on the phone: "hard" takes them away, "soft" only marks them as away. */
export function deviceMirrorCleanupDisposition(state: DeviceAccessState | string): 'keep' | 'soft' | 'hard' {
  // A state not named here, including an unknown string, gives "keep", so tasks are taken away for
  // the two explicit states alone.
  if (state === 'offline') return 'soft'
  return state === 'remote_disabled' || state === 'access_revoked' ? 'hard' : 'keep'
}

export interface PresencePatch {
  devices: readonly DeviceDirectoryEntry[]
  device: DeviceDirectoryEntry
  changed: boolean
  becameControllable: boolean
}

/** One pushed presence laid over the directory; the phone itself is never added. */
export function patchDeviceViewsWithPresence(
  devices: readonly DeviceDirectoryEntry[],
  presence: PresenceSnapshot,
  ownDeviceId: string,
): PresencePatch {
  const { deviceId, online } = presence
  const before = devices.find((device) => device.deviceId === deviceId)
  // Text joined with || falls back to the known value when the push has an empty string, while ??
  // falls back for null or undefined only. Busy and remote control are never carried over: an
  // offline computer, or a push without those flags, gives false.
  const device: DeviceDirectoryEntry = {
    deviceId,
    name: presence.deviceName || before?.name || 'unknown',
    selfName: presence.selfName ?? before?.selfName ?? null,
    deviceInfo: presence.deviceInfo ?? before?.deviceInfo ?? null,
    platform: presence.platform || before?.platform || null,
    appVersion: presence.appVersion || before?.appVersion || null,
    lastSeenAt: isoTime(presence.lastSeenAt) ?? before?.lastSeenAt ?? null,
    online,
    busy: online && presence.busy === true,
    remoteControlEnabled: online && presence.remoteControlEnabled === true,
    isSelf: before ? before.isSelf : ownDeviceId !== '' && deviceId === ownDeviceId,
  }
  // True only on the step from not controllable, or not known, to controllable; a repeated push
  // for a controllable computer gives false.
  const becameControllable = !(before && isControllableDevice(before)) && isControllableDevice(device)
  if (!before && device.isSelf) return { devices, device, changed: false, becameControllable: false }
  // Equal content hands back the same array and the same entry, so callers that compare by
  // reference see no change.
  if (before && contentOf(before) === contentOf(device)) {
    return { devices, device: before, changed: false, becameControllable }
  }
  const next = before ? devices.map((other) => (other === before ? device : other)) : [...devices, device]
  return { devices: next, device, changed: true, becameControllable }
}

/** Null for a time that cannot be written: the last known one then stays. */
function isoTime(time: number | undefined): string | null {
  // Zero and undefined both become an invalid date here. The check below must come before
  // toISOString, which throws a RangeError for such a date.
  const date = new Date(time || Number.NaN)
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}

/**
 * The fields are written in a fixed order with null for missing ones, so key order and undefined
 * against null make no difference. A field left out here could change without being noticed.
 */
function contentOf(device: DeviceDirectoryEntry): string {
  const { cpuLabel, memoryGb, osVersion, modelLabel } = device.deviceInfo ?? {}
  return JSON.stringify([
    [device.name, device.selfName ?? null, device.platform, device.appVersion, device.lastSeenAt],
    [cpuLabel ?? null, memoryGb ?? null, osVersion ?? null, modelLabel ?? null],
    [device.online, device.busy, device.remoteControlEnabled, device.isSelf],
  ])
}

export interface PresenceFreshnessTracker {
  epoch: number
  epochByDevice: Map<string, number>
}
export const createPresenceFreshnessTracker = (): PresenceFreshnessTracker => ({ epoch: 0, epochByDevice: new Map() })

export function markPresenceFresh(tracker: PresenceFreshnessTracker, deviceId: string): void {
  tracker.epoch += 1
  tracker.epochByDevice.set(deviceId, tracker.epoch)
}

/** The devices heard of since the epoch was noted. */
export function collectFreshPresenceDeviceIds(tracker: PresenceFreshnessTracker, since: number): Set<string> {
  // Strictly greater: with 3 noted, a device marked at 3 is left out and one marked next, at 4, is
  // in.
  return new Set([...tracker.epochByDevice].filter(([, epoch]) => epoch > since).map(([deviceId]) => deviceId))
}

/** A presence that came while the directory was read is newer than its answer. */
export function mergeDeviceViewsWithFreshPresence(
  directory: readonly DeviceDirectoryEntry[],
  live: readonly DeviceDirectoryEntry[],
  fresh: ReadonlySet<string>,
): DeviceDirectoryEntry[] {
  const newer = new Map(live.filter(({ deviceId }) => fresh.has(deviceId)).map((device) => [device.deviceId, device]))
  const merged = directory.map((device) => newer.get(device.deviceId) ?? device)
  // Fresh devices that the directory does not list yet are appended. With directory A, B and fresh
  // B, C the result is A, live B, C.
  const listed = new Set(directory.map(({ deviceId }) => deviceId))
  return [...merged, ...[...newer.values()].filter(({ deviceId }) => !listed.has(deviceId))]
}

/**
 * Counts every live entry as fresh, so the directory only adds devices that the live list lacks.
 */
export const mergeDeviceViewsForStaleDirectory = (
  directory: readonly DeviceDirectoryEntry[],
  live: readonly DeviceDirectoryEntry[],
): DeviceDirectoryEntry[] =>
  mergeDeviceViewsWithFreshPresence(directory, live, new Set(live.map(({ deviceId }) => deviceId)))
