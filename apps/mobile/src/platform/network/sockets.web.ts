import type { SocketAuthFrame } from 'tamber-shared/socket-auth'
import { refusePlainHttp } from './plain-http'
import type { PlatformSocket, SocketOptions } from './sockets-types'

/**
 * A browser sends no headers with a WebSocket: the authorization goes in the first frame, before the caller learns that
 * the socket is open.
 */
export function openSocket(url: string, { headers = {} }: SocketOptions = {}): PlatformSocket {
  refusePlainHttp(url)
  const socket = new WebSocket(url)
  const authorization = Object.entries(headers).find(([name]) => name.toLowerCase() === 'authorization')?.[1]
  if (authorization) {
    socket.addEventListener('open', () =>
      socket.send(JSON.stringify({ type: 'auth', authorization } satisfies SocketAuthFrame)),
    )
  }
  return socket as unknown as PlatformSocket
}
