import { sessionProjectDirectory } from 'tamber-shared/project-dirs'
import type { OpenRecord } from 'tamber-shared/records'
import { readName } from '@/lib/read-record'
import { type HostProjectAliasesSnapshot, projectAliasComparisonKey } from './project-aliases'
import { deviceProjectKeyPrefix, normalizeProjectOrderPath } from './project-order-keys'

/** Each computer's aliases under its id, or single aliases under the phone's project keys. */
export type ProjectAliasMap = ReadonlyMap<string, HostProjectAliasesSnapshot | string>

const indexes = new WeakMap<HostProjectAliasesSnapshot, ReadonlyMap<string, string>>()

function aliasIndex(snapshot: HostProjectAliasesSnapshot): ReadonlyMap<string, string> {
  const known = indexes.get(snapshot)
  if (known) return known
  const index = new Map<string, string>()
  for (const { projectKey, alias } of snapshot.aliases) {
    const key = projectAliasComparisonKey(projectKey, snapshot.platform)
    if (key !== null && !index.has(key)) index.set(key, alias)
  }
  indexes.set(snapshot, index)
  return index
}

/** The name that the user gave to the one project that all these sessions share. */
export function resolveProjectAliasForSessions(
  sessions: readonly OpenRecord[],
  aliases: ProjectAliasMap | null | undefined,
  fallbackDeviceId?: string,
): string | null {
  if (!aliases || aliases.size === 0) return null
  let shared: { place: string; alias: string | null } | null = null
  for (const session of sessions) {
    const found = aliasOf(session, aliases, fallbackDeviceId)
    if (!found || (shared && shared.place !== found.place)) return null
    shared = found
  }
  return shared?.alias ?? null
}

function aliasOf(session: OpenRecord, aliases: ProjectAliasMap, fallbackDeviceId?: string) {
  // A computer that was set up again names its projects under its new id only.
  const deviceId = readName(session.canonicalDeviceId) ?? readName(session.deviceLinkDeviceId) ?? fallbackDeviceId
  const directory = sessionProjectDirectory(session as Parameters<typeof sessionProjectDirectory>[0])
  const machine = readName(session.remoteHostId)
  if (!deviceId || !directory) return null
  const snapshot = aliases.get(deviceId)
  if (typeof snapshot !== 'object') {
    // Single aliases know nothing of the other machines on which a computer works.
    if (machine) return null
    const key = remoteProjectAliasKey(deviceId, directory)
    const alias = aliases.get(key)
    return { place: key, alias: typeof alias === 'string' ? alias : null }
  }
  const projectKey = machine ? `remote:${encodeURIComponent(machine)}:${directory}` : `local:${directory}`
  const key = projectAliasComparisonKey(projectKey, snapshot.platform)
  return key && { place: JSON.stringify([deviceId, key]), alias: aliasIndex(snapshot).get(key) ?? null }
}

export const remoteProjectAliasKey = (deviceId: string, path: string): string =>
  deviceProjectKeyPrefix(deviceId) + normalizeProjectOrderPath(path)
