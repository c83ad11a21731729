import type { SyncedProjectOrderMode, SyncedProjectOrderSnapshot } from '@/labels/projects/synced-project-order'

/** One computer's projects have the order that this computer keeps; those of several have the phone's own. */
export type ProjectOrderWriteScope = { kind: 'viewer' } | { kind: 'host'; deviceId: string | null }
export type ProjectOrderLedger = 'viewer' | 'host'
export interface DisplayedProjectOrder {
  projectOrder: SyncedProjectOrderMode
  manualProjectOrder: string[]
}
type Snapshot = SyncedProjectOrderSnapshot | null | undefined

export const isHostProjectOrderReachable = (snapshot: Snapshot): boolean => snapshot?.available !== false

export function resolveProjectOrderWriteScope(
  selection: 'all' | readonly string[] | null | undefined,
  localDeviceId?: string | null,
): ProjectOrderWriteScope {
  const [deviceId, ...others] = Array.isArray(selection) ? selection : []
  if (deviceId === undefined || others.length > 0) return { kind: 'viewer' }
  return { kind: 'host', deviceId: deviceId === localDeviceId ? null : deviceId }
}
export const projectOrderLedgerForScope = ({ kind }: ProjectOrderWriteScope): ProjectOrderLedger => kind
export const projectOrderWriteLedger = (scope: ProjectOrderWriteScope, snapshot: Snapshot): ProjectOrderLedger =>
  isHostProjectOrderReachable(snapshot) ? projectOrderLedgerForScope(scope) : 'viewer'

/** `controllerKeys` is the computer's manual order in the phone's keys. */
export function resolveDisplayedProjectOrder(
  scope: ProjectOrderWriteScope,
  snapshot: Snapshot,
  viewer: { projectOrder: SyncedProjectOrderMode; manualProjectOrder: readonly string[] },
  controllerKeys: readonly string[],
): DisplayedProjectOrder {
  if (projectOrderWriteLedger(scope, snapshot) === 'viewer') {
    return { projectOrder: viewer.projectOrder, manualProjectOrder: [...viewer.manualProjectOrder] }
  }
  const isManual = snapshot?.authoritative && snapshot.projectOrder === 'custom'
  return isManual
    ? { projectOrder: 'custom', manualProjectOrder: [...controllerKeys] }
    : { projectOrder: 'activity', manualProjectOrder: [] }
}

/** Keeps an order that was asked for earlier from replacing one that was pushed since. */
export function createProjectOrderFetchFence() {
  let counter = 0
  const liveUpdates = new Map<string, number>()
  return {
    /** One fence serves all computers; the token only counts. */
    begin: (_deviceId: string): number => ++counter,
    noteLiveUpdate: (deviceId: string): void => void liveUpdates.set(deviceId, counter),
    shouldApplyFetch: (deviceId: string, token: number): boolean => (liveUpdates.get(deviceId) ?? 0) < token,
  }
}
