/*
 * Gathers the state of the device link and of the home sync into one set of values and shows it as
 * a compact row above the task list. The same values decide whether the row appears and what it
 * says. Pressing sync refreshes the home, and the sync state drives the row's loading sign.
 */
import { View } from 'react-native'
import { ConnectionRow, useConnectionRowShown } from '@/device-link/notice/connection-banner'
import { resolveHomeConnectionFeedback, resolveHomeDeviceDisconnected } from '@/device-link/notice/connection-feedback'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { describeRemoteError } from '@/labels/errors/remote-error-copy'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { spacing } from '@/theme/tokens'
import { Unfolding } from '@/ui/motion/unfolding'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { refreshHome } from '../../data/sync/home-sync'
import { useHomeSyncState } from '../../data/sync/home-sync-state'

interface RowProps {
  /**
   * A null selectedDeviceId means that no single computer is chosen.
   */
  home: Pick<MobileHomePresentation, 'deviceFilters' | 'selectedDeviceId'>
  /** What stands in the list's place tells of the connection itself. */
  suppressed: boolean
}

/** Says above the list why it is old. It has room of its own: it may stay for long, and the first task lies below it. */
export function HomeConnectionRow({ home, suppressed }: RowProps) {
  const { sidebar } = useTaskListPlace()
  const { deviceFilters, selectedDeviceId } = home
  // With a computer chosen, the status is that of its own connection; otherwise it is that of the
  // link as a whole. The issue and the recovering ids come from the link in both cases.
  const { status, issue, recoveringDeviceIds } = useDeviceLinkState((link) => ({
    status: selectedDeviceId ? link.getConnectionState(selectedDeviceId).status : link.status,
    ...{ issue: link.connectionIssue, recoveringDeviceIds: link.recoveringDeviceIds },
  }))
  const { devices, failure, syncing, lastSyncedAt } = useHomeSyncState()
  const unresponsive = useUnresponsiveDevices()
  const feedback = resolveHomeConnectionFeedback(
    failure,
    recoveringDeviceIds,
    (error) => describeRemoteError(error) ?? error,
  )
  // A failure is one text, a list of entries with an error each, or nothing. All three become a
  // plain list of errors for the check below.
  const failures = typeof failure === 'string' ? [failure] : (failure ?? []).map(({ error }) => error)
  // One failure that doesn't recover by itself makes requestErrorAutoRecovering false, unless the
  // feedback already reports a device recovery. With no failures the list is empty and every gives
  // true. The hook that reads this row comes first in its condition, so it runs on each render;
  // behind suppressed or sidebar it could be skipped, which would break React's order of hooks.
  const row = {
    ...{ status, issue, lastSyncedAt },
    cachedOnly: resolveHomeDeviceDisconnected(deviceFilters, selectedDeviceId, suppressed || devices === null),
    deviceUnresponsive: selectedDeviceId !== null && unresponsive.has(selectedDeviceId),
    error: feedback.error,
    errorCopy: feedback.error,
    requestErrorAutoRecovering:
      feedback.deviceRecovery || failures.every((error) => isAutoRecoveringRemoteError(error)),
  }
  // Beside a conversation, that one tells of its own connection.
  const isShown = useConnectionRowShown(row) && !suppressed && !sidebar
  // Unfolding is rendered even while the row is hidden; open alone tells it what to show.
  return (
    <Unfolding open={isShown}>
      <View style={{ paddingHorizontal: spacing.lg, paddingVertical: spacing.xs }}>
        <ConnectionRow {...row} density="compact" loading={syncing} onSync={() => void refreshHome()} />
      </View>
    </Unfolding>
  )
}
