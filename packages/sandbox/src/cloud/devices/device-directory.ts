/*
 * Lets an account see, rename and remove its devices over HTTP. Every handler resolves the caller
 * first, and its account id then limits each lookup to that account. Stored facts come from
 * `devices`, while whether a device is reachable now is asked of `presence` at the time of the
 * request. Rename and removal go through `known` first, so a device that is missing or already
 * removed ends in a 404 before anything changes.
 */
import { cpus, release, totalmem, type } from 'node:os'
import { DEVICE_ONLINE_REFUSAL } from 'tamber-shared/http'
import { notFound, Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { CallerSource } from '../sign-in/identity.ts'
import { type Device, type Devices, deviceName } from './devices.ts'

/** What the directory asks of the relay. */
export interface Presence {
  isOnline(accountId: string, deviceId: string): boolean
  /** Tells the account's other devices about a new name. */
  announce(accountId: string, deviceId: string): void
}

/** The computers of the sandbox are this machine. */
const thisMachine = {
  cpuLabel: cpus()[0]?.model,
  memoryGb: Math.round(totalmem() / 1024 ** 3),
  osVersion: `${type()} ${release()}`,
}

export function deviceDirectoryRoutes(identity: CallerSource, devices: Devices, presence: Presence): Routes {
  // Turns a stored device into the answer for clients. `callingDevice` is the device that asks and
  // serves to mark its own entry with `isSelf`. Only devices on 'linux' get the machine's data;
  // the others get null.
  const record = (device: Device, callingDevice: string) => ({
    deviceId: device.deviceId,
    name: deviceName(device),
    selfName: device.selfName,
    platform: device.platform,
    deviceInfo: device.platform === 'linux' ? thisMachine : null,
    appVersion: device.appVersion,
    lastSeenAt: new Date(device.lastSeenAt).toISOString(),
    online: presence.isOnline(device.accountId, device.deviceId),
    busy: device.busy,
    remoteControlEnabled: device.remoteControlEnabled,
    isSelf: device.deviceId === callingDevice,
  })
  // Finds a device that is still listed. `devices.find` also returns removed rows, so `removedAt`
  // has to be tested here; without that a removed device could be renamed. The default '' covers a
  // route parameter that is undefined.
  const known = (accountId: string, deviceId = '') => {
    const device = devices.find(accountId, deviceId)
    if (!device || device.removedAt !== null) throw notFound('This device is not known')
    return device
  }

  return {
    'GET /api/device-link/devices': (request) => {
      const { account, deviceId } = identity.caller(request)
      return { devices: devices.list(account.id).map((device) => record(device, deviceId)) }
    },
    'PATCH /api/device-link/devices/:id': (request) => {
      const { account } = identity.caller(request)
      const { deviceId } = known(account.id, request.params.id)
      // An explicit null clears the custom name, and the device shows its own name again. Anything
      // else must pass `textField` with its limit of 64.
      devices.rename(account.id, deviceId, request.body.name === null ? null : textField(request.body, 'name', 64))
      // Comes after the rename is stored, so whoever reads the directory on hearing of it finds
      // the new name.
      presence.announce(account.id, deviceId)
      // Reads the device again, because the one found above was loaded before the rename. After a
      // null this gives `selfName`.
      return { name: deviceName(known(account.id, deviceId)) }
    },
    'DELETE /api/device-link/devices/:id': (request) => {
      const { account } = identity.caller(request)
      const { deviceId } = known(account.id, request.params.id)
      // The device must be offline before its row is touched; an online one is refused and stays
      // as it was.
      if (presence.isOnline(account.id, deviceId))
        throw new Refusal(DEVICE_ONLINE_REFUSAL.status, DEVICE_ONLINE_REFUSAL.code, 'The device is online')
      // This marks the row as removed and does not delete it, so a second DELETE for the same
      // device fails in `known` with a 404.
      devices.remove(account.id, deviceId)
      return { deleted: true }
    },
    // No relays for pictures and sound: both ends are on this machine or reach each other by the public defaults.
    'GET /api/device-link/ice-servers': (request) => {
      identity.caller(request)
      return { iceServers: [], expiresAt: null }
    },
  }
}
