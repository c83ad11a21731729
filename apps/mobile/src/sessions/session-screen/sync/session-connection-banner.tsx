/*
 * Draws the connection banner of a conversation and tells how much height it takes. Both exports
 * pass the same input from useConnectionTrouble to the shared banner code, so the reserved height
 * follows the same conditions as the banner.
 */
import { ConnectionBanner, useConnectionRowShown } from '@/device-link/notice/connection-banner'
import type { ConnectionBannerInput } from '@/device-link/notice/connection-banner-state'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { spacing } from '@/theme/tokens'
import { type SessionScreenState, useSessionScreen } from '../session-screen-context'
import { useIsComputerAway } from './use-is-computer-away'

/**
 * A fixed number and not a measured one: if the compact inline row gets another height, this has
 * to follow.
 */
const ROW_HEIGHT = 36

/** Says when the conversation is an old copy, or why it does not go on. */
export function SessionConnectionBanner() {
  const screen = useSessionScreen()
  // The banner's sync action depends on the error: after a failed read of earlier messages it
  // loads those again, otherwise it requests a manual sync.
  const { sync, older } = screen
  return (
    <ConnectionBanner
      {...useConnectionTrouble(screen)}
      density="compact"
      variant="inline"
      loading={sync.isSyncing || older.isLoading}
      onSync={() => void (older.error ? older.loadEarlier() : sync.request({ reason: 'manual' }))}
    />
  )
}

/** How much of the conversation's top lies below the banner. */
export const useConnectionBannerHeight = (screen: SessionScreenState): number =>
  useConnectionRowShown(useConnectionTrouble(screen)) ? ROW_HEIGHT + spacing.sm : 0

function useConnectionTrouble({ place, sync, older }: SessionScreenState): ConnectionBannerInput {
  const { deviceId } = place
  const { status, connectionIssue } = useDeviceLink(deviceId)
  const deviceUnresponsive = useUnresponsiveDevices().has(deviceId)
  // Being away counts as cachedOnly below, except for a shared task peer.
  const isAway = useIsComputerAway(deviceId)
  // An error from loading earlier messages goes before a sync error, which matches what the sync
  // action repeats. It is also marked as not recovering by itself; in other cases that flag stays
  // undefined.
  return {
    status,
    cachedOnly: isAway && !isSharedTaskPeer(deviceId),
    deviceUnresponsive,
    issue: connectionIssue,
    error: older.error ?? sync.error,
    requestErrorAutoRecovering: older.error ? false : undefined,
    recovery: sync.isSyncing ? 'syncing' : undefined,
    lastSyncedAt: sync.lastSyncedAt,
  }
}
