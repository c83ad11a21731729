/*
 * Opens sockets through `ws`, which takes request headers where a browser's WebSocket doesn't.
 */
import WebSocket from 'ws'
import type { PlatformSocket, SocketOptions } from './sockets-types'

export function openSocket(url: string, options: SocketOptions = {}): PlatformSocket {
  return new WebSocket(url, { headers: options.headers }) as unknown as PlatformSocket
}
