/*
 * Turns plain facts about the account, the device and the relay into the texts that the settings
 * show. buildMobileSettingsOverview makes the header and two sections, and takes the second
 * section's rows from buildMobileDebugRows, which also works alone. Fallback texts are filled in
 * first, and rows whose value is still empty are dropped at the end. Translations are looked up
 * during the call, so another language needs another call.
 */
import { i18n } from '@/i18n/i18n'

export interface MobileSettingsRow {
  id: string
  label: string
  value: string
  /** Present only where a copy makes sense. */
  copyValue?: string
}

export interface MobileSettingsSection {
  id: 'about' | 'debug'
  title: string
  footer?: string
  rows: MobileSettingsRow[]
}

export type RelayTone = 'ready' | 'busy' | 'off'

export interface MobileSettingsOverview {
  header: {
    name: string
    email?: string
    deviceName: string
    relayLabel: string
    relayDetail: string
    relayTone: RelayTone
  }
  sections: MobileSettingsSection[]
}

/**
 * What the debug rows need by themselves. The overview's input extends it and can be passed on
 * whole.
 */
interface DebugInput {
  userId?: string | null
  deviceId?: string | null
  authBaseUrl: string
  authRegion?: string
}

export interface SettingsOverviewInput extends DebugInput {
  /** "online", "connecting", or anything else for a connection that rests. */
  relayStatus: string
  /** Milliseconds since the epoch; none when nothing was synced yet. */
  lastSyncedAt?: number | null
  userName?: string | null
  userEmail?: string | null
  deviceName: string
  platform: string
}

/**
 * A platform that is not listed here is shown as it was given; an empty one reads "Unknown".
 */
const PLATFORMS: Record<string, string> = { ios: 'iOS', android: 'Android', web: 'Web' }

/**
 * Whatever is neither of the two known states counts as off, so an unforeseen status still gets a
 * label and a hint.
 */
export function relayStatusTone(status: string): RelayTone {
  if (status === 'online') return 'ready'
  return status === 'connecting' ? 'busy' : 'off'
}

/** Who and what this device is, and how it stands with the relay. */
export function buildMobileSettingsOverview(input: SettingsOverviewInput): MobileSettingsOverview {
  const email = input.userEmail?.trim()
  // A blank name trims to an empty string, which has to fall through like a missing one; hence ||
  // and not ??.
  const name = input.userName?.trim() || email || i18n.t('settings.header.notSignedIn')
  const deviceName = input.deviceName.trim() || i18n.t('settings.header.thisPhone')
  const about: MobileSettingsRow[] = [
    { id: 'about.deviceName', label: i18n.t('settings.about.deviceName'), value: deviceName },
    {
      id: 'about.platform',
      label: i18n.t('settings.about.platform'),
      value: input.platform ? (PLATFORMS[input.platform] ?? input.platform) : 'Unknown',
    },
  ]
  // The email is added only when it says more than the name. Otherwise the header has no such key.
  return {
    header: { name, ...(email && email !== name && { email }), deviceName, ...relayTexts(input) },
    sections: [
      {
        id: 'about',
        title: i18n.t('settings.about.sectionTitle'),
        footer: i18n.t('settings.about.deviceNameDetail'),
        rows: about.filter(hasValue),
      },
      { id: 'debug', title: i18n.t('settings.debug.sectionTitle'), rows: buildMobileDebugRows(input) },
    ],
  }
}

/** What somebody who helps will ask for. */
export function buildMobileDebugRows({ authBaseUrl, authRegion, ...ids }: DebugInput): MobileSettingsRow[] {
  // An id of nothing but spaces counts as unknown: its row shows a placeholder and gets no
  // copyValue, so that the placeholder can't be copied as if it were an id.
  const userId = ids.userId?.trim()
  const deviceId = ids.deviceId?.trim()
  const rows: MobileSettingsRow[] = [
    {
      id: 'debug.userId',
      label: i18n.t('settings.debug.userId'),
      value: userId || i18n.t('settings.debug.notSynced'),
      ...(userId && { copyValue: userId }),
    },
    {
      id: 'debug.deviceId',
      label: i18n.t('settings.debug.deviceId'),
      value: deviceId || i18n.t('settings.debug.initializing'),
      ...(deviceId && { copyValue: deviceId }),
    },
    {
      id: 'debug.authBaseUrl',
      label: i18n.t('settings.debug.authServer'),
      value: authBaseUrl,
      copyValue: authBaseUrl,
    },
    {
      id: 'debug.authRegion',
      label: i18n.t('settings.debug.authRegion'),
      value: authRegion === 'global' ? 'Global' : 'CN',
    },
  ]
  // This drops the server's row when authBaseUrl is empty. The region has a word in either case.
  return rows.filter(hasValue)
}

const hasValue = (row: MobileSettingsRow) => row.value !== ''

/**
 * The tone is settled first, and both label and detail follow from it, so the three can't
 * contradict each other.
 */
function relayTexts({ relayStatus, lastSyncedAt }: SettingsOverviewInput) {
  const relayTone = relayStatusTone(relayStatus)
  const label = { ready: 'online', busy: 'connecting', off: 'stopped' }[relayTone]
  // The time matters only when online. There, 0, null and undefined alike mean that nothing was
  // synced yet, so 0 is not shown as a time in 1970.
  const detail = () => {
    if (relayTone === 'busy') return i18n.t('settings.relay.reconnectHint')
    if (relayTone === 'off') return i18n.t('settings.relay.resumeHint')
    return lastSyncedAt
      ? i18n.t('settings.relay.lastSynced', { time: clockTime(lastSyncedAt) })
      : i18n.t('settings.relay.canSync')
  }
  return { relayLabel: i18n.t(`settings.relay.${label}`), relayDetail: detail(), relayTone }
}

/**
 * Hours, minutes and seconds of the device's own time zone, two digits each: 9, 5 and 3 give
 * 09:05:03.
 */
function clockTime(at: number): string {
  const time = new Date(at)
  return [time.getHours(), time.getMinutes(), time.getSeconds()].map((part) => String(part).padStart(2, '0')).join(':')
}
