import type { MobileAuthOwner } from '@/auth/auth-owner'
import { DeviceLinkError } from '../client/device-link-error'
import type { DeviceLink } from './device-link-context'
import type { DeviceInvoke, DeviceLinkOperations } from './device-link-types'
import { sharedTaskTopics } from './links/shared-task-topics'
import type { DeviceLinkTopicRegistry } from './links/topic-registry'
import type { ProviderState } from './provider-state'
import { agentsChanged, remoteResourceChanged } from './push-listeners'

/** For whom a link is, and by which way. */
export interface LinkScope {
  state: ProviderState
  owner: MobileAuthOwner
  deviceId: string | null
  /** Account, relay route and peer-network settings are still the same. */
  isCurrent(): boolean
}
/** What screens have in hand from their first moment on, before the code that reaches the computers has been read. */
export interface AwaitedLink extends DeviceLink {
  readonly scope: LinkScope
  /** The way there stands: what was asked until now goes out, in its order. */
  connect(operations: DeviceLinkOperations): void
  /** Whoever waits is told that there is no connection. */
  refuse(): void
}
interface Waiting {
  send(operations: DeviceLinkOperations): void
  refuse(error: Error): void
}

/** Answered from what is known, without asking a computer. */
export const knownOperations = (state: ProviderState) => ({
  getPresenceAvailability: (deviceId: string) => state.availability.get(deviceId),
  getConnectionState: (deviceId: string) => state.connectionState(deviceId),
  getSubscriptionIdentity: (deviceId: string, topics: readonly string[]) =>
    state.acknowledgements.identity(deviceId, sharedTaskTopics(deviceId, topics)),
  onAgentsChanged: agentsChanged.subscribe,
  onRemoteResourceChanged: remoteResourceChanged.subscribe,
})

export function createAwaitedLink(scope: LinkScope): AwaitedLink {
  const { state } = scope
  let connected: DeviceLinkOperations | null = null
  let waiting: Waiting[] = []

  function ask<Result>(send: (operations: DeviceLinkOperations) => Promise<Result>): Promise<Result> {
    if (connected) return send(connected)
    return new Promise((resolve, reject) => {
      if (scope.isCurrent())
        waiting.push({ send: (operations) => void send(operations).then(resolve, reject), refuse: reject })
      else reject(notConnected())
    })
  }
  /** What screens follow is written down at once: every new connection asks for it, whatever became of this request. */
  function follow(change: (topics: DeviceLinkTopicRegistry) => void): void {
    if (!connected) change(state.topics)
  }

  const operations: DeviceLinkOperations = {
    ...knownOperations(state),
    readDeviceList: (options) => ask((link) => link.readDeviceList(options)),
    invoke: <Result>(...call: Parameters<DeviceInvoke>) => ask((link) => link.invoke<Result>(...call)),
    openLink(deviceId) {
      follow((topics) => topics.trackOpenLink(deviceId))
      return ask((link) => link.openLink(deviceId))
    },
    reopenLink(deviceId) {
      follow((topics) => topics.trackOpenLink(deviceId))
      return ask((link) => link.reopenLink(deviceId))
    },
    closeLink(deviceId) {
      follow((topics) => topics.untrackOpenLink(deviceId))
      ask(async (link) => link.closeLink(deviceId)).catch(() => undefined)
    },
    subscribe(owner, deviceId, wanted) {
      follow((topics) => topics.trackSubscribe(owner, deviceId, sharedTaskTopics(deviceId, wanted)))
      return ask((link) => link.subscribe(owner, deviceId, wanted))
    },
    unsubscribe(owner, deviceId, wanted) {
      follow((topics) => topics.untrackSubscribe(owner, deviceId, sharedTaskTopics(deviceId, wanted)))
      return ask((link) => link.unsubscribe(owner, deviceId, wanted))
    },
  }
  return {
    scope,
    state: state.published,
    operations,
    connect(next) {
      connected = next
      const due = waiting
      waiting = []
      for (const { send } of due) send(next)
    },
    refuse() {
      const refused = waiting
      waiting = []
      for (const { refuse } of refused) refuse(notConnected())
    },
  }
}

const notConnected = () => new DeviceLinkError('NOT_CONNECTED', 'the device link is not ready')
