/*
 * Turns an untyped directory answer into device entries with dependable fields. The list itself
 * must be an array, or the read throws; each element then passes through readEntry, which rejects
 * one without a usable deviceId.
 */
import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting, readName, readText } from '@/lib/read-record'
import type { DeviceDirectoryEntry } from '../device-link-types'

const TEXTS = ['selfName', 'platform', 'appVersion', 'lastSeenAt']

function readEntry(value: unknown): DeviceDirectoryEntry | null {
  const entry = asRecord(value)
  const deviceId = readName(entry?.deviceId)
  if (!entry || !deviceId) return null
  // The raw fields are spread first so that the checked ones below overwrite them. Flags count
  // only as a literal true: 1 or 'true' gives false.
  return {
    ...entry,
    ...Object.fromEntries(TEXTS.map((name) => [name, readText(entry[name])])),
    deviceId,
    name: readText(entry.name) ?? '',
    deviceInfo: asRecord(entry.deviceInfo),
    online: entry.online === true,
    busy: entry.busy === true,
    remoteControlEnabled: entry.remoteControlEnabled === true,
    isSelf: entry.isSelf === true,
  }
}

/** The cloud's list of devices. An odd one costs itself; no list at all is a failed read, not "no computers". */
export function readDirectory(answer: unknown): { devices: DeviceDirectoryEntry[] } {
  const devices = asRecord(answer)?.devices
  if (!Array.isArray(devices)) throw new CodedError('INVALID_RESPONSE', 'the directory is no list of devices')
  return { devices: readFitting(devices, readEntry) }
}
