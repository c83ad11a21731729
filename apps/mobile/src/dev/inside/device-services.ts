/*
 * Answers the app's cloud requests from a world held in memory. Fixed paths are compared first,
 * then those below the device list, and whatever is left is refused with 503. Refusals are thrown
 * as ApiError, which the fetch set up by stayInside turns into a response with the same status.
 * Renaming goes through the relay, so that the other connected devices hear of it.
 */
import { DEVICE_ONLINE_REFUSAL } from 'tamber-shared/http'
import { ApiError } from '@/auth/api-fetch'
import { asRecord, readName } from '@/lib/read-record'
import type { WorldInside } from './world-inside'

const DEVICES = '/api/device-link/devices'
/** The app signs in with whatever it has; nobody else can reach this account. */
const TOKEN = 'visual-mock'

const refused = (code: string, status: number, message: string) => new ApiError(code, status, message)

/** What the cloud answers about the account and its devices. The rest of the cloud is away. */
export async function visualMockApiFetch(
  world: WorldInside,
  path: string,
  { method = 'GET', body }: { method?: string; body?: unknown } = {},
): Promise<unknown> {
  const { user, devices, relay, objects } = world
  const sent = asRecord(body) ?? {}
  if (path === '/api/auth/refresh') return { accessToken: TOKEN, refreshToken: TOKEN, membership: user }
  if (path === '/api/me') return user
  if (path === DEVICES) return { devices: [...devices.values()] }
  if (path === '/api/device-link/ice-servers') return { iceServers: [], expiresAt: null }
  if (path === '/api/device-link/media/presign-get') {
    const getUrl = objects.get(String(sent.key))
    if (!getUrl) throw refused('NOT_FOUND', 404, 'This file is not there')
    return { getUrl, expiresAt: new Date(Date.now() + 3_600_000).toISOString() }
  }
  if (path.startsWith(`${DEVICES}/`)) {
    // The id is percent-encoded in the path: "a%20b" looks up the device "a b".
    const device = devices.get(decodeURIComponent(path.slice(DEVICES.length + 1)))
    if (!device) throw refused('NOT_FOUND', 404, 'Device not found')
    const { deviceId, selfName } = device
    if (method === 'DELETE') {
      // Deletion is refused as long as the directory shows the device online.
      if (device.online) throw refused(DEVICE_ONLINE_REFUSAL.code, DEVICE_ONLINE_REFUSAL.status, 'Device is online')
      devices.delete(deviceId)
      return { deviceId, deleted: true }
    }
    if (method === 'PATCH') {
      // Null gives the device its own name back.
      const name = sent.name === null ? selfName : readName(sent.name)?.trim()
      // A name of spaces alone trims to nothing and is refused, and so is null for a device
      // without a selfName.
      if (!name) throw refused('INVALID_ARGUMENT', 400, 'Device name is required')
      relay.change(deviceId, { name })
    }
    // Read from the map again: the relay stores a changed copy, and the device read above still
    // has its former name.
    return { deviceId, name: devices.get(deviceId)?.name }
  }
  throw refused('SERVICE_UNAVAILABLE', 503, 'This service is not there')
}
