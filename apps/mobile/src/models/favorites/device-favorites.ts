import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import {
  MODEL_FAVORITES_APPLY,
  MODEL_FAVORITES_GET,
  parseModelFavorites,
  type RemoteModelFavorite,
} from 'tamber-shared/model-favorites'
import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { subscribeRemoteFavoritesChanged } from '@/device-link/provider/push-listeners'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { DeviceStore } from '@/lib/device-store'
import { createStore } from '@/lib/store'
import { appState } from '@/platform/device/app-state'
import { type FavoriteChange, mobileFavoriteMutation } from './favorite-changes'

/** The favorites of each computer as last read, for the account that is signed in. */
const lastRead = new DeviceStore<RemoteModelFavorite[]>()
export const clearFavorites = (): void => lastRead.clear()

export interface ShownFavorites {
  /** Null until they were read once. */
  items: RemoteModelFavorite[] | null
  error: unknown
}

/** The favorites of one computer on one connection, for as long as somebody looks at them. */
export class DeviceFavorites {
  readonly state
  private readonly deviceId: string
  private readonly link: Pick<DeviceLinkOperations, 'invoke' | 'subscribe' | 'unsubscribe'>
  /** Only the answer to the newest request counts. */
  private requests = 0

  constructor(deviceId: string, link: DeviceFavorites['link']) {
    this.deviceId = deviceId
    this.link = link
    this.state = createStore<ShownFavorites>({ items: lastRead.get(deviceId) ?? null, error: null })
  }

  follow(): () => void {
    const { deviceId, link } = this
    const refresh = () => void this.refresh()
    const ends = [
      subscribeRemoteFavoritesChanged((source) => source === deviceId && refresh()),
      appState.subscribe(() => appState.get() === 'active' && refresh()),
      startFocusedTopicSubscription({ ...link, deviceId, owner: 'model-favorites', topic: SESSIONS_TOPIC }),
    ]
    refresh()
    return () => {
      for (const end of ends) end()
      this.requests += 1
    }
  }

  async refresh(): Promise<void> {
    const { deviceId } = this
    this.requests += 1
    const request = this.requests
    try {
      const items = parseModelFavorites(await this.link.invoke(deviceId, MODEL_FAVORITES_GET, []))
      if (request !== this.requests) return
      lastRead.set(deviceId, items)
      this.state.set({ items, error: null })
    } catch (error) {
      if (request === this.requests) this.state.set(({ items }) => ({ items, error }))
    }
  }

  /** Completes once the computer has agreed and its list was read again. */
  async change(change: FavoriteChange): Promise<void> {
    this.requests += 1
    try {
      await this.link.invoke(this.deviceId, MODEL_FAVORITES_APPLY, [mobileFavoriteMutation(change)])
    } catch (error) {
      void this.refresh()
      throw error
    }
    await this.refresh()
  }
}
