import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import { type WebSocket, WebSocketServer } from 'ws'
import { signInSockets } from '../server/sign-in-sockets.ts'
import type { Member, RelayLink, Wire } from './relay-link.ts'

export interface RelaySockets {
  upgrade(incoming: IncomingMessage, socket: Duplex, head: Buffer): void
  close(): void
}

export interface RelaySocketOptions {
  /** Throws when the authorization is not good. */
  authenticate(authorization: string | undefined): Member
  connect(member: Member, wire: Wire): RelayLink
}

/** WebSockets of phones and browsers. */
export function createRelaySockets({ authenticate, connect }: RelaySocketOptions): RelaySockets {
  // A frame above the limit must still be read to name it in the refusal; far above it, the socket ends.
  const server = new WebSocketServer({ noServer: true, maxPayload: 2 * MAX_FRAME_BYTES, perMessageDeflate: false })

  function join(socket: WebSocket, member: Member, raw: Duplex): void {
    const link = connect(member, wireOf(socket, raw))
    socket.on('message', (data, isBinary) => {
      if (!isBinary) link.receive(data.toString())
    })
    socket.on('close', () => link.closed())
  }

  return {
    upgrade: signInSockets(server, authenticate, join),
    close() {
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}

function wireOf(socket: WebSocket, raw: Duplex): Wire {
  let corked = false
  return {
    send(text) {
      if (socket.readyState !== socket.OPEN) return
      // Frames of one turn leave in one write: a streaming session sends many small ones.
      if (!corked) {
        corked = true
        raw.cork()
        process.nextTick(() => {
          corked = false
          raw.uncork()
        })
      }
      socket.send(text)
    },
    close: (code, reason) => socket.close(code, reason),
    bufferedBytes: () => socket.bufferedAmount,
  }
}
