/*
 * Reads the account's device list and reconciles it with what the phone knows from presence,
 * verdicts and direct paths. Callers on the same client and connection share one running request.
 * Epoch counters are noted before the fetch and compared after it, so that news which came in
 * meanwhile outranks the list. Callers get adjusted copies of the entries, while DevicePresence is
 * told of the entries as listed, and only by the latest read that is not stale and still belongs
 * to the same connection.
 */
import { isMobilePlatform } from '@/labels/computers/mobile-platform'
import { type Clock, systemClock } from '@/lib/clock'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { Generation } from '@/lib/owner-guard'
import { asRecord } from '@/lib/read-record'
import { MetadataContinuityReader } from '../catalogs/metadata-continuity-reader'
import { isProviderAccessDeniedError } from '../catalogs/provider-metadata-continuity'
import type { LinkClient } from '../connection/link-client'
import type { DeviceDirectoryEntry, DeviceDirectoryResult } from '../device-link-types'
import type { ProviderState } from '../provider-state'
import type { DevicePresence } from './device-presence'
import { capturePresenceAvailabilityEpoch } from './presence-epochs'
import { readDirectory } from './read-directory'
import { responseEvidenceEpochs } from './response-evidence'

export const DEVICE_DIRECTORY_PATH = '/api/device-link/devices'
export const DEVICE_DIRECTORY_TIMEOUT_MS = 12_000

/** Where and in whose name the list is read; another answer of `key` makes it another list. */
export interface DirectorySource {
  key: () => string
  fetch: () => Promise<unknown>
}

/** The account's devices as the cloud lists them, corrected by what the phone learned while it asked. */
export class DeviceDirectory {
  private readonly state: ProviderState
  private readonly presence: DevicePresence
  private readonly source: DirectorySource
  private readonly reader: MetadataContinuityReader
  private inFlight: { client: LinkClient; epoch: number; read: Promise<DeviceDirectoryResult> } | null = null
  /**
   * Both start and clear advance it, which is how an overtaken read learns that it may no longer
   * write to presence.
   */
  private readonly reads = new Generation()

  constructor(state: ProviderState, presence: DevicePresence, source: DirectorySource, clock: Clock = systemClock) {
    this.state = state
    this.presence = presence
    this.source = source
    this.reader = new MetadataContinuityReader({ retryable: isRetryableDirectoryFailure, clock })
  }

  read(client: LinkClient, { fresh = false } = {}): Promise<DeviceDirectoryResult> {
    const epoch = this.state.published.get().connectionEpoch
    const running = this.inFlight
    // A request begun before a reconnect or for another client is not shared, since its result
    // would not be applied to the present connection.
    if (!fresh && running?.client === client && running.epoch === epoch) return running.read
    const read = this.start(client, epoch)
    this.inFlight = { client, epoch, read }
    const forget = () => {
      // A fresh read may have taken the place by now, and its entry must stay.
      if (this.inFlight?.read === read) this.inFlight = null
    }
    // Handling both outcomes keeps this side chain from rejecting unhandled; the failure still
    // reaches whoever awaits the returned promise.
    read.then(forget, forget)
    return read
  }

  /**
   * Does not abort a running request: its callers still get their list, but it no longer changes
   * presence.
   */
  clear(): void {
    this.inFlight = null
    this.reads.next()
  }

  private async start(client: LinkClient, epoch: number): Promise<DeviceDirectoryResult> {
    const read = this.reads.next()
    const key = this.source.key()
    // Both counters must be read before the first await. If next is 7 here and a report then marks
    // a device with 8, 8 > 7 shows that the report is newer than the request.
    const presenceAtStart = this.state.presenceEpochs.next
    const evidenceAtStart = responseEvidenceEpochs.next
    const { value, stale, remainingMs } = await this.reader.read(
      {
        key,
        joinPending: false,
        current: () => this.state.client === client && this.source.key() === key,
        signalingAvailable: () => true,
      },
      'device-directory',
      async () => readDirectory(await this.source.fetch()),
    )
    // Looks the mark up at each call, so it also sees reports that arrived during the fetch. A
    // device without a mark counts as 0 and is never newer.
    const hasNewerPresence = (deviceId: string) =>
      capturePresenceAvailabilityEpoch(this.state.presenceEpochs, deviceId) > presenceAtStart
    const devices = value.devices.map((entry) => this.adjust(client, entry, stale, hasNewerPresence(entry.deviceId)))
    const isLatest = read.isCurrent() && this.state.client === client
    // A stale or overtaken list may still be returned for display, but applying it would overwrite
    // presence with an older state.
    if (
      !stale &&
      isLatest &&
      this.state.published.get().connectionEpoch === epoch &&
      client.getStatus() !== 'stopped'
    ) {
      for (const entry of value.devices) {
        if (entry.isSelf || hasNewerPresence(entry.deviceId)) continue
        // An answer from the computer since the request began is weaker than presence: it only
        // overrules a listing as offline.
        const answered = capturePresenceAvailabilityEpoch(responseEvidenceEpochs, entry.deviceId) > evidenceAtStart
        this.applyEntry(client, entry, answered)
      }
    }
    return { devices, stale, displayBudget: { remainingMs: Math.max(0, remainingMs) } }
  }

