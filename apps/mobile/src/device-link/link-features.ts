import type { AuthContext } from '@/auth/auth-context'
import type { UnknownRecord } from '@/lib/read-record'
import type { DeviceLinkClientOptions } from './client/client-types'
import type { RoutedDeviceLinkClient } from './client/routed-client'

export interface Push {
  /** The computer that sent it. */
  source: string
  channel: string
  data: unknown
  /** Beside the data: whose data the sending host holds. Older hosts leave it out. */
  envelope: UnknownRecord
}
export interface PushRoute<Sent extends Push = Push> {
  to(push: Sent): void
  /** The session store hears of it too. */
  andSessions?: true
}

/** The signed-in account, for requests in its name. */
export interface LinkContext {
  apiFetch: AuthContext['apiFetch']
  deviceId: string
}

/** What a feature wants of the computers and what it keeps of them. The shell lists all of them in `computers.tsx`. */
export interface LinkFeature {
  /** Adds ways of its own to what the account reaches, until the returned function is called. */
  connect?(
    client: Pick<RoutedDeviceLinkClient, 'registerScopedConnection'>,
    options: DeviceLinkClientOptions,
    context: LinkContext,
  ): () => void
  /** The pushes that belong to it, by their channel. */
  pushes?: Readonly<Record<string, PushRoute>>
  /** Drops what is read again at the next use, whatever became of the computer. */
  evict?(deviceId: string): void
  /** Drops everything of a computer with which the phone has no business any more. */
  purge?(deviceId: string): void
  /** Computers were away for longer than a moment. */
  markOffline?(deviceIds: readonly string[]): void
  /** The computer is back within reach. */
  restore?(deviceId: string): void
  /** Its link was opened anew: pushes may have been missed. */
  recover?(deviceId: string): void
}

let features: readonly LinkFeature[] = []
let pushes: ReadonlyMap<string, PushRoute> = new Map()

export function connectLinkFeatures(connected: readonly LinkFeature[]): void {
  features = connected
  pushes = new Map(connected.flatMap((feature) => Object.entries(feature.pushes ?? {})))
}

export const linkFeatures = (): readonly LinkFeature[] => features
export const featurePush = (channel: string): PushRoute | undefined => pushes.get(channel)
