import { readText } from '@/lib/read-record'
import { isSharedTaskPeer } from './scoped-peers'

export interface NamedDevice {
  readonly deviceId: string
  readonly name: string
}
export interface DeviceIdentity {
  readonly knownDeviceIds: ReadonlySet<string>
  readonly uniqueDeviceIdByName: ReadonlyMap<string, string>
}

const NAMELESS = new Set(['', 'unknown', 'no'])

/** Null for a name that stands for none, and makes no two computers the same. */
export function normalizeDeviceDisplayName(name: unknown): string | null {
  const trimmed = readText(name)?.trim() ?? ''
  return NAMELESS.has(trimmed.toLowerCase()) ? null : trimmed
}

/** A computer that was set up again has a new id and its old name: sessions under the old id still belong to it. */
export function buildDeviceIdentity(
  known: readonly NamedDevice[],
  directory: readonly NamedDevice[] = [],
): DeviceIdentity {
  const knownDeviceIds = new Set<string>()
  const knownByName = new Map<string, string[]>()
  for (const { deviceId, name } of known) {
    const id = deviceId.trim()
    if (!id) continue
    knownDeviceIds.add(id)
    const key = normalizeDeviceDisplayName(name)
    if (key) knownByName.set(key, [...(knownByName.get(key) ?? []), id])
  }
  const othersByName = new Map<string, Set<string>>()
  for (const { deviceId, name } of directory) {
    const id = deviceId.trim()
    const key = normalizeDeviceDisplayName(name)
    if (id && key && !knownDeviceIds.has(id)) othersByName.set(key, (othersByName.get(key) ?? new Set()).add(id))
  }
  const uniqueDeviceIdByName = new Map<string, string>()
  for (const [key, [id, ...namesakes]] of knownByName) {
    if (id && namesakes.length === 0 && (othersByName.get(key)?.size ?? 0) <= 1) uniqueDeviceIdByName.set(key, id)
  }
  return { knownDeviceIds, uniqueDeviceIdByName }
}

export function resolveCanonicalDeviceId(deviceId: string, name: string, identity: DeviceIdentity): string {
  const id = deviceId.trim()
  if (!id) return deviceId
  // Another person's task may carry any name; it is no computer of this account.
  const key = identity.knownDeviceIds.has(id) || isSharedTaskPeer(id) ? null : normalizeDeviceDisplayName(name)
  return (key && identity.uniqueDeviceIdByName.get(key)) ?? id
}
