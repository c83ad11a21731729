/*
 * Decides by the device id whether a task needs watching, and swaps its content for an ended state
 * once that device is among the revoked ones.
 */
import { useRouter } from 'expo-router'
import type { ReactNode } from 'react'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { SharedTaskEndedState } from '../screen/shared-task-ended-state'
import { useSharedTaskAccess } from './use-shared-task-access'

interface GateProps {
  deviceId: string
  sessionId: string
  children: ReactNode
}

/** Shows a task of somebody else only as long as the user takes part in it. */
export function JoinedTaskGate(props: GateProps) {
  return isSharedTaskPeer(props.deviceId) ? <WatchedTask {...props} /> : props.children
}

function WatchedTask({ deviceId, sessionId, children }: GateProps) {
  const router = useRouter()
  const hasEnded = useRevokedDevices().has(deviceId)
  // Hooks can't be skipped, so the end is passed in as a flag.
  useSharedTaskAccess(deviceId, sessionId, !hasEnded)
  // Replacing the route keeps Back from leading to the ended task again.
  return hasEnded ? <SharedTaskEndedState onReturnToTasks={() => router.replace('/')} /> : children
}
