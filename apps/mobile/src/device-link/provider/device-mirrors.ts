import { linkFeatures } from '../link-features'
import { evictAgentCapabilitiesForDevice } from './catalogs/agent-capabilities-cache'
import { evictDeviceModelMeta } from './device-model-meta'
import { evictDeviceProviders } from './device-providers'
import { resetRemoteProjectOrderPushFence } from './host-project-order'
import { evictProviderShareCatalogs } from './provider-share-cache'
import { removeRemoteProjectAliases } from './remote-project-aliases'
import { sessionMirror } from './session-mirror'
import { evictTaskTagCatalog } from './task-tag-catalog'

/** What the phone keeps of a computer, dropped at the time that fits it. Features name theirs in `link-features.ts`. */

/** Read again at the next use, whatever became of the computer. */
function evictDeviceReads(deviceId: string): void {
  evictDeviceProviders(deviceId)
  evictProviderShareCatalogs(deviceId)
  evictDeviceModelMeta(deviceId)
  evictAgentCapabilitiesForDevice(deviceId)
  for (const feature of linkFeatures()) feature.evict?.(deviceId)
}

/** The phone has no business with this computer any more. */
export function purgeDeviceMirrors(deviceId: string): void {
  for (const feature of linkFeatures()) feature.purge?.(deviceId)
  sessionMirror().removeDevice(deviceId)
  evictDeviceReads(deviceId)
}

/** Its user switched remote control off: nothing of it may stay on screen. */
export function purgeDisabledDeviceMirrors(deviceId: string): void {
  evictTaskTagCatalog(deviceId)
  resetRemoteProjectOrderPushFence(deviceId)
  removeRemoteProjectAliases(deviceId)
  purgeDeviceMirrors(deviceId)
}

/** Away for longer than a moment: sessions stay readable, marked as offline. */
export function markOfflineDeviceMirrors(deviceIds: readonly string[]): void {
  sessionMirror().markDevicesOffline(deviceIds)
  for (const deviceId of deviceIds) evictDeviceReads(deviceId)
  for (const feature of linkFeatures()) feature.markOffline?.(deviceIds)
}

/** Back within reach: failures that came from its absence are no reason to wait. */
export function restoreDeviceMirrors(deviceId: string): void {
  for (const feature of linkFeatures()) feature.restore?.(deviceId)
}
