/*
 * Keeps the cached providers and agent capabilities of computers up to date after they announce a
 * change. An announcement drops the cached values at once and starts a short timer, after which
 * the scheduler runs refresh. That notes the current generations, reads providers and the
 * capabilities of the agents side by side, and keeps an answer only if nothing was invalidated
 * meanwhile. A computer that cannot be read is left to the scheduler for another try, which wake
 * can bring forward.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import {
  fetchDeviceProviders,
  getDeviceProvidersGen,
  invalidateDeviceProvidersForRefresh,
  markDeviceFetchEpoch,
  type ReadDeviceProviders,
} from '../device-providers'
import { PeerRecoveryScheduler } from '../recovery/peer-recovery-scheduler'
import { normalizeMobileAgentCapabilities } from './agent-capabilities'
import {
  commitAgentCapabilities,
  evictAgentCapabilitiesForDevice,
  fetchAgentCapabilities,
  getAgentCapabilitiesGeneration,
} from './agent-capabilities-cache'

const COALESCE_MS = 50

export interface DeviceCatalogRefreshOptions {
  /** Whether the computer can be asked now. */
  canRead?: (deviceId: string) => boolean
  connectionEpoch: (deviceId: string) => unknown
  readProviders: (deviceId: string) => ReturnType<ReadDeviceProviders>
  readCapabilities: (deviceId: string, agentKind: AgentKind) => Promise<unknown>
  clock?: Clock
}
export type DeviceCatalogRefresh = ReturnType<typeof createDeviceCatalogRefresh>

/** Reads a computer's providers and agents again when it says that they changed, as soon as it can be asked. */
export function createDeviceCatalogRefresh(options: DeviceCatalogRefreshOptions) {
  const { canRead = () => true, connectionEpoch, readProviders, readCapabilities, clock = systemClock } = options
  // Computers stay here after a successful refresh, so that a later cancel or dispose still drops
  // what was read for them.
  const tracked = new Set<string>()
  const timers = new Map<string, Timer>()
  const scheduler = new PeerRecoveryScheduler(refresh, clock)
  let isDisposed = false

  async function refresh(deviceId: string): Promise<{ retry: boolean }> {
    if (isDisposed) return { retry: false }
    // Asks the scheduler for another try; no read has been started.
    if (!canRead(deviceId)) return { retry: true }
    // The epoch and both generations are taken before the first await, so whatever changes during
    // the reads shows up as a difference.
    const epoch = connectionEpoch(deviceId)
    const providersGeneration = getDeviceProvidersGen(deviceId)
    const capabilitiesGeneration = getAgentCapabilitiesGeneration(deviceId)

    // Checks once more at the moment the read starts, not when it is handed over. The capabilities
    // generation serves for the provider read too, because invalidate drops both caches together.
    const guarded =
      <Answer>(read: () => Promise<Answer>) =>
      async (): Promise<Answer> => {
        const isCurrent = getAgentCapabilitiesGeneration(deviceId) === capabilitiesGeneration
        if (isDisposed || !isCurrent || !canRead(deviceId)) {
          throw new CodedError('SUPERSEDED', 'Catalog refresh superseded')
        }
        return read()
      }
    const refreshProviders = async () => {
      await fetchDeviceProviders(
        deviceId,
        guarded(() => readProviders(deviceId)),
      )
      // An announcement during the read makes this false, and the outdated read must not mark the
      // epoch as fetched.
      const isCurrent = getDeviceProvidersGen(deviceId) === providersGeneration
      if (!isDisposed && isCurrent) markDeviceFetchEpoch(deviceId, epoch)
    }
    const refreshCapabilities = async (agentKind: AgentKind) => {
      const read = guarded(() => readCapabilities(deviceId, agentKind))
      // The shared read stores nothing itself. The commit below compares the generation noted at
      // the start, so an answer from before an invalidation is dropped.
      const capabilities = normalizeMobileAgentCapabilities(await fetchAgentCapabilities(deviceId, agentKind, read))
      if (capabilities && !isDisposed) {
        commitAgentCapabilities(deviceId, agentKind, capabilitiesGeneration, capabilities)
      }
    }
    // What fails stays unknown: whoever needs it then asks by itself.
    await Promise.allSettled([refreshProviders(), ...AGENT_KINDS.map(refreshCapabilities)])
    // Tries again when the computer became unreadable on the way. A read that failed while it
    // stayed readable is not repeated here.
    return { retry: !isDisposed && !canRead(deviceId) }
  }

  function invalidate(deviceId: string): void {
    invalidateDeviceProvidersForRefresh(deviceId)
    evictAgentCapabilitiesForDevice(deviceId)
  }

  function cancel(deviceId: string): void {
    clock.clearTimeout(timers.get(deviceId))
    timers.delete(deviceId)
    scheduler.cancel(deviceId)
    // A computer that was not tracked keeps its cached values, since this refresh did not put them
    // there.
    if (tracked.delete(deviceId)) invalidate(deviceId)
  }

  function clear(): void {
    for (const deviceId of [...tracked]) cancel(deviceId)
    scheduler.clear()
  }

  return {
    /** The computer says that its providers changed. A burst of announcements leads to one read. */
    notify(deviceId: string): void {
      if (isDisposed) return
      tracked.add(deviceId)
      // Comes before the timer check, so that an announcement inside the window also outdates a
      // read under way.
      invalidate(deviceId)
      // The running timer is not extended: announcements at 0, 20 and 40 ms lead to one request at
      // 50 ms.
      if (timers.has(deviceId)) return
      const timer = clock.setTimeout(() => {
        timers.delete(deviceId)
        scheduler.request(deviceId)
      }, COALESCE_MS)
      timers.set(deviceId, timer)
    },
    /** Computers may have become readable: of those named, the refreshes that still wait run now. */
    wake(deviceId?: string): void {
      for (const id of deviceId === undefined ? [...tracked] : [deviceId]) {
        // An idle computer has nothing outstanding, and waking it would read its catalogs again
        // without need.
        const isWaiting = tracked.has(id) && scheduler.getSnapshot(id).phase !== 'idle'
        if (!isDisposed && isWaiting && canRead(id)) scheduler.request(id)
      }
    },
    cancel,
    clear,
    dispose(): void {
      // Set before clear, so that a refresh still awaiting an answer finds it when it resumes and
      // keeps nothing.
      isDisposed = true
      clear()
    },
    deviceIds: (): string[] => [...tracked],
  }
}
