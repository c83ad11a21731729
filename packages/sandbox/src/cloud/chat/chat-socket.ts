/*
 * Turns upgraded HTTP requests into connections of the feed. Arriving text goes to the follower
 * that `connect` gives, and the feed answers or refuses through the same socket. Closing the
 * socket also takes the follower out of the feed.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { SOCKET_AUTH_REFUSED, SOCKET_AUTH_TIMEOUT_MS } from 'tamber-shared/socket-auth'
import { WebSocketServer } from 'ws'
import type { ChatFeed } from './chat-feed.ts'

export const CHAT_SOCKET_PATH = '/v1/ws'

/** The chat service's feed as phones reach it. */
export function createChatSocket(feed: ChatFeed) {
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024, perMessageDeflate: false })
  return {
    upgrade(incoming: IncomingMessage, stream: Duplex, head: Buffer): void {
      server.handleUpgrade(incoming, stream, head, (socket) => {
        const refuse = () => socket.close(SOCKET_AUTH_REFUSED.code, SOCKET_AUTH_REFUSED.reason)
        const timer = setTimeout(refuse, SOCKET_AUTH_TIMEOUT_MS)
        const follower = feed.connect({ send: (text) => socket.send(text), refuse })
        socket.on('error', () => socket.terminate())
        // Any first message stops the clock, whatever it says; the feed itself refuses one that
        // does not sign somebody in.
        socket.once('message', () => clearTimeout(timer))
        socket.on('message', (data) => follower.receive(data.toString()))
        socket.once('close', () => {
          clearTimeout(timer)
          follower.closed()
        })
      })
    },
    close(): void {
      for (const connection of server.clients) connection.terminate()
      server.close()
    },
  }
}
