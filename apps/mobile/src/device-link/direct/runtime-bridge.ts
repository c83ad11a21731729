/*
 * Gives the app peer connections that really live in a page, and turns calls into commands and
 * page events back into callbacks. Offers, accepts and answers wait in a shared table until a
 * reply, a timeout or the end of their connection settles them. Sends get no reply; they are
 * numbered and counted as held until a buffer report covers them. Every way to end a connection
 * goes through one close function, which frees its slot, fails its open requests and reports the
 * reason. Without an attached page no connection can be created.
 */
import { DirectCapacityPool } from 'tamber-shared/direct-link/capacity-pool'
import { DIRECT_LINK_MAX_SDP } from 'tamber-shared/direct-link/signal'
import type {
  DirectConnectionOptions,
  DirectRuntime,
  DirectRuntimeConnection,
  DirectRuntimeEvents,
} from 'tamber-shared/direct-link/types'
import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import { byteLength } from 'tamber-shared/reliable-frames'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { asRecord, readInteger, readNumber } from '@/lib/read-record'
import type { DirectRuntimeCommand } from './runtime-messages'

const REPLY_MS = 10_000
/**
 * Bounds what one connection may hold in total: the bytes last reported by the page plus those of
 * sends not yet covered.
 */
const MAX_WINDOW_BYTES = 3 * MAX_FRAME_BYTES
const MAX_REPORTED_BYTES = 8 * MAX_FRAME_BYTES

type Post = (command: DirectRuntimeCommand) => void
type Request =
  | { action: 'offer'; datagrams?: boolean }
  | { action: 'accept'; sdp: string; datagrams?: boolean }
  | { action: 'answer'; sdp: string }

interface Connection {
  id: string
  events: DirectRuntimeEvents
  /** Held by the channel at its last report. */
  buffered: number
  /** Bytes of the sends that no report covers yet, by their number. */
  queue: Map<number, number>
  /**
   * Number of the last send; the first one gets 1.
   */
  sequence: number
  /**
   * Highest number that a report has covered. Reports below it are stale.
   */
  acknowledged: number
  open: boolean
  /**
   * Gives the slot back to the capacity pool; close calls it.
   */
  release: () => void
}
interface Pending {
  connection: string
  resolve: (value: string) => void
  reject: (error: Error) => void
  timer: Timer
}

export interface DirectRuntimeBridge {
  runtime: DirectRuntime
  /** A page is there. Returns the function that takes it away, with all its connections. */
  attach(post: Post): () => void
  /** Anything that the page said, as it came. */
  receive(event: unknown): void
}

