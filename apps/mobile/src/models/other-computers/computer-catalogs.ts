/*
 * Keeps a provider watch for each computer that can be opened and publishes what the watches find
 * in one map by device id. The owner hands over the full list each time it changes, and watches
 * are started or ended to match it. A separate function joins a computer with its watched state,
 * or with cached providers, into the entry that is listed.
 */
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { getCachedDeviceProviders } from '@/device-link/provider/device-providers'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { createStore } from '@/lib/store'
import { ProviderWatch, type WatchedProviders } from '../providers/provider-watch'
import type { RemoteAgentDevice } from './agent-devices'
import { type RemoteAgentCatalog, remoteAgentProviders } from './remote-catalogs'

/** The providers of the user's other computers on one connection. A computer that is away is never asked. */
export class ComputerCatalogs {
  /** By computer; those that were never reached are missing. */
  readonly states = createStore<ReadonlyMap<string, WatchedProviders>>(new Map())
  private readonly link: Pick<DeviceLinkOperations, 'invoke' | 'openLink'>
  private readonly connectionEpoch: unknown
  private readonly watches = new Map<string, () => void>()

  constructor(link: ComputerCatalogs['link'], connectionEpoch: unknown) {
    this.link = link
    this.connectionEpoch = connectionEpoch
  }

  /**
   * Takes the whole list, not a change to it: a computer that is left out or can't be opened loses
   * its watch, while one already watched is left undisturbed. The last state of an ended watch
   * stays in the map.
   */
  follow(devices: readonly RemoteAgentDevice[]): void {
    const wanted = new Set(devices.filter(({ canOpen }) => canOpen).map(({ deviceId }) => deviceId))
    for (const [deviceId, end] of this.watches) {
      if (wanted.has(deviceId)) continue
      this.watches.delete(deviceId)
      end()
    }
    for (const deviceId of wanted) if (!this.watches.has(deviceId)) this.watches.set(deviceId, this.watch(deviceId))
  }

  end(): void {
    this.follow([])
  }

  private watch(deviceId: string): () => void {
    const { invoke, openLink } = this.link
    let isCurrent = true
    const transport = createMobileTamberTransport({ deviceId, invoke, isCurrent: () => isCurrent })
    const read = async () => {
      await openLink(deviceId)
      return transport.listProviders()
    }
    const watch = new ProviderWatch({ deviceId, connectionEpoch: this.connectionEpoch, read })
    const show = () => this.states.set((states) => new Map(states).set(deviceId, watch.state.get()))
    // Subscribes before starting, so that no state set during the start is missed. The show below
    // then enters the computer in the map even if nothing has changed yet.
    const ends = [watch.state.subscribe(show), watch.start()]
    watch.setWithinReach(true)
    show()
    return () => {
      isCurrent = false
      for (const end of ends) end()
    }
  }
}

export function computerCatalog(
  { deviceId, name, canOpen }: RemoteAgentDevice,
  state: WatchedProviders | undefined,
): RemoteAgentCatalog {
  const directory = canOpen && state ? state.directory : getCachedDeviceProviders(deviceId)
  // An empty list counts as known only once the watch is ready; before that it may just mean that
  // nothing was read. So no providers and no error give 'loading' for a computer that can be
  // opened, while cached providers of one that is away give 'ready' together with the offline
  // flag.
  const isKnown = directory !== undefined && (state?.ready || directory.providers.length > 0)
  return {
    ...{ deviceId, name, providers: remoteAgentProviders(directory?.providers ?? []) },
    status: isKnown ? 'ready' : canOpen && !state?.error ? 'loading' : 'error',
    ...(canOpen ? {} : { offline: true }),
    ...(directory?.modelVisibilityOverrides ? { modelVisibilityOverrides: directory.modelVisibilityOverrides } : {}),
  }
}
