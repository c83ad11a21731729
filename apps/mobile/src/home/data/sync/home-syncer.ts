import { toDeviceListItems } from '@/device-link/devices/device-list-items'
import {
  collectFreshPresenceDeviceIds,
  createPresenceFreshnessTracker,
  deviceMirrorCleanupDisposition,
  markPresenceFresh,
  mergeDeviceViewsForStaleDirectory,
  mergeDeviceViewsWithFreshPresence,
  patchDeviceViewsWithPresence,
} from '@/device-link/devices/presence-freshness'
import type {
  DeviceDirectoryEntry,
  DeviceLinkContextValue,
  PresenceSnapshot,
} from '@/device-link/provider/device-link-types'
import { purgeDeviceMirrors } from '@/device-link/provider/device-mirrors'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { createRemoteReadRecovery } from '@/device-link/remote-sync/read-recovery'
import { createRemoteSyncRunner } from '@/device-link/remote-sync/sync-runner'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { formatRemoteError } from '@/lib/remote-error'
import type { Store } from '@/lib/store'
import { deepValueEqual } from '@/sessions/store/record-equality'
import type { RemoteSessionStore } from '@/sessions/store/remote-session-store'
import type { HomeStatusFilter } from '../list/home-presentation'
import { DeviceSyncs } from './device-syncs'
import { DirectoryDisplay } from './directory-display'
import { type HomeSyncState, isComputerGone } from './home-sync-state'
import { planHomeListFocusReturn } from './list-freshness'

const DIRECTORY_ATTEMPTS = 3
/** How long somebody who pulls the list waits for computers that do not answer. */
const VISIBLE_REFRESH_MAX_MS = 6_000

export type HomeSyncLink = Pick<
  DeviceLinkContextValue,
  'readDeviceList' | 'openLink' | 'subscribe' | 'unsubscribe' | 'invoke'
>
export interface HomeSyncScope {
  /** The computer to which the home is narrowed. */
  deviceId: string | null
  status: HomeStatusFilter
}
export interface HomeSyncerOptions {
  link: HomeSyncLink
  store: RemoteSessionStore
  state: Store<HomeSyncState>
  /** Whose list is kept for the next start. */
  userId: string
  ownDeviceId: string
  /** False from the moment at which the account is left: what its computers still say is shown to nobody. */
  isSignedIn?: () => boolean
  clock?: Clock
}

/**
 * Keeps the home's lists true for one account. Each computer is read by itself: one that is slow or away holds up no
 * other, and neither does it hold up the next refresh.
 */
export class HomeSyncer {
  private readonly options: HomeSyncerOptions
  private readonly clock: Clock
  private readonly syncs: DeviceSyncs
  private readonly directory: DirectoryDisplay
  private readonly presence = createPresenceFreshnessTracker()
  private readonly stopListening: () => void
  private views: readonly DeviceDirectoryEntry[] = []
  private scope: HomeSyncScope = { deviceId: null, status: 'active' }
  /** Computers that the phone may not control: nothing of them is kept. */
  private barred: ReadonlySet<string> = new Set()
  private disposed = false
  /** Refreshes asked for while one reads the directory become one behind it. */
  private readonly reading = createRemoteSyncRunner(() => this.readDirectory())
  private readonly recovery: ReturnType<typeof createRemoteReadRecovery>

  constructor(options: HomeSyncerOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    this.syncs = new DeviceSyncs(
      options,
      () => this.scope.status,
      (deviceId) => this.noteOffline(deviceId),
    )
    this.directory = new DirectoryDisplay(() => void this.refresh(), this.clock)
    this.recovery = createRemoteReadRecovery(
      () => void this.refresh(),
      () => !this.disposed,
      this.clock,
    )
    this.stopListening = revokedDevicesStore.subscribe(() => this.showDevices(this.views))
  }

  /** Completes when every computer has answered, or when waiting longer would help nobody. */
  async refresh(): Promise<void> {
    if (this.disposed) return
    await this.reading.run()
    await Promise.race([this.syncs.settled(), sleep(VISIBLE_REFRESH_MAX_MS, this.clock)])
  }

  /** Reads again only what may have changed while the app was away. */
  returnFrom(blurredAt: number | null): Promise<void> {
    const { state, store } = this.options
    const plan = planHomeListFocusReturn({
      blurredAt,
      now: this.clock.now(),
      forceFull: false,
      lastSyncedAt: state.get().lastSyncedAt,
      deviceIds: this.syncs.deviceIds(),
      freshness: this.syncs.freshness,
      listMutationEpoch: store.captureDeviceSessionListMutationEpoch,
    })
    if (plan.kind === 'full') return this.refresh()
    return Promise.all(plan.deviceIds.map((deviceId) => this.syncs.syncHomeDevice(deviceId))).then(() => undefined)
  }

