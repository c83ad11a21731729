/*
 * Picks the translated words for the state of the connection. connectionHealthCopy goes from the
 * most basic trouble to the least and stops at the first that applies, asking connectionObstacle
 * when the relay is not online and no issue explains it. The texts are looked up at each call, so
 * they follow the current language. The active relay and the skein preferences are read from their
 * modules and not passed in.
 */
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { i18n } from '@/i18n/i18n'
import {
  getMobileSkeinPreferences,
  isMobileSkeinActive,
  isMobileSkeinChoiceLost,
  mobileSkeinRequiresEncryption,
} from '../skein/skein-preferences'

export type ConnectionIssueKind =
  'auth-failed' | 'device-removed' | 'replaced' | 'too-many-connections' | 'version-mismatch' | 'unstable'
export type RelayStatus = 'online' | 'connecting' | 'stopped'

/** What the connection banner knows. */
export interface ConnectionHealth {
  /**
   * Only 'unavailable' makes a difference here.
   */
  network: string
  status: RelayStatus
  issue: { kind: ConnectionIssueKind } | null
  /** The screen shows what is left of a computer that is not connected. */
  deviceDisconnected: boolean
  deviceUnresponsive: boolean
}

/**
 * Beginnings of keys, to which `Title` or `Hint` is added. The Record type makes a new kind a
 * compile error until it has an entry.
 */
const ISSUE_KEYS: Record<ConnectionIssueKind, string> = {
  'auth-failed': 'deviceLink.authFailed',
  'device-removed': 'deviceLink.deviceRemoved',
  replaced: 'deviceLink.replaced',
  'too-many-connections': 'deviceLink.tooManyConnections',
  'version-mismatch': 'deviceLink.versionMismatch',
  unstable: 'deviceLink.unstable',
}

function issueKey(kind: ConnectionIssueKind): string {
  // At a self-hosted relay both kinds read the same: 'auth-failed' gives
  // 'relay.issue.removedTitle' there, and 'deviceLink.authFailedTitle' otherwise.
  const wasLetGo = kind === 'auth-failed' || kind === 'device-removed'
  return wasLetGo && getActiveSelfHostedRelay() ? 'relay.issue.removed' : ISSUE_KEYS[kind]
}
export const connectionIssueTitle = (kind: ConnectionIssueKind): string => i18n.t(`${issueKey(kind)}Title`)
export const connectionIssueHint = (kind: ConnectionIssueKind): string => i18n.t(`${issueKey(kind)}Hint`)

/**
 * For keys that end in `Title` and `Hint`, unlike the `copy` helper in connectionHealthCopy, whose
 * keys have `.title` and `.hint` below the group.
 */
const issueCopy = (group: string) => ({ title: i18n.t(`${group}Title`), hint: i18n.t(`${group}Hint`) })

/** Why no try to connect can succeed as things are: waiting longer is no help, the user has to change something. */
export function connectionObstacle(): `relay.issue.${'unreadable' | 'removed' | 'onlyEncrypted'}` | null {
  if (isMobileSkeinChoiceLost()) return 'relay.issue.unreadable'
  const relay = getActiveSelfHostedRelay()
  // A relay with skeinOnly set has no credential by design, so a missing one is an obstacle only
  // without that mark.
  if (relay && !relay.credential && !relay.skeinOnly) return 'relay.issue.removed'
  // Until the preferences are ready nothing counts as shut, or the user would be told of an
  // obstacle during loading.
  const isShut = getMobileSkeinPreferences().ready && mobileSkeinRequiresEncryption() && !isMobileSkeinActive()
  return isShut ? 'relay.issue.onlyEncrypted' : null
}

/** Null while nothing is wrong. */
export function connectionHealthCopy(state: ConnectionHealth): { title: string; hint: string } | null {
  const { network, status, issue, deviceDisconnected, deviceUnresponsive } = state
  const copy = (group: string) => ({ title: i18n.t(`${group}.title`), hint: i18n.t(`${group}.hint`) })
  if (network === 'unavailable') return copy('deviceLink.localNetwork')
  // Once online, an older issue is over; only an unstable connection goes on.
  if (issue && (status !== 'online' || issue.kind === 'unstable'))
    return { title: connectionIssueTitle(issue.kind), hint: connectionIssueHint(issue.kind) }
  // Reached without an issue, since any issue has returned above while the status is not online.
  if (status !== 'online') {
    const obstacle = connectionObstacle()
    return obstacle ? issueCopy(obstacle) : copy('deviceLink.serviceConnection')
  }
  // From here on the phone is online, so what is left concerns the computer. A disconnected one is
  // told before an unresponsive one when both hold.
  if (deviceDisconnected) return copy('deviceLink.cachedHistory')
  if (!deviceUnresponsive) return null
  return { title: i18n.t('deviceLink.deviceUnresponsiveTitle'), hint: i18n.t('deviceLink.deviceUnresponsiveHint') }
}

export const relayStatusLabel = (status: RelayStatus): string => i18n.t(`deviceLink.relay.label.${status}`)

export function relayStatusHint(status: RelayStatus, lastSyncedAt?: number | null): string {
  // A time of 0 counts as never synced, like null.
  if (status !== 'online' || !lastSyncedAt) return i18n.t(`deviceLink.relay.hint.${status}`)
  const format = new Intl.DateTimeFormat(i18n.language, { hour: '2-digit', minute: '2-digit', second: '2-digit' })
  return i18n.t('deviceLink.relay.hint.lastSynced', { time: format.format(lastSyncedAt) })
}

/** The pause before another sync, the attempts of one recovery counted from 0. */
export function connectionRecoverySyncRetryDelayMs(attempt: number): number {
  // Doubles from 900 ms: attempt 0 waits 900, 1 waits 1800, 5 waits 28800, and 6 would be 57600
  // but is held at 30000. Negative attempts count as 0 and fractions are rounded down.
  return Math.min(900 * 2 ** Math.max(0, Math.floor(attempt)), 30_000)
}
