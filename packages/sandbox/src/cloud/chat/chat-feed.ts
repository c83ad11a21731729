import { isRecord } from 'tamber-shared/is-record'
import { parseJson } from 'tamber-shared/read-record'
import { Refusal } from '../../server/reply.ts'
import type { ChangeLogs } from './change-logs.ts'

/** The end of a connection at which the service sits. */
export interface FeedConnection {
  send(text: string): void
  /** Whoever is there is not who they say. */
  refuse(): void
}
interface FeedOptions {
  changes: Pick<ChangeLogs, 'read' | 'onAppended'>
  /** The actor whose token this is; throws for nobody's. */
  actorOf: (token: string) => string
  check: (scope: string, actorId: string) => void
}
/** How far a follower of a log has been told. It hears more once it has handled that. */
interface Following {
  after: string
  waits: boolean
}
interface Follower {
  actorId: string | null
  logs: Map<string, Following>
  isSilent: boolean
}
export type ChatFeed = ReturnType<typeof createChatFeed>

/** Tells whoever follows a log what is new in it. */
export function createChatFeed({ changes, actorOf, check }: FeedOptions) {
  const followers = new Map<FeedConnection, Follower>()

  function tell(connection: FeedConnection, message: object): void {
    if (followers.get(connection)?.isSilent === false) connection.send(JSON.stringify(message))
  }
  function deliver(connection: FeedConnection, scope: string): void {
    const follower = followers.get(connection)
    const following = follower?.logs.get(scope)
    if (!follower?.actorId || !following || following.waits) return
    try {
      check(scope, follower.actorId)
      const { cursor, changes: fresh } = changes.read(scope, following.after)
      if (fresh.length === 0) return
      following.waits = true
      tell(connection, { type: 'changes', scope, changes: fresh, cursor })
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      follower.logs.delete(scope)
      const { code, details } = error
      tell(connection, { type: 'scope_error', scope, error: { code, ...(details && { details }) } })
    }
  }
  changes.onAppended((scope) => {
    for (const connection of [...followers.keys()]) deliver(connection, scope)
  })

  function receive(connection: FeedConnection, follower: Follower, message: unknown): void {
    if (!isRecord(message) || follower.isSilent) return
    const { type, scope, after, cursor, token } = message
    if (follower.actorId === null) {
      try {
        if (type !== 'auth') throw new Error('The first message says who is there')
        follower.actorId = actorOf(String(token))
        tell(connection, { type: 'ready', actorId: follower.actorId })
      } catch {
        connection.refuse()
      }
    } else if (typeof scope === 'string' && type === 'subscribe') {
      follower.logs.set(scope, { after: String(after), waits: false })
      deliver(connection, scope)
    } else if (typeof scope === 'string' && type === 'ack') {
      const following = follower.logs.get(scope)
      if (!following?.waits) return
      Object.assign(following, { after: String(cursor), waits: false })
      deliver(connection, scope)
    }
  }

  return {
    connect(connection: FeedConnection) {
      const follower: Follower = { actorId: null, logs: new Map(), isSilent: false }
      followers.set(connection, follower)
      return {
        receive: (text: string) => receive(connection, follower, parseJson(text)),
        closed: () => void followers.delete(connection),
      }
    },
    /** Connections that are open now stay open, and never say anything again. */
    silence(): void {
      for (const follower of followers.values()) follower.isSilent = true
    },
  }
}
