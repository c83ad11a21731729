/*
 * Builds the whole surroundings of a phone in memory: an account, a directory of three devices, a
 * relay and a host that plays the computer. The relay and the returned world share one device map,
 * so a change made by either is seen by both. The host is linked to the relay under its device id
 * but not started; whoever creates the world starts and stops it.
 */
import { createHost } from 'computer/create-host'
import { MemoryStore } from 'computer/data/memory-store'
import { createMemoryDisk } from 'computer/memory-disk'
import { showcase } from 'computer/showcase/seed-showcase'
import type { Host } from 'computer/types'
import { encodeBase64 } from 'tamber-shared/base64'
import { systemClock } from 'tamber-shared/clock'
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { type RealDataSnapshot, seedRealDataStore } from './real-data'
import { RelayInside } from './relay-inside'

export const DESKTOP = 'zephyn-visual-mock-mac'

/** As when the phone has other work to do. */
function stall(): void {
  // Spins for 900 ms without yielding, so that timers, events and rendering on this thread really
  // wait. A timer or a promise would let them go on.
  const end = performance.now() + 900
  while (performance.now() < end);
}

export type WorldInside = ReturnType<typeof createWorldInside>

/** One account with a phone and its computers, of which one runs in this program. */
export function createWorldInside(phoneId: string, snapshot: RealDataSnapshot | null = null) {
  const user = {
    ...{ id: 'visual-mock', displayName: 'Ada Lovelace', email: 'ada@example.com', avatarUrl: null },
    ...{ kind: 'personal', role: 'owner', orgId: null, orgName: null, passportId: 'visual-mock' },
  }
  const device = (deviceId: string, name: string, more: Partial<DeviceDirectoryEntry>): DeviceDirectoryEntry => ({
    ...{ deviceId, name, selfName: name, platform: 'darwin', deviceInfo: null, appVersion: '1.0.0' },
    ...{ lastSeenAt: new Date().toISOString(), online: false, busy: false, remoteControlEnabled: true, isSelf: false },
    ...more,
  })
  // A snapshot lends the computer its id and name, so DESKTOP names the running computer only when
  // there is no snapshot.
  const { deviceId, name } = snapshot?.device ?? { deviceId: DESKTOP, name: 'Showcase' }
  const devices = new Map(
    [
      device(phoneId, 'Phone', { platform: 'android', remoteControlEnabled: false, isSelf: true }),
      device(deviceId, name, snapshot?.device ?? {}),
      device('zephyn-visual-mock-offline', 'Attic', { appVersion: '0.9.0' }),
    ].map((one) => [one.deviceId, one]),
  )
  const relay = new RelayInside(user.id, devices)
  /** Addresses of what the computers have handed over, by their keys. */
  const objects = new Map<string, string>()

  const computer: Host = createHost({
    store: new MemoryStore(systemClock.now),
    machine: {
      disk: createMemoryDisk(systemClock.now),
      system: { platform: 'darwin', arch: 'arm64', osVersion: '26.0' },
    },
    relay: relay.linkOf(deviceId),
    objects: {
      async put(name, bytes, mimeType) {
        // The count in front keeps equal names apart: a.png stored twice as the first two objects
        // becomes 0-a.png and 1-a.png. This holds as long as nothing is deleted from the map.
        const key = `${objects.size}-${name}`
        objects.set(key, `data:${mimeType};base64,${encodeBase64(bytes)}`)
        return key
      },
      // The host can't read its objects back through this; their content is found in the map
      // above.
      get: async () => null,
    },
    ...showcase({ stall }),
    ...(snapshot && { seed: seedRealDataStore(snapshot) }),
    ...{ workFolder: '/Users/demo/Projects', clock: systemClock, agentPace: 0.3 },
    ...{ name, deviceId, accountId: user.id },
  })
  return { user, devices, relay, objects, computer, phoneId }
}
