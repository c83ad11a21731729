import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { SOCKET_AUTH_REFUSED, SOCKET_AUTH_TIMEOUT_MS, type SocketAuthFrame } from 'tamber-shared/socket-auth'
import type { RawData, WebSocket, WebSocketServer } from 'ws'
import { refuseUpgrade } from './http-server.ts'

function authorizationIn(text: string): string | undefined {
  try {
    const frame = JSON.parse(text) as Partial<SocketAuthFrame> | null
    return frame?.type === 'auth' && typeof frame.authorization === 'string' ? frame.authorization : undefined
  } catch {
    return undefined
  }
}

/** What the first frame signs in with; nothing when it says something else, or none comes in time. */
export function awaitSignIn(socket: WebSocket, take: (authorization: string | undefined) => void): void {
  const read = (data: RawData) => {
    clearTimeout(timer)
    take(authorizationIn(data.toString()))
  }
  const timer = setTimeout(() => {
    // Until the other side has closed it as well, a frame can still come.
    socket.off('message', read)
    take(undefined)
  }, SOCKET_AUTH_TIMEOUT_MS)
  socket.once('close', () => clearTimeout(timer))
  socket.once('message', read)
}

/**
 * Opens sockets for those who sign in. A device does so with the header of the opening request; a browser, which can't set
 * one, with its first frame. `identify` throws for whoever may not come in.
 */
export function signInSockets<Who>(
  server: WebSocketServer,
  identify: (authorization: string | undefined, incoming: IncomingMessage) => Who,
  join: (socket: WebSocket, who: Who, raw: Duplex) => void,
) {
  const find = (authorization: string | undefined, incoming: IncomingMessage): { who: Who } | null => {
    try {
      return { who: identify(authorization, incoming) }
    } catch {
      return null
    }
  }
  return (incoming: IncomingMessage, raw: Duplex, head: Buffer): void => {
    const { authorization } = incoming.headers
    const known = authorization === undefined ? null : find(authorization, incoming)
    if (authorization !== undefined && !known) {
      refuseUpgrade(raw, '401 Unauthorized')
      return
    }
    server.handleUpgrade(incoming, raw, head, (socket) => {
      socket.on('error', () => socket.terminate())
      if (known) {
        join(socket, known.who, raw)
        return
      }
      awaitSignIn(socket, (given) => {
        const found = find(given, incoming)
        if (found) join(socket, found.who, raw)
        else socket.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
      })
    })
  }
}
