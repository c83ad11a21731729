/*
 * Works out, for each project with a computer, the label of that computer and whether it can be
 * reached. Names are collected first, because the display name is formed with the list of machines
 * at hand. Records are then compared with those of the last build, so that an unchanged one keeps
 * its identity.
 */
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import { deepValueEqual } from '@/sessions/store/record-equality'
import type { MobileHomePresentation } from './home-presentation-types'

/** On which computer a project lives. */
export interface HomeProjectMachineIdentity {
  readonly displayLabel: string
  readonly disconnected: boolean
  /** The whole home is about this computer. */
  readonly hideLabel: boolean
}
interface DeviceLinkState extends Pick<DeviceLinkContextValue, 'status' | 'getPresenceAvailability'> {
  unresponsive: ReadonlySet<string>
  revoked: ReadonlySet<string>
}

export type HomeProjectMachines = ReadonlyMap<string, HomeProjectMachineIdentity>

/** By project key; projects that belong to no computer have none. Records of `last` that still hold are kept. */
export function buildHomeProjectMachineIdentities(
  home: Pick<MobileHomePresentation, 'deviceFilters' | 'projects' | 'selectedDeviceId'>,
  { status, getPresenceAvailability, unresponsive, revoked }: DeviceLinkState,
  last?: HomeProjectMachines,
): HomeProjectMachines {
  // The label of a device filter goes before the name stored with the project, which is the
  // fallback for computers without a filter.
  const labels = new Map(home.deviceFilters.map(({ deviceId, label }) => [deviceId, label]))
  const machines = home.projects.flatMap(({ key, deviceId, deviceName }) =>
    deviceId ? [{ key, deviceId, name: labels.get(deviceId) ?? deviceName.trim() }] : [],
  )
  return new Map(
    machines.map(({ key, deviceId, name }) => {
      // One sign of trouble is enough to count as disconnected. Presence has to be exactly false:
      // an unknown presence does not mark the computer as gone.
      const machine = {
        displayLabel: deviceDisplayName(deviceId, name, machines),
        disconnected:
          status !== 'online' ||
          getPresenceAvailability(deviceId) === false ||
          unresponsive.has(deviceId) ||
          revoked.has(deviceId),
        hideLabel: home.selectedDeviceId === deviceId,
      }
      // The records are reused but the map is new each time, so compare its entries rather than
      // the map itself.
      const before = last?.get(key)
      return [key, before && deepValueEqual(before, machine) ? before : machine]
    }),
  )
}
