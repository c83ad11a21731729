import { deviceDisplayName } from '@/labels/computers/device-display-name'

interface TaskListSessionRow {
  session: {
    id: string
    canonicalDeviceId?: string
    deviceLinkDeviceId?: string
    deviceLinkDeviceName?: string
  }
  /** The message that a search found. */
  searchFocusClientId?: string
}

/** What opens a row's task: on the computer as it is known now, should it have been set up again since. */
export function taskListSessionTarget(
  { session, searchFocusClientId }: TaskListSessionRow,
  deviceIdOf: (sessionId: string) => string | null | undefined,
) {
  const deviceId = session.canonicalDeviceId || session.deviceLinkDeviceId || deviceIdOf(session.id)
  if (!deviceId) return null
  const deviceName = deviceDisplayName(deviceId, session.deviceLinkDeviceName ?? '')
  return {
    sessionId: session.id,
    deviceId,
    deviceName,
    ...(searchFocusClientId && { focusClientId: searchFocusClientId }),
  }
}
