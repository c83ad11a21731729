import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'

export interface ConnectionBannerVisibilityInput {
  offline: boolean
  connecting: boolean
  offlineLongEnough: boolean
  hasError: boolean
  hasIssue: boolean
  hasUnstableIssue: boolean
  deviceUnresponsive: boolean
}

/** Connecting alone is no news; being away for long, or anything that went wrong, is. */
export function resolveConnectionBannerVisibility(input: ConnectionBannerVisibilityInput): boolean {
  const { offline, hasIssue, offlineLongEnough, connecting } = input
  if (input.hasError || input.deviceUnresponsive || input.hasUnstableIssue) return true
  return offline && (hasIssue || (offlineLongEnough && !connecting))
}

export interface ConnectionBannerSyncActionInput {
  online: boolean
  hasActiveIssue: boolean
  deviceUnresponsive: boolean
  hasRequestError: boolean
  requestErrorAutoRecovering: boolean
}

/** Offered only for what does not heal by itself. */
export const resolveConnectionBannerSyncActionVisibility = (input: ConnectionBannerSyncActionInput): boolean =>
  input.online &&
  !input.hasActiveIssue &&
  !input.deviceUnresponsive &&
  input.hasRequestError &&
  !input.requestErrorAutoRecovering

/** The computer answers again: its old silence is no error any more. */
export const resolveEffectiveConnectionError = <E extends string | null | undefined>(
  error: E,
  deviceUnresponsive: boolean,
): E | null => (error?.includes('DEVICE_UNRESPONSIVE') && !deviceUnresponsive ? null : error)

interface TaskCount {
  readonly deviceId: string | null
  readonly available: boolean
  readonly sessionCount: number
}

/** Tasks are listed, and none of their computers can be reached. */
export function resolveHomeDeviceDisconnected(
  filters: readonly TaskCount[],
  selectedDeviceId: string | null,
  suppressed: boolean,
): boolean {
  if (suppressed) return false
  const inScope = filters.filter(
    ({ deviceId }) =>
      deviceId !== null && !isSharedTaskPeer(deviceId) && (!selectedDeviceId || deviceId === selectedDeviceId),
  )
  return inScope.some(({ sessionCount }) => sessionCount > 0) && !inScope.some(({ available }) => available)
}

export interface HomeDeviceSyncError {
  deviceId: string
  deviceName: string
  error: string
}

/** What went wrong at the computers, in at most two clauses. Those that are coming back wait behind the others. */
export function resolveHomeConnectionFeedback(
  errors: string | HomeDeviceSyncError | readonly HomeDeviceSyncError[] | null,
  recovering: ReadonlySet<string>,
  describe: (error: string) => string = (error) => error,
): { error: string | null; deviceRecovery: boolean } {
  const entries = listErrors(errors)
  const primary = entries.filter(
    ({ deviceId, error }) => !recovering.has(deviceId) && !/^\[DEVICE_UNRESPONSIVE\](\s|$)/.test(error),
  )
  const shown = primary.length > 0 ? primary : entries.filter(({ deviceId }) => recovering.has(deviceId))
  const clauses = shown
    .slice(0, 2)
    .map(({ deviceName, error }) => (deviceName ? `${deviceName}: ${describe(error)}` : describe(error)))
  return { error: clauses.join('；') || null, deviceRecovery: recovering.size > 0 && primary.length === 0 }
}

function listErrors(
  errors: string | HomeDeviceSyncError | readonly HomeDeviceSyncError[] | null,
): readonly HomeDeviceSyncError[] {
  if (errors === null) return []
  if (typeof errors === 'string') return [{ deviceId: '', deviceName: '', error: errors }]
  return 'error' in errors ? [errors] : errors
}
