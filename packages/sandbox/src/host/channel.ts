import type { Agents } from './agent/agents.ts'
import type { InputQueues } from './input-queues.ts'
import type { Interactions } from './interactions.ts'
import type { PhoneLink } from './phone-link.ts'
import type { Sessions } from './sessions.ts'
import type { HostStore } from './store.ts'
import type { HostOptions } from './types.ts'

/** Everything of the computer that a channel may use. */
export interface Desktop {
  options: HostOptions
  store: HostStore
  sessions: Sessions
  inputs: InputQueues
  interactions: Interactions
  agents: Agents
  /** To the phones that follow it. */
  push: (channel: string, payload: unknown, ownerStamp?: unknown) => void
  ownerStamp: { dataOwnerId: string; ownerGeneration: number }
}

/** Answers one call. Refuses with a `Refusal`; the arguments come from outside and are checked here. */
export type ChannelHandler = (args: unknown[], link: PhoneLink) => unknown
/** The channels of one topic: a file in `channels/`, listed in `channels/all.ts`. */
export type ChannelGroup = (desktop: Desktop) => Record<string, ChannelHandler>
