import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'

export interface SharedSessionParams {
  sessionId?: string
  deviceId?: string
  sharedTaskId?: string
  expectedOwnedSharedTaskId?: string
  mode?: 'detail' | 'manage'
}

/** Whose task the screen is about, and from which side it is seen. */
export type SharedTaskView =
  | { kind: 'guest'; sharedTaskId: string; deviceId: string }
  | { kind: 'owner'; sessionId: string; deviceId: string; expectedSharedTaskId?: string }
  /** One of the user's own, of which only the service has told. */
  | { kind: 'listed'; sharedTaskId: string }
  | { kind: 'lists' }

export function sharedTaskViewOf(params: SharedSessionParams): SharedTaskView {
  const { sessionId, deviceId, sharedTaskId, expectedOwnedSharedTaskId: expected, mode } = params
  if (mode === 'manage') return { kind: 'lists' }
  const peer = parseSharedTaskPeer(deviceId)
  if (deviceId && peer?.role === 'host') return { kind: 'guest', sharedTaskId: peer.sharedTaskId, deviceId }
  if (deviceId && sessionId)
    return { kind: 'owner', sessionId, deviceId, ...(expected && { expectedSharedTaskId: expected }) }
  return sharedTaskId ? { kind: 'listed', sharedTaskId } : { kind: 'lists' }
}