  /** Tells the provider only what it does not hold already. */
  private applyEntry(client: LinkClient, entry: DeviceDirectoryEntry, answeredMeanwhile: boolean): void {
    const { deviceId, online, remoteControlEnabled } = entry
    // Passed on even when nothing else is news. An offline entry is no word on the remote control
    // setting, so the client is told nothing then.
    if (online) {
      if (remoteControlEnabled) client.noteRemoteControlEnabled(deviceId)
      else client.noteRemoteControlDisabled(deviceId)
    }
    if (!online && answeredMeanwhile) return
    const isDisabledNow = online && !remoteControlEnabled
    const wasDisabled = this.state.verdicts.get(deviceId)?.kind === 'disabled'
    // Availability is false both for an absent computer and for one with remote control off, so
    // the verdict is compared too, or a change from one to the other would be missed. A device
    // nobody has reported yet has undefined, which makes even its first offline listing news.
    const isNews =
      this.state.availability.get(deviceId) !== (online && remoteControlEnabled) || isDisabledNow !== wasDisabled
    if (!isNews) return
    // Missing fields get neutral values; an absent or unreadable lastSeenAt parses to NaN and
    // becomes 0.
    const record = {
      deviceId,
      online,
      remoteControlEnabled,
      deviceName: entry.name,
      platform: entry.platform ?? '',
      appVersion: entry.appVersion ?? '',
      busy: entry.busy ?? false,
      lastSeenAt: Date.parse(entry.lastSeenAt ?? '') || 0,
      ...(entry.selfName && { selfName: entry.selfName }),
      ...(entry.deviceInfo && { deviceInfo: entry.deviceInfo }),
    }
    // The list is read on each new connection, and so are the links opened: it must not open them a second time.
    const isKnown = online && remoteControlEnabled && this.state.openLinks.has(deviceId)
    this.presence.apply(client, record, { isKnown })
  }

  /**
   * Weighs the sources in order: presence newer than the request, then an online listing, then a
   * direct path, and last the offline listing. It returns copies and leaves the entry untouched,
   * because start still applies the original.
   */
  private adjust(
    client: LinkClient,
    entry: DeviceDirectoryEntry,
    stale: boolean,
    hasNewerPresence: boolean,
  ): DeviceDirectoryEntry {
    const { deviceId } = entry
    const isMobile = isMobilePlatform(entry.platform)
    const isDirect = client.connectionFor(deviceId).hasOfflineDirectPath(deviceId)
    const isDisabled = this.state.verdicts.get(deviceId)?.kind === 'disabled'
    if (hasNewerPresence) {
      // Undefined counts as not available here; a direct path can still show the computer online,
      // but without remote control.
      const isAvailable = this.state.availability.get(deviceId) === true
      return { ...entry, online: isAvailable || isDirect, remoteControlEnabled: isAvailable && !isMobile }
    }
    if (entry.online) {
      // A disabled verdict outweighs only a stale copy; a fresh list may report that remote
      // control is on again.
      const remoteControlEnabled = entry.remoteControlEnabled && !isMobile && !(stale && isDisabled)
      // An old copy cannot prove that a computer is online now, so it needs a ready link as well.
      return { ...entry, online: !stale || client.isLinkReady(deviceId), remoteControlEnabled }
    }
    if (isDirect) return { ...entry, online: true, remoteControlEnabled: !isMobile && !isDisabled }
    return stale ? { ...entry, online: client.isLinkReady(deviceId) } : entry
  }
}

/** Faults that pass by themselves; a refusal also takes the copy that was kept. */
function isRetryableDirectoryFailure(error: unknown): boolean {
  // Comes first, so that a refusal is not retried even if its status or code would otherwise allow
  // it.
  if (isProviderAccessDeniedError(error)) return false
  const record = asRecord(error) ?? {}
  const status = record.statusCode ?? record.status
  // A 503 is retried by its status alone; a 404 is not, unless its error code is one of those
  // below.
  if (typeof status === 'number' && (status === 0 || status === 429 || (status >= 500 && status <= 599))) return true
  const code = errorCode(error)
  if (['NOT_CONNECTED', 'NETWORK_ERROR', 'INVALID_RESPONSE'].includes(code ?? '')) return true
  // Fetch reports a lost network only by message, so the text is consulted only where there is no
  // status.
  return status == null && ['Network request failed', 'Failed to fetch'].includes(errorMessage(error))
}
