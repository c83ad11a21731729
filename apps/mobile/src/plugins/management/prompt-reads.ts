import { pluginNeedsUiApproval } from 'tamber-shared/plugin-records/management'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { type Clock, systemClock } from '@/lib/clock'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { REMOTE_DISPLAY_REUSE_MS } from '@/resources/lists/remote-collection-list'
import { createPluginManagementClient, PluginManagementRequestError } from './management-client'
import type { PluginManagementDisplay } from './management-controller'

interface Read {
  result: Promise<PluginManagementDisplay>
  /** Set once it has resolved. */
  done?: { at: number; subscription: number | null }
}
interface PromptReadsOptions {
  invoke: DeviceInvoke
  isCurrent(): boolean
  /** Another number after each break in what the computer reports; null while it reports nothing. */
  subscriptionOf?: (deviceId: string) => number | null
  clock?: Clock
}
export type PluginPromptReads = ReturnType<typeof createPluginPromptReads>
const stale = () => new PluginManagementRequestError('PLUGIN_MANAGEMENT_STALE')
const NO_MARKET = { items: [], unavailableReason: null, customSourceNames: [], unavailableCustomSourceNames: [] }

/** Which plugins of a computer wait for the user's word: asked once, for all who want to know soon after. */
export function createPluginPromptReads(options: PromptReadsOptions) {
  const { invoke, isCurrent, subscriptionOf = () => 0, clock = systemClock } = options
  const reads = new Map<string, Read>()
  const lastChanges = new Map<string, object | undefined>()

  function isReusable({ done }: Read, deviceId: string): boolean {
    if (!done) return true
    const isUnbroken = done.subscription !== null && done.subscription === subscriptionOf(deviceId)
    return isUnbroken && clock.now() - done.at < REMOTE_DISPLAY_REUSE_MS
  }

  async function ask(deviceId: string, own: () => boolean): Promise<PluginManagementDisplay> {
    const client = createPluginManagementClient({ invoke, deviceId, isCurrent: () => isCurrent() && own() })
    const capability = await client.capability()
    const snapshot = capability === 'supported' ? await client.snapshot() : null
    if (!isCurrent() || !own()) throw stale()
    if (!snapshot) return { capability, snapshot: null }
    const wisps = snapshot.wisps.filter((plugin) => pluginNeedsUiApproval(plugin) && !plugin.uiPromptSuppressed)
    return { capability, snapshot: { ...snapshot, wisps, market: NO_MARKET } }
  }

  return {
    read(deviceId: string): Promise<PluginManagementDisplay> {
      if (!isCurrent()) return Promise.reject(stale())
      const known = reads.get(deviceId)
      if (known && isReusable(known, deviceId)) return known.result
      const subscription = subscriptionOf(deviceId)
      const read = {} as Read
      reads.set(deviceId, read)
      const isOwn = () => reads.get(deviceId) === read
      read.result = ask(deviceId, isOwn).then(
        (display) => {
          const isUnbroken = subscriptionOf(deviceId) === subscription
          read.done = { at: clock.now(), subscription: isUnbroken ? subscription : null }
          return display
        },
        (error) => {
          if (isOwn()) reads.delete(deviceId)
          throw error
        },
      )
      return read.result
    },
    /** One change reaches several listeners and counts once. Without a computer: all of them. */
    invalidate(deviceId?: string, change?: object): void {
      if (deviceId === undefined) {
        reads.clear()
        lastChanges.clear()
      } else if (!change || lastChanges.get(deviceId) !== change) {
        lastChanges.set(deviceId, change)
        reads.delete(deviceId)
      }
    },
  }
}

/** Those of the account that is signed in; null until the app has come to rest after its start. */
export const pluginPromptReads = createStore<PluginPromptReads | null>(null)
export const usePluginPromptReads = (): PluginPromptReads | null => useStore(pluginPromptReads)