/** Peer connections for the device link, made in a page that may come and go. */
export function createDirectRuntimeBridge(
  { maxPeers, reservedPeers }: { maxPeers?: number; reservedPeers?: number } = {},
  clock: Clock = systemClock,
): DirectRuntimeBridge {
  const capacity = new DirectCapacityPool(maxPeers, reservedPeers)
  const connections = new Map<string, Connection>()
  const pending = new Map<string, Pending>()
  let commands = 0
  let sender: Post | null = null
  const nextId = () => String(++commands)

  // Removes the request and stops its timer in one step, so whoever takes it first settles it and
  // a later reply or timeout finds nothing.
  function takePending(id: string): Pending | undefined {
    const found = pending.get(id)
    pending.delete(id)
    clock.clearTimeout(found?.timer)
    return found
  }

  function close(id: string, { tellPage = true, reason = 'channel-closed' } = {}): void {
    const connection = connections.get(id)
    if (!connection) return
    // Comes first, so a second close for this id, even one made from a callback below, returns at
    // once.
    connections.delete(id)
    connection.release()
    for (const [command, { connection: owner }] of [...pending])
      if (owner === id) takePending(command)?.reject(new Error('DIRECT_CHANNEL_CLOSED'))
    // Skipped when the page ended the connection itself or is gone.
    if (tellPage) {
      try {
        sender?.({ id: nextId(), connection: id, action: 'close' })
      } catch {
        // The page is going, and its connections with it.
      }
    }
    // Comes last: a handler that reacts by creating a new connection finds the id unused and the
    // slot given back.
    connection.events.closed(reason)
  }

  function request(connection: string, action: Request): Promise<string> {
    const post = sender
    if (!post || !connections.has(connection)) return Promise.reject(new Error('DIRECT_RUNTIME_UNAVAILABLE'))
    return new Promise((resolve, reject) => {
      const id = nextId()
      const timer = clock.setTimeout(() => {
        // Taken before close runs, so this request fails with the timeout error; others of the
        // same connection fail as closed.
        takePending(id)?.reject(new Error('DIRECT_RUNTIME_TIMEOUT'))
        close(connection, { reason: 'runtime-timeout' })
      }, REPLY_MS)
      // Must be in the table before the command is posted: a reply may come during the call, and
      // if posting throws, close rejects the request through this entry.
      pending.set(id, { connection, resolve, reject, timer })
      try {
        post({ id, connection, ...action })
      } catch {
        close(connection)
      }
    })
  }

  const heldBytes = ({ buffered, queue }: Connection) => {
    let bytes = buffered
    for (const size of queue.values()) bytes += size
    return bytes
  }

  function send(connection: Connection, text: string): void {
    const bytes = byteLength(text)
    // Compares the object and not just the id, so a session kept from an earlier connection cannot
    // send on its successor.
    const isUsable = connections.get(connection.id) === connection && connection.open
    // Refusing throws but leaves the connection open and the numbering untouched, so a caller may
    // try again after a drain.
    if (!sender || !isUsable || bytes > MAX_FRAME_BYTES || heldBytes(connection) + bytes > MAX_WINDOW_BYTES)
      throw new Error('DIRECT_CHANNEL_CLOSED')
    const sequence = ++connection.sequence
    // Queued before it is handed over, so a report that arrives during the call already finds the
    // send.
    connection.queue.set(sequence, bytes)
    try {
      sender({ id: nextId(), connection: connection.id, action: 'send', text, sequence })
    } catch (error) {
      // The page would see a gap after a send that never reached it, so the connection cannot go
      // on.
      close(connection.id)
      throw error
    }
  }

  function create(
    id: string,
    events: DirectRuntimeEvents,
    { kind = 'device', datagrams }: Partial<DirectConnectionOptions> = {},
  ) {
    if (!sender || connections.has(id)) throw new Error('DIRECT_RUNTIME_UNAVAILABLE')
    // Follows the checks above, so a refusal there takes no slot; if acquire throws, nothing has
    // been registered yet.
    const release = capacity.acquire(id, kind)
    const state = { buffered: 0, queue: new Map(), sequence: 0, acknowledged: 0, open: false }
    const connection: Connection = { id, events, release, ...state }
    connections.set(id, connection)
    const session: DirectRuntimeConnection = {
      offer: () => request(id, { action: 'offer', datagrams }),
      accept: (sdp) => request(id, { action: 'accept', sdp, datagrams }),
      answer: async (sdp) => void (await request(id, { action: 'answer', sdp })),
      send: (text) => send(connection, text),
      get bufferedAmount() {
        return heldBytes(connection)
      },
      close: () => {
        // The id may have been given out again, and an old session must not close the new
        // connection.
        if (connections.get(id) === connection) close(id)
      },
    }
    return session
  }

  function takeReply(id: string, ok: unknown, value: unknown): void {
    const found = takePending(id)
    if (!found) return
    // A missing value is fine and resolves to an empty string, as for an answer. Any other type or
    // an overlong text counts as failure even when ok is true.
    const isFitting = value === undefined || (typeof value === 'string' && value.length <= DIRECT_LINK_MAX_SDP)
    if (ok === true && isFitting) {
      found.resolve((value as string | undefined) ?? '')
      return
    }
    found.reject(new Error('DIRECT_RUNTIME_FAILED'))
    close(found.connection, { reason: 'runtime-failed' })
  }

  function takeReport(connection: Connection, event: Record<string, unknown>): void {
    // With 2 acknowledged and 3 sent, only 2 and 3 are accepted. The same number may come again,
    // since the channel drains without new sends.
    const sequence = readInteger(event.sequence, connection.acknowledged, connection.sequence)
    const buffered = readNumber(event.buffered, 0, MAX_REPORTED_BYTES)
    if (sequence === null || buffered === null) return
    // The covered sends leave the queue as the reported amount replaces the old one; otherwise
    // their bytes would count twice.
    for (const sent of connection.queue.keys()) if (sent <= sequence) connection.queue.delete(sent)
    connection.acknowledged = sequence
    connection.buffered = buffered
    // Runs after the present event is dealt with, so the handler can send without re-entering it.
    // The connection may have ended by then, hence the second look.
    queueMicrotask(() => {
      if (connections.get(connection.id) === connection) connection.events.drained()
    })
  }

  return {
    runtime: { capacity, create },

    attach(post) {
      sender = post
      // Only after the sender is set, because a connection created on waking needs it.
      capacity.wake()
      return () => {
        // A page replaced by a newer one must not take that one's connections down when its own
        // detach runs late.
        if (sender !== post) return
        // Cleared before the connections close, so their handlers cannot create new ones on the
        // page that is leaving.
        sender = null
        for (const id of [...connections.keys()]) close(id, { tellPage: false, reason: 'runtime-unavailable' })
      }
    },

    receive(value) {
      const event = asRecord(value)
      // Replies are matched by request id; an event without a known connection stops two lines
      // further down.
      if (event?.type === 'reply' && typeof event.id === 'string') takeReply(event.id, event.ok, event.value)
      const connection = typeof event?.connection === 'string' ? connections.get(event.connection) : undefined
      if (!event || !connection) return
      const { id, events } = connection
      // A repeated open is ignored, so the handler hears of it once.
      if (event.type === 'open' && !connection.open) {
        connection.open = true
        events.open()
      } else if (event.type === 'closed') {
        // Only this one reason is passed on from the page; any other text becomes the general one.
        const reason = event.reason === 'network-failed' ? 'network-failed' : 'channel-closed'
        close(id, { tellPage: false, reason })
      } else if (event.type === 'message') {
        // The character count is tested first because UTF-8 never needs fewer bytes than that,
        // which spares encoding a text that is too long anyway. An unfit or early message ends the
        // connection.
        const { text } = event
        const isFitting =
          typeof text === 'string' && text.length <= MAX_FRAME_BYTES && byteLength(text) <= MAX_FRAME_BYTES
        if (connection.open && isFitting) events.message(text)
        else close(id)
      } else if (event.type === 'buffer') takeReport(connection, event)
    },
  }
}
