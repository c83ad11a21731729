/*
 * Takes devices off the relay, on the word of a device or of the owner's runner. Both routes end
 * in remove, which forgets the device before it cuts the connection, so one that reconnects at
 * once does not find its old entry.
 */
import { DEVICE_ONLINE_REFUSAL } from 'tamber-shared/http'
import type { Devices } from '../cloud/devices/devices.ts'
import type { CallerSource } from '../cloud/sign-in/identity.ts'
import { forRunnerOnly } from '../faults/control-routes.ts'
import type { Relay } from '../relay/relay.ts'
import { Refusal } from '../server/reply.ts'
import type { Routes } from '../server/router.ts'

interface MembershipOptions extends CallerSource {
  accountId: string
  devices: Devices
  relay: Pick<Relay, 'disconnect' | 'isOnline'>
}

/** How a device goes: by itself at any time, by the word of another one when it is away, or because the owner says so. */
export function membershipRoutes({ caller, accountId, devices, relay }: MembershipOptions): Routes {
  const remove = (deviceId = '') => {
    devices.remove(accountId, deviceId)
    relay.disconnect((member) => member.deviceId === deviceId, 4410, 'device removed')
    return { deleted: true }
  }
  return {
    'DELETE /api/device-link/devices/:id': (request) => {
      const { deviceId } = caller(request)
      const { id = '' } = request.params
      // The caller's own id skips the online check, as a device that removes itself may well be
      // connected while it asks.
      if (id !== deviceId && relay.isOnline(accountId, id))
        throw new Refusal(DEVICE_ONLINE_REFUSAL.status, DEVICE_ONLINE_REFUSAL.code, 'The device is online')
      return remove(id)
    },
    ...forRunnerOnly({ 'POST /__sandbox/members/:id/remove': ({ params }) => remove(params.id) }),
  }
}