  /** A new connection may have missed pushes of any computer. */
  reconnected(): Promise<void> {
    this.syncs.freshness.invalidateAll()
    return this.refresh()
  }

  setScope(scope: HomeSyncScope): void {
    const { deviceId, status } = this.scope
    if (deviceId === scope.deviceId && status === scope.status) return
    this.scope = scope
    if (status !== scope.status) this.syncs.restart()
    this.showDevices(this.views)
  }

  /** A list was stored in another way than the home's, as the list of one computer does with its archive. */
  readAgain(deviceId: string): Promise<void> {
    this.syncs.freshness.invalidate(deviceId)
    return this.syncs.syncHomeDevice(deviceId, { trailingIfInFlight: true })
  }

  notePresence(presence: PresenceSnapshot): void {
    markPresenceFresh(this.presence, presence.deviceId)
    const { devices, changed } = patchDeviceViewsWithPresence(this.views, presence, this.options.ownDeviceId)
    if (changed) this.showDevices(devices)
  }

  dispose(): void {
    this.disposed = true
    this.stopListening()
    this.directory.dispose()
    this.recovery.dispose()
    this.syncs.dispose()
  }

  private async readDirectory(): Promise<void> {
    const { link, state } = this.options
    const since = this.presence.epoch
    const startedAt = this.directory.now()
    try {
      const read = () => link.readDeviceList({ fresh: true })
      const { devices, stale, displayBudget } = await withTransientRemoteRetry(read, {
        maxAttempts: DIRECTORY_ATTEMPTS,
      })
      if (this.disposed) return
      this.recovery.succeeded()
      this.directory.show(startedAt, displayBudget.remainingMs)
      const views = stale
        ? mergeDeviceViewsForStaleDirectory(devices, this.views)
        : mergeDeviceViewsWithFreshPresence(devices, this.views, collectFreshPresenceDeviceIds(this.presence, since))
      if (!stale) this.forgetUnlisted(views)
      const lastSyncedAt = stale ? state.get().lastSyncedAt : this.clock.now()
      state.set((current) => ({ ...current, directoryIsFresh: !stale, lastSyncedAt, failure: null }))
      this.showDevices(views)
      this.syncs.syncAll()
    } catch (error) {
      if (this.disposed) return
      if (this.directory.isExpired()) {
        // Nothing is known of the computers any more, also not that they are gone.
        state.set((current) => ({ ...current, directoryIsFresh: false }))
        this.showDevices([])
      }
      state.set((current) => ({ ...current, failure: formatRemoteError(error) }))
      this.recovery.failed(error)
    }
  }

  /** The device views everywhere that needs them, and a sync for each computer that has just come within reach. */
  private showDevices(views: readonly DeviceDirectoryEntry[]): void {
    const { state, store, isSignedIn } = this.options
    if (this.disposed || isSignedIn?.() === false) return
    this.views = views
    const items = toDeviceListItems(views, this.clock.now(), revokedDevicesStore.getSnapshot())
    store.batch(() => {
      store.setDeviceIdentity(items.map(({ device }) => device))
      store.setConversationSearchDeviceModels(
        items.map(({ canOpen, device, state: access }) => ({
          canOpen,
          deviceId: device.deviceId,
          name: device.name,
          state: access,
        })),
      )
      const barred = items.filter(({ state: access }) => deviceMirrorCleanupDisposition(access) === 'hard')
      const deviceIds = new Set(barred.map(({ device }) => device.deviceId))
      for (const deviceId of deviceIds) if (!this.barred.has(deviceId)) purgeDeviceMirrors(deviceId)
      this.barred = deviceIds
    })
    state.set((current) => (deepValueEqual(current.devices, items) ? current : { ...current, devices: items }))
    const { deviceId: scoped } = this.scope
    this.syncs.setDevices(
      items.map(({ canOpen, device }) => ({ canOpen, deviceId: device.deviceId, name: device.name })),
      scoped && !isComputerGone(state.get(), scoped) ? scoped : null,
    )
  }

  /** Computers that were taken off the account leave nothing behind. */
  private forgetUnlisted(views: readonly DeviceDirectoryEntry[]): void {
    const listed = new Set(views.map(({ deviceId }) => deviceId))
    const held = new Set(this.options.store.getSessions().map(({ deviceLinkDeviceId }) => deviceLinkDeviceId))
    for (const deviceId of held) {
      if (deviceId && !listed.has(deviceId) && !isSharedTaskPeer(deviceId)) purgeDeviceMirrors(deviceId)
    }
  }

  private noteOffline(deviceId: string): void {
    const away = (device: DeviceDirectoryEntry) =>
      device.deviceId === deviceId ? { ...device, online: false, busy: false } : device
    this.showDevices(this.views.map(away))
  }
}
