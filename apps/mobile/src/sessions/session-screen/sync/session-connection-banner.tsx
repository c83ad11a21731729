import { isSharedTaskPeer } from '@/device-link/client/scoped-peers'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { ConnectionBanner } from '@/home/screens/connection/connection-banner'
import { useSessionScreen } from '../session-screen-context'

/** Says when the conversation is an old copy, or why it does not go on. */
export function SessionConnectionBanner() {
  const { place, sync, older } = useSessionScreen()
  const { deviceId } = place
  const { status, connectionIssue, getPresenceAvailability } = useDeviceLink(deviceId)
  const deviceUnresponsive = useUnresponsiveDevices().has(deviceId)
  const isAway = status !== 'connecting' && (status !== 'online' || getPresenceAvailability(deviceId) === false)
  return (
    <ConnectionBanner
      density="compact"
      variant="inline"
      status={status}
      cachedOnly={isAway && !isSharedTaskPeer(deviceId)}
      deviceUnresponsive={deviceUnresponsive}
      issue={connectionIssue}
      error={older.error ?? sync.error}
      requestErrorAutoRecovering={older.error ? false : undefined}
      recovery={sync.isSyncing ? 'syncing' : undefined}
      lastSyncedAt={sync.lastSyncedAt}
      loading={sync.isSyncing || older.isLoading}
      onSync={() => void (older.error ? older.loadEarlier() : sync.request({ reason: 'manual' }))}
    />
  )
}
