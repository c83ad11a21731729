/*
 * Holds the peer connections inside the page and runs the app's commands on them by connection id.
 * An offer or accept creates the session, and later commands look it up in one shared map.
 * Negotiation commands end in a reply, while an accepted send is answered by a buffer report. A
 * failed command gets a negative reply and ends its connection.
 */
import { DIRECT_LINK_DESKTOP_MAX_PEERS } from 'tamber-shared/direct-link/capacity-pool'
import type { DirectRtcRuntime } from 'tamber-shared/direct-link/rtc-runtime'
import { isConnectionId, isSdp } from 'tamber-shared/direct-link/signal'
import type { DirectRuntimeConnection } from 'tamber-shared/direct-link/types'
import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import type { DirectRuntimeCommand, DirectRuntimeEvent } from '../runtime-messages'

interface Held {
  session: DirectRuntimeConnection
  /** Number of the last send that was accepted. */
  sequence: number
}

/** Runs the app's commands in the page. A connection whose command fails is over. */
export function createDirectRuntimeHost(
  runtime: DirectRtcRuntime,
  datagramRuntime: DirectRtcRuntime,
  post: (event: DirectRuntimeEvent) => void,
) {
  const connections = new Map<string, Held>()

  function create(connection: string, { create }: DirectRtcRuntime): void {
    // Checked before a session is made, so a refused command leaves no peer connection behind.
    if (connections.has(connection) || connections.size >= DIRECT_LINK_DESKTOP_MAX_PEERS) throw new Error('in use')
    const reportBuffer = () => {
      // Looked up at the time of the event, so the report has the latest sequence and nothing is
      // posted once the connection is gone.
      const held = connections.get(connection)
      if (held) postBuffer(connection, held)
    }
    const session = create(connection, {
      open: () => post({ type: 'open', connection }),
      message: (text) => post({ type: 'message', connection, text }),
      drained: reportBuffer,
      closed(reason) {
        // The session is compared because the id may belong to a newer one by now. Deleting in the
        // same condition lets the event go out once at most.
        if (connections.get(connection)?.session === session && connections.delete(connection))
          post({ type: 'closed', connection, ...(reason && { reason }) })
      },
    })
    connections.set(connection, { session, sequence: 0 })
  }

  function close(connection: string): void {
    const held = connections.get(connection)
    // Removed before the session is closed, so that the session's own closed event finds nothing
    // and is not posted.
    connections.delete(connection)
    held?.session.close()
  }

  const postBuffer = (connection: string, { session, sequence }: Held) =>
    post({ type: 'buffer', connection, sequence, buffered: session.bufferedAmount })

  function find(connection: string): Held {
    const held = connections.get(connection)
    if (!held) throw new Error('unknown')
    return held
  }

  const checkedSdp = (sdp: unknown) => {
    if (!isSdp(sdp)) throw new Error('no description')
    return sdp
  }

  function send(command: DirectRuntimeCommand & { action: 'send' }): void {
    const held = find(command.connection)
    const { text, sequence } = command
    // The limit is in UTF-8 bytes, not characters: "ü" counts as two.
    if (typeof text !== 'string' || new TextEncoder().encode(text).length > MAX_FRAME_BYTES)
      throw new Error('too large')
    // After send 1 only 2 is accepted. A gap or a repeat throws, which ends the connection instead
    // of losing or doubling a message unnoticed.
    if (sequence !== held.sequence + 1) throw new Error('out of order')
    held.session.send(text)
    // Moves on only after the session took the text, so a report never covers a send that threw.
    held.sequence = sequence
    postBuffer(command.connection, held)
  }

  async function run(command: DirectRuntimeCommand): Promise<string | undefined> {
    const { connection } = command
    if (command.action === 'offer' || command.action === 'accept')
      create(connection, command.datagrams ? datagramRuntime : runtime)
    // Offer and accept find the session they have just created; an answer needs one from an
    // earlier offer and throws without it.
    const { session } = find(connection)
    if (command.action === 'offer') return session.offer()
    if (command.action === 'accept') return session.accept(checkedSdp(command.sdp))
    if (command.action === 'answer') return void (await session.answer(checkedSdp(command.sdp)))
    throw new Error('unknown action')
  }

  return {
    async command(command: DirectRuntimeCommand): Promise<void> {
      const { id, connection } = command ?? {}
      // Without a valid connection and a request id there is nothing to reply to or to close, so
      // the command is dropped.
      if (!isConnectionId(connection) || typeof id !== 'string') return
      try {
        // A close that succeeds posts nothing, neither a reply nor a closed event.
        if (command.action === 'close') close(connection)
        else if (command.action === 'send') send(command)
        else {
          const value = await run(command)
          post({ type: 'reply', id, ok: true, ...(value && { value }) })
        }
      } catch {
        // The reply goes first, so the waiting request fails as such before the connection is
        // reported closed. That event is posted by hand because close silences the session's own.
        post({ type: 'reply', id, ok: false })
        close(connection)
        post({ type: 'closed', connection })
      }
    },
    dispose() {
      for (const connection of [...connections.keys()]) close(connection)
    },
  }
}
