/*
 * Builds the list of other computers and shared providers that can be offered to an agent. The
 * account's devices are read, narrowed down by presence, revocation and kept ids, and handed to a
 * set of watches whose states flow back through a store. Shares come in by their own hook, and
 * both are joined with computers first. Lists pass through JSON text on the way, so that equal
 * content keeps the same array and doesn't set off the later steps again.
 */
import { useEffect, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkOperations, useDeviceLinkState } from '@/device-link/provider/device-link-context'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { useStore } from '@/lib/use-store'
import { isProviderShareAgentDeviceId } from '../agents/agent-switch-intent'
import { atThisMoment, type RemoteAgentDevice, selectRemoteAgentDevices } from './agent-devices'
import { ComputerCatalogs, computerCatalog } from './computer-catalogs'
import { providerShareRemoteCatalogs, type RemoteAgentCatalog } from './remote-catalogs'
import { useProviderShares } from './use-provider-shares'

export interface RemoteCatalogOptions {
  /** The computer that holds the task, or will. */
  controlledDeviceId?: string
  enabled: boolean
  /** Listed whatever became of them: something stored names them. */
  keepDeviceIds: readonly string[]
  /**
   * Lists nothing beyond the kept ids, and reads no shares unless one of those ids is a share's.
   */
  keepOnly?: boolean
}

/**
 * One shared empty array, so that an empty result stays the same value from render to render.
 */
const NOTHING: RemoteAgentCatalog[] = []

/** The other computers and shared providers on which an agent could run. `settled`: what is missing is really gone. */
export function useRemoteAgentCatalogsWithStatus(options: RemoteCatalogOptions) {
  const { controlledDeviceId = '', enabled, keepOnly } = options
  const { accountGeneration } = useAuth()
  // Callers may pass a new array on each render. Comparing its text keeps keepDeviceIds the same
  // array until an id or the order changes.
  const keepText = JSON.stringify(options.keepDeviceIds)
  const keepDeviceIds = useMemo((): string[] => JSON.parse(keepText), [keepText])
  const devices = useAgentDevices(controlledDeviceId, enabled)
  const link = useDeviceLinkOperations()
  const connectionEpoch = useDeviceLinkState((state) => state.connectionEpoch)
  const revokedDeviceIds = useStore(revokedDevicesStore.ids)

  // Most news of computers change nothing here, and their thousands of models need not be gone through again.
  const othersText = useDeviceLinkState(({ getPresenceAvailability }) =>
    JSON.stringify(
      selectRemoteAgentDevices({
        devices: atThisMoment(devices ?? [], getPresenceAvailability),
        ...{ controlledDeviceId, keepDeviceIds, revokedDeviceIds },
      }).filter(({ deviceId }) => !keepOnly || keepDeviceIds.includes(deviceId)),
    ),
  )
  const others = useMemo((): RemoteAgentDevice[] => JSON.parse(othersText), [othersText])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what one account has read is not another's
  const catalogs = useMemo(
    () => new ComputerCatalogs(link, connectionEpoch),
    [link, connectionEpoch, accountGeneration],
  )
  // Ends the watches when the component goes or a new object replaces this one. React runs this
  // cleanup before the effect below starts the new watches, so old and new don't overlap.
  useEffect(() => () => catalogs.end(), [catalogs])
  // While disabled nothing is watched, but computers that were already read stay listed.
  useEffect(() => catalogs.follow(enabled ? others : []), [catalogs, enabled, others])
  const states = useStore(catalogs.states)

  const wantsShares = !keepOnly || keepDeviceIds.some(isProviderShareAgentDeviceId)
  const { shares, loaded } = useProviderShares(options.controlledDeviceId, enabled && wantsShares)
  const listed = useMemo(() => {
    const ofComputers = others.map((device) => computerCatalog(device, states.get(device.deviceId)))
    const ofShares = providerShareRemoteCatalogs({ shares, loaded, keepDeviceIds, keepOnly })
    const all = [...ofComputers, ...ofShares]
    return all.length > 0 ? all : NOTHING
  }, [others, states, shares, loaded, keepDeviceIds, keepOnly])
  // Needs a device list for this account and computer and, where shares are wanted, all of them
  // named. If only computers are kept, the device list alone is enough; if its first read fails,
  // this stays false.
  return { catalogs: listed, settled: enabled && devices !== null && (!wantsShares || loaded) }
}

export const useRemoteAgentCatalogs = (options: RemoteCatalogOptions): RemoteAgentCatalog[] =>
  useRemoteAgentCatalogsWithStatus(options).catalogs

/** The account's computers; the last list stays until a newer one has arrived. */
function useAgentDevices(controlledDeviceId: string, enabled: boolean): DeviceDirectoryEntry[] | null {
  const { readDeviceList } = useDeviceLinkOperations()
  const { accountGeneration } = useAuth()
  const { connectionEpoch, rosterVersion, isOnline } = useDeviceLinkState((link) => ({
    connectionEpoch: link.connectionEpoch,
    rosterVersion: link.rosterVersion,
    isOnline: link.status === 'online',
  }))
  // Ties a list to the account and computer it was read for. After a switch the old list no longer
  // matches and is dropped in the same render, without waiting for an effect.
  const owner = `${accountGeneration} ${controlledDeviceId}`
  const [read, setRead] = useState<{ owner: string; devices: DeviceDirectoryEntry[] } | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection or roster is another list
  useEffect(() => {
    if (!enabled || !isOnline || !controlledDeviceId) return undefined
    let isCurrent = true
    // A failed read changes nothing, so an earlier list of the same owner stays in use. An answer
    // that arrives after the cleanup is ignored, which keeps a slow old read from replacing a
    // newer one.
    readDeviceList().then(
      ({ devices }) => isCurrent && setRead({ owner, devices }),
      () => undefined,
    )
    return () => {
      isCurrent = false
    }
  }, [enabled, isOnline, controlledDeviceId, owner, connectionEpoch, rosterVersion, readDeviceList])
  return read?.owner === owner ? read.devices : null
}
