import { refusePlainHttp } from './plain-http'
import type { PlatformSocket, SocketOptions } from './sockets-types'

interface HeaderSocket {
  new (url: string, protocols: string[] | undefined, options: SocketOptions): PlatformSocket
}

/** Opens a WebSocket whose opening request carries the headers. */
export function openSocket(url: string, options: SocketOptions = {}): PlatformSocket {
  refusePlainHttp(url)
  return new (WebSocket as unknown as HeaderSocket)(url, undefined, options)
}
