import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { MAX_FRAME_BYTES } from 'tamber-shared/protocol'
import { SOCKET_AUTH_REFUSED, SOCKET_AUTH_TIMEOUT_MS, type SocketAuthFrame } from 'tamber-shared/socket-auth'
import { type WebSocket, WebSocketServer } from 'ws'
import { refuseUpgrade } from '../server/http-server.ts'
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

/**
 * WebSockets of phones and browsers. A device signs in with the header of the opening request; a browser, which can't set
 * one, with its first frame.
 */
export function createRelaySockets({ authenticate, connect }: RelaySocketOptions): RelaySockets {
  // A frame above the limit must still be read to name it in the refusal; far above it, the socket ends.
  const server = new WebSocketServer({ noServer: true, maxPayload: 2 * MAX_FRAME_BYTES, perMessageDeflate: false })

  const memberOf = (authorization: string | undefined) => {
    try {
      return authenticate(authorization)
    } catch {
      return null
    }
  }

  function join(socket: WebSocket, raw: Duplex, member: Member): void {
    const link = connect(member, wireOf(socket, raw))
    socket.on('message', (data, isBinary) => {
      if (!isBinary) link.receive(data.toString())
    })
    socket.on('close', () => link.closed())
  }

  function awaitSignIn(socket: WebSocket, raw: Duplex): void {
    const refuse = () => socket.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
    const timer = setTimeout(refuse, SOCKET_AUTH_TIMEOUT_MS)
    socket.once('close', () => clearTimeout(timer))
    socket.once('message', (data) => {
      clearTimeout(timer)
      const member = memberOf(authorizationIn(data.toString()))
      if (member) join(socket, raw, member)
      else refuse()
    })
  }

  return {
    upgrade(incoming, raw, head) {
      const { authorization } = incoming.headers
      const member = authorization === undefined ? null : memberOf(authorization)
      if (authorization !== undefined && !member) {
        refuseUpgrade(raw, '401 Unauthorized')
        return
      }
      server.handleUpgrade(incoming, raw, head, (socket) => {
        socket.on('error', () => socket.terminate())
        if (member) join(socket, raw, member)
        else awaitSignIn(socket, raw)
      })
    },
    close() {
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}

export function authorizationIn(text: string): string | undefined {
  try {
    const frame = JSON.parse(text) as Partial<SocketAuthFrame> | null
    return frame?.type === 'auth' && typeof frame.authorization === 'string' ? frame.authorization : undefined
  } catch {
    return undefined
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
