/*
 * Wraps one plugin action in a remote resource request, sends it through the given `invoke` and
 * unwraps the reply. Failures of `invoke` itself pass through to the caller.
 */
import { REMOTE_RESOURCE_INVOKE_CHANNEL } from 'tamber-shared/remote-resource-requests'
import type { DeviceInvokeOptions } from '@/device-link/provider/device-link-types'
import { asRecord } from '@/lib/read-record'

const PLUGIN_COLLECTION = 'plugins'
const PLUGIN_PAGE_PRIMITIVE = 'plugin-page'

type Invoke = (deviceId: string, channel: string, args: unknown[], options?: DeviceInvokeOptions) => Promise<unknown>

/** Has a plugin of the computer do something; what comes of it is its `result`. */
export async function invokePlugin(
  invoke: Invoke,
  deviceId: string,
  pluginId: string,
  actionId: string,
  input: object = {},
): Promise<unknown> {
  const request = {
    client: { protocolVersion: 1, primitives: [PLUGIN_PAGE_PRIMITIVE] },
    collectionId: PLUGIN_COLLECTION,
    resourceRef: { collectionId: PLUGIN_COLLECTION, kind: 'plugin', id: pluginId },
    ...{ actionId, input },
  }
  const reply = asRecord(await invoke(deviceId, REMOTE_RESOURCE_INVOKE_CHANNEL, [request]))
  // Only a reply that is no record counts as no answer; a record without `result` resolves to
  // undefined.
  if (!reply) throw new Error('The plugin gave no answer')
  return reply.result
}
