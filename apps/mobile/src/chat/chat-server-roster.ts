import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

export interface ChatServerRoster {
  readonly items: readonly RemoteCollectionRow[]
  /** The ids of all rooms known from the service, listed or not. */
  readonly serverIds: ReadonlySet<string>
  readonly loading: boolean
  readonly refreshing: boolean
  readonly error: string | null
  refresh(): Promise<void>
}

const NO_GROUPS: ChatServerRoster = {
  items: [],
  serverIds: new Set(),
  loading: false,
  refreshing: false,
  error: null,
  refresh: async () => {},
}

/** The groups of the cloud's chat service. The app does not talk to that service yet, so there are none. */
export const useChatServerRoster = (_enabled: boolean): ChatServerRoster => NO_GROUPS
