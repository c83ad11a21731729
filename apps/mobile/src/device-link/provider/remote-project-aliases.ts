import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import type { HostProjectAliasesSnapshot } from '@/labels/projects/project-aliases'
import {
  parseSyncedProjectOrderOwnerStamp,
  type SyncedProjectOrderOwnerStamp,
} from '@/labels/projects/synced-project-order'
import { CodedError } from '@/lib/coded-error'
import { useStore } from '@/lib/use-store'
import { createProjectAliasMirror, type ProjectAliasSnapshots } from './project-alias-mirror'

/** Whose aliases are shown; replaced as a whole, so that late answers can tell. */
interface AliasScope {
  ownerId: string | null
  accountGeneration: number
  /** The newest owner stamp of each computer. */
  stamps: Map<string, SyncedProjectOrderOwnerStamp>
  deviceIds: Set<string>
}

const createScope = (ownerId: string | null, accountGeneration: number): AliasScope => ({
  ownerId,
  accountGeneration,
  stamps: new Map(),
  deviceIds: new Set(),
})

const mirror = createProjectAliasMirror()
let scope = createScope(null, -1)

export const remoteProjectAliasesSnapshot = (): ProjectAliasSnapshots => mirror.getSnapshot()

export function useRemoteProjectAliases(): ProjectAliasSnapshots {
  return useStore({ get: mirror.getSnapshot, subscribe: mirror.subscribe })
}

export function setRemoteProjectAliasesAccount(ownerId: string | null, generation: number): void {
  if (scope.ownerId === ownerId && scope.accountGeneration === generation) return
  scope = createScope(ownerId, generation)
  mirror.clear()
}

/** Reads a computer's aliases. Never fails: names are an ornament. */
export async function refreshRemoteProjectAliases(
  deviceId: string,
  read: () => Promise<unknown>,
  isCurrent: () => boolean = () => true,
  invalidate = false,
): Promise<void> {
  const started = scope
  if (started.ownerId === null || !isCurrent()) return
  started.deviceIds.add(deviceId)
  const isWanted = (snapshot?: HostProjectAliasesSnapshot): boolean =>
    scope === started && isCurrent() && (!snapshot || acceptStamp(deviceId, snapshot.ownerStamp))
  const guardedRead = async () => {
    if (!isWanted()) throw new CodedError('SUPERSEDED', 'Project alias read superseded')
    return read()
  }
  try {
    await mirror[invalidate ? 'invalidate' : 'refresh'](deviceId, guardedRead, isWanted)
  } catch {
    // What was shown stays.
  }
}

/** Whether a push about changed aliases speaks for this account. One that names no owner never does. */
export function acceptRemoteProjectAliasesChanged(
  deviceId: string,
  ownerStamp: unknown,
  isCurrent: () => boolean = () => true,
): boolean {
  return isCurrent() && acceptStamp(deviceId, parseSyncedProjectOrderOwnerStamp(ownerStamp))
}

function acceptStamp(deviceId: string, stamp: SyncedProjectOrderOwnerStamp | undefined): boolean {
  if (!stamp || scope.ownerId === null || stamp.dataOwnerId !== scope.ownerId) return false
  if (stamp.ownerGeneration < (scope.stamps.get(deviceId)?.ownerGeneration ?? 0)) return false
  scope.stamps.set(deviceId, stamp)
  return true
}

/** Drops what is on its way, of one computer or all; the aliases shown stay. */
export function suspendRemoteProjectAliases(deviceId?: string): void {
  for (const id of deviceId === undefined ? scope.deviceIds : [deviceId]) {
    scope.stamps.delete(id)
    mirror.suspend(id)
  }
}

export function suspendRemoteProjectAliasesForReleasedTopics(deviceId: string, topics: readonly string[]): void {
  if (topics.includes(SESSIONS_TOPIC)) suspendRemoteProjectAliases(deviceId)
}

export function removeRemoteProjectAliases(deviceId: string): void {
  suspendRemoteProjectAliases(deviceId)
  scope.deviceIds.delete(deviceId)
  mirror.remove(deviceId)
}
