import { IDENTIFIER } from 'tamber-shared/identifiers'
import { parseProviderSharePeer, parseSharedTaskPeer } from '@/labels/computers/scoped-peers'

const MAX_SCOPES = 10_000

/** One shared task or one provider share. */
export interface ConnectionScope {
  kind: 'shared-task' | 'provider-share'
  resourceId: string
}
/** A scope stays known after its release: what belongs to it must not slip onto another connection. */
export interface ScopedRegistration<Connection> {
  connection: Connection
  live: boolean
}
type Subscribe<Connection> = (connection: Connection) => () => void
interface Observer<Connection> {
  subscribe: Subscribe<Connection>
  off: Map<Connection, () => void>
}

/** Which connection carries which scope, and who listens to all of them, also to those that come later. */
export class ScopedConnections<Connection extends object> {
  private readonly registrations = new Map<string, ScopedRegistration<Connection>>()
  private readonly observers = new Set<Observer<Connection>>()
  private readonly primary: Connection
  /** Asked for with every frame, changed with every registration. */
  private extras: ReadonlySet<Connection> | null = null

  constructor(primary: Connection) {
    this.primary = primary
  }

  /** The scope's key. Throws before anything changes. */
  admit(scope: ConnectionScope): string {
    const { kind, resourceId } = scope
    const isKind = kind === 'shared-task' || kind === 'provider-share'
    if (!isKind || typeof resourceId !== 'string' || !IDENTIFIER.test(resourceId)) {
      throw new Error('INVALID_SCOPED_CONNECTION')
    }
    const key = `${kind}:${resourceId}`
    if (!this.registrations.has(key) && this.registrations.size >= MAX_SCOPES) {
      throw new Error('SCOPED_CONNECTION_LIMIT')
    }
    return key
  }

  /** The registration that was there before. */
  put(key: string, registration: ScopedRegistration<Connection>): ScopedRegistration<Connection> | undefined {
    const earlier = this.registrations.get(key)
    this.registrations.set(key, registration)
    this.extras = null
    return earlier
  }

  /** False when the scope was registered anew or taken away since. */
  retire(key: string, registration: ScopedRegistration<Connection>): boolean {
    if (this.registrations.get(key) !== registration || !registration.live) return false
    registration.live = false
    this.extras = null
    return true
  }

  /** Undefined for a plain device and for a scope that nobody registered. */
  of(peerId: string): ScopedRegistration<Connection> | undefined {
    const key = scopeKeyOf(peerId)
    return key === null ? undefined : this.registrations.get(key)
  }

  /** The connections that carry a scope, beside the primary one; each once. */
  extra(): ReadonlySet<Connection> {
    if (!this.extras) {
      const live = [...this.registrations.values()].filter((registration) => registration.live)
      const connections = live.map(({ connection }) => connection)
      this.extras = new Set(connections.filter((connection) => connection !== this.primary))
    }
    return this.extras
  }

  observe(subscribe: Subscribe<Connection>): () => void {
    const observer: Observer<Connection> = { subscribe, off: new Map() }
    this.observers.add(observer)
    for (const connection of this.extra()) observer.off.set(connection, subscribe(connection))
    return () => {
      this.observers.delete(observer)
      for (const off of observer.off.values()) off()
      observer.off.clear()
    }
  }

  /** Lets everyone who listens hear this connection too. */
  attach(connection: Connection): void {
    for (const { subscribe, off } of this.observers) {
      if (!off.has(connection)) off.set(connection, subscribe(connection))
    }
  }

  detach(connection: Connection): void {
    for (const { off } of this.observers) {
      off.get(connection)?.()
      off.delete(connection)
    }
  }
}

function scopeKeyOf(peerId: string): string | null {
  const task = parseSharedTaskPeer(peerId)
  if (task) return `shared-task:${task.sharedTaskId}`
  const share = parseProviderSharePeer(peerId)
  return share && `provider-share:${share.shareId}`
}
