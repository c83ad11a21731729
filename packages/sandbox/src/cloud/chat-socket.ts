/*
 * Signs a WebSocket in by its first message and then ignores what follows. upgrade takes over the
 * HTTP connection and starts a deadline; a good token is answered with ready and the actor's id,
 * while a bad message or silence closes the connection with the refusal code.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { SOCKET_AUTH_REFUSED, SOCKET_AUTH_TIMEOUT_MS } from 'tamber-shared/socket-auth'
import { WebSocketServer } from 'ws'
import { chatActorId } from './chat-start.ts'
import type { Identity } from './identity.ts'

export const CHAT_SOCKET_PATH = '/v1/ws'

/** The chat service's feed for somebody without conversations: it signs in, and then nothing happens. */
export function createChatSocket(identity: Identity) {
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024, perMessageDeflate: false })
  return {
    upgrade(incoming: IncomingMessage, socket: Duplex, head: Buffer): void {
      server.handleUpgrade(incoming, socket, head, (connection) => {
        const refuse = () => connection.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
        const timer = setTimeout(refuse, SOCKET_AUTH_TIMEOUT_MS)
        connection.on('error', () => connection.terminate())
        // A connection that ends before it signs in takes its deadline with it.
        connection.once('close', () => clearTimeout(timer))
        connection.once('message', (data) => {
          clearTimeout(timer)
          try {
            // Text that is no JSON throws here and ends in the same refusal as a bad token. A type
            // other than auth is authenticated as if no token had come.
            const { type, token } = JSON.parse(data.toString())
            const { account } = identity.authenticate(type === 'auth' ? `Bearer ${token}` : undefined)
            connection.send(JSON.stringify({ type: 'ready', actorId: chatActorId(account.id) }))
          } catch {
            refuse()
          }
        })
      })
    },
    close(): void {
      for (const connection of server.clients) connection.terminate()
      server.close()
    },
  }
}
