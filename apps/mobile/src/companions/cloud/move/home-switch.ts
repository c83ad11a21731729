/*
 * Rules for moving a companion to another computer: which computers may take it in, and how the
 * state of a move goes on. The answer to setting a home leads to waiting or to conflict; after
 * that each tick searches the listed rows until the companion appears under its target or time
 * runs out. Nothing here stores state or reads a clock, so the caller passes in rows and time and
 * has to hold the state that comes back.
 */
import type { CompanionCloudRemoteTarget } from 'tamber-shared/companion-cloud'
import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import { isMobilePlatform } from '@/labels/computers/mobile-platform'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

export interface SwitchTarget {
  deviceId: string
  name: string
}
export type CloudSwitchState =
  | { phase: 'idle' }
  | { phase: 'requesting'; target: SwitchTarget }
  /** Its new home is settled; the companion has not shown up there yet. */
  | { phase: 'waiting'; target: SwitchTarget; since: number }
  /** It had moved elsewhere before. */
  | { phase: 'conflict'; homeDeviceId: string | null }
  | { phase: 'failed'; target: SwitchTarget }
  | { phase: 'timeout'; target: SwitchTarget }

type Accept = (row: RemoteCollectionRow) => boolean

export const CLOUD_SWITCH_TIMEOUT_MS = 90_000
export const CLOUD_SWITCH_POLL_MS = 5_000

/** The computers that could take a companion in, as far as the phone knows. */
export const cloudSwitchCandidates = (items: readonly DeviceListItem[], homeDeviceId: string | null): SwitchTarget[] =>
  items
    .filter(({ canOpen, device }) => canOpen && !isMobilePlatform(device.platform) && device.deviceId !== homeDeviceId)
    .map(({ device: { deviceId, name } }) => ({ deviceId, name }))

/** Those that the companion's home names. */
export const cloudHomeTargets = (
  targets: readonly CompanionCloudRemoteTarget[],
  homeDeviceId: string,
  selfDeviceId?: string | null,
): CompanionCloudRemoteTarget[] =>
  targets.filter(({ online, deviceId }) => online && deviceId !== homeDeviceId && deviceId !== selfDeviceId)

/**
 * A refusal that names the target counts as success: for target B, { ok: false, homeDeviceId: 'B'
 * } still gives 'waiting', since the companion is already settled there.
 */
export const cloudSwitchAfterSetHome = (
  target: SwitchTarget,
  result: { ok: boolean; homeDeviceId: string | null },
  since: number,
): CloudSwitchState =>
  result.ok || result.homeDeviceId === target.deviceId
    ? { phase: 'waiting', target, since }
    : { phase: 'conflict', homeDeviceId: result.homeDeviceId }

export const cloudSwitchArrival = (
  rows: readonly RemoteCollectionRow[],
  deviceId: string,
  botId: string,
  accept: Accept,
): RemoteCollectionRow | null =>
  rows.find((row) => {
    const { ref } = row.item
    return ref.kind === 'bot' && row.host.deviceId === deviceId && ref.id === botId && accept(row)
  }) ?? null

/** One look for a companion on its way. */
export function cloudSwitchTick(
  state: CloudSwitchState,
  rows: readonly RemoteCollectionRow[],
  botId: string,
  now: number,
  accept: Accept,
  timeoutMs = CLOUD_SWITCH_TIMEOUT_MS,
): { state: CloudSwitchState; arrived: RemoteCollectionRow | null } {
  // A tick that comes late gets its state back untouched, so it cannot revive a move that has
  // ended.
  if (state.phase !== 'waiting') return { state, arrived: null }
  const { target, since } = state
  const arrived = cloudSwitchArrival(rows, target.deviceId, botId, accept)
  // Looked at before the time limit, so a companion that shows up on the very tick that reaches
  // the limit has arrived.
  if (arrived) return { state: { phase: 'idle' }, arrived }
  // With `since` 1,000 and the default limit, a tick at 90,999 returns the same state object and
  // one at 91,000 gives 'timeout'.
  return { state: now - since >= timeoutMs ? { phase: 'timeout', target } : state, arrived: null }
}
