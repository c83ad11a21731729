import { log } from '@/lib/log'
import { Generation } from '@/lib/owner-guard'
import type { NetworkNotice } from '@/platform/network/network-state-types'
import { localNetworkStore } from '../local-network-store'
import { resetDeviceResponsivenessTracking } from '../unresponsive-devices'

export interface NetworkPathOptions {
  read: () => Promise<NetworkNotice>
  isAppActive: () => boolean
  isMainOnline: () => boolean
  /** The phone changed networks: the old connection hangs in the air although nothing has closed it. */
  restartConnections: () => void
  notifyNetworkChanged: (urgent: boolean) => void
}

/** Follows the phone's own network and tells the connections what they cannot see. */
export class NetworkPath {
  private readonly options: NetworkPathOptions
  private last: NetworkNotice | null = null
  private lastConnectedType: string | null = null
  private hasPathChanged = false
  /** Moves with every notice and question: an answer that was overtaken is dropped. */
  private readonly questions = new Generation()

  constructor(options: NetworkPathOptions) {
    this.options = options
  }

  /** A connection that came up runs over the present path. */
  noteOnline(): void {
    this.hasPathChanged = false
  }

  /** Asks the platform how things stand. */
  refresh(): void {
    const question = this.questions.next()
    this.options.read().then(
      (notice) => {
        if (question.isCurrent()) this.handle(notice)
      },
      () => undefined,
    )
  }

  stop(): void {
    this.questions.next()
    localNetworkStore.update()
  }

  handle(notice: NetworkNotice): void {
    this.questions.next()
    const { isAppActive, isMainOnline, restartConnections, notifyNetworkChanged } = this.options
    const { type, isConnected, isInternetReachable } = notice
    localNetworkStore.update(notice)
    // Silence while the phone itself is cut off says nothing about any computer.
    if (localNetworkStore.getSnapshot().status === 'unavailable') resetDeviceResponsivenessTracking()

    const { last } = this
    const urgent =
      last !== null &&
      (last.type !== type || last.isConnected !== isConnected || last.isInternetReachable !== isInternetReachable)
    this.last = notice
    const appState = isAppActive() ? 'active' : 'background'
    log('debug', 'device-link', 'network path notification', {
      type,
      isConnected,
      isInternetReachable,
      appState,
      urgent,
    })

    if (!type || type === 'UNKNOWN') {
      if (isAppActive()) notifyNetworkChanged(urgent)
      return
    }
    if (isConnected === false) this.hasPathChanged = true
    else if (isConnected && type !== 'NONE') {
      if (this.lastConnectedType !== null && this.lastConnectedType !== type) this.hasPathChanged = true
      this.lastConnectedType = type
    }
    if (!isAppActive() || isConnected === false) return
    const hasPathChanged = this.hasPathChanged
    this.hasPathChanged = false
    if (hasPathChanged && isMainOnline()) restartConnections()
    else notifyNetworkChanged(urgent)
  }
}
