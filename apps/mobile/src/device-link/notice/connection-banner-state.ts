import { i18n } from '@/i18n/i18n'
import { describeRemoteError } from '@/labels/errors/remote-error-copy'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import type { StatusDotTone } from '@/ui/notices/status-dot'
import type { DeviceLinkStatus } from '../client/client-types'
import type { LocalNetworkStatus } from '../provider/local-network-store'
import {
  type ConnectionIssueKind,
  connectionHealthCopy,
  connectionObstacle,
  relayStatusHint,
  relayStatusLabel,
} from './connection-copy'
import {
  resolveConnectionBannerSyncActionVisibility,
  resolveConnectionBannerVisibility,
  resolveEffectiveConnectionError,
} from './connection-feedback'

export interface ConnectionTrouble {
  status: DeviceLinkStatus
  /** The computer in view is online and does not answer. */
  deviceUnresponsive?: boolean
  /** What the screen's last request failed with. */
  error?: string | null
  issue?: { kind: ConnectionIssueKind } | null
}

export interface ConnectionBannerInput extends ConnectionTrouble {
  /** The error in words, where the screen has found them itself. */
  errorCopy?: string | null
  /** Absent: the error itself tells. */
  requestErrorAutoRecovering?: boolean
  lastSyncedAt?: number | null
  /** How far the screen's content is with catching up. */
  recovery?: 'syncing'
  /** The screen shows what is left of a computer that is not connected. */
  cachedOnly?: boolean
}

/** Something is wrong now; whether it lasts long enough to be told is another question. */
export function isConnectionTroubled(trouble: ConnectionTrouble, network: LocalNetworkStatus): boolean {
  const { status, deviceUnresponsive = false, error = null, issue = null } = trouble
  if (network === 'unavailable') return true
  return resolveConnectionBannerVisibility({
    offline: status !== 'online',
    connecting: status === 'connecting',
    offlineLongEnough: true,
    hasError: Boolean(resolveEffectiveConnectionError(error, deviceUnresponsive)),
    hasIssue: issue !== null || connectionObstacle() !== null,
    hasUnstableIssue: issue?.kind === 'unstable',
    deviceUnresponsive,
  })
}

export interface ConnectionBannerView {
  title: string
  hint: string
  tone: StatusDotTone
  pulsing: boolean
  failed: boolean
  /** At the end of the row: a sync that somebody has to ask for, or the sign that it goes on by itself. */
  end: 'sync' | 'progress' | null
}

/** What the banner says of a connection, and what it offers. */
export function resolveConnectionBanner(
  input: ConnectionBannerInput,
  network: LocalNetworkStatus,
): ConnectionBannerView {
  const { status, deviceUnresponsive = false, recovery, cachedOnly = false } = input
  const isOnline = status === 'online'
  const isNetworkDown = network === 'unavailable'
  // Once online, an older issue is over; only an unstable connection goes on.
  const issue = input.issue && (!isOnline || input.issue.kind === 'unstable') ? input.issue : null
  const isShut = !isOnline && connectionObstacle() !== null
  const isSilent = !cachedOnly && !issue && !isNetworkDown && isOnline && deviceUnresponsive
  const error = resolveEffectiveConnectionError(input.error ?? null, deviceUnresponsive)
  const health = connectionHealthCopy({
    ...{ network, status, issue, deviceDisconnected: cachedOnly, deviceUnresponsive: isSilent },
  })
  const errorText = health ? null : (input.errorCopy ?? describeRemoteError(error))
  const heals = input.requestErrorAutoRecovering ?? isAutoRecoveringRemoteError(error)
  const isLive = !isNetworkDown && !cachedOnly
  const isSyncing = recovery === 'syncing'

  const offersSync =
    isLive &&
    resolveConnectionBannerSyncActionVisibility({
      online: isOnline,
      hasActiveIssue: issue !== null,
      deviceUnresponsive: isSilent,
      hasRequestError: errorText !== null,
      requestErrorAutoRecovering: heals,
    })
  const comesBack = !isShut && (!issue || issue.kind === 'unstable' || issue.kind === 'replaced')
  const isRecovering = status === 'connecting' || deviceUnresponsive || isSyncing || (errorText !== null && heals)

  const tone = (): StatusDotTone => {
    if (isNetworkDown || cachedOnly || issue || isShut) return 'off'
    if (isSilent) return 'busy'
    if (errorText) return 'muted'
    if (isSyncing) return 'busy'
    if (isOnline) return 'ready'
    return status === 'connecting' ? 'busy' : 'off'
  }
  const title = () => {
    if (errorText) return i18n.t('deviceLink.syncFailed')
    return isOnline && recovery ? i18n.t(`deviceLink.recovery.${recovery}`) : relayStatusLabel(status)
  }
  const hint = () =>
    isOnline && isSyncing ? i18n.t('deviceLink.recovery.syncingHint') : relayStatusHint(status, input.lastSyncedAt)
  return {
    title: health?.title ?? title(),
    hint: health?.hint ?? errorText ?? hint(),
    tone: tone(),
    pulsing: isLive && !issue && !isShut && (status === 'connecting' || isSilent || isSyncing),
    failed: errorText !== null || issue !== null || isSilent || isShut,
    end: offersSync ? 'sync' : isLive && comesBack && isRecovering ? 'progress' : null,
  }
}
