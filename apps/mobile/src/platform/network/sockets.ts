import { refusePlainHttp } from './plain-http'
import type { PlatformSocket, SocketOptions } from './sockets-types'

interface HeaderSocket {
  new (url: string, protocols: string[] | undefined, options: SocketOptions): PlatformSocket
}
const CONNECTING = 0

/** Opens a WebSocket whose opening request carries the headers. */
export function openSocket(url: string, options: SocketOptions = {}): PlatformSocket {
  refusePlainHttp(url)
  const socket = new (WebSocket as unknown as HeaderSocket)(url, undefined, options)
  const close = socket.close.bind(socket)
  // Android forgets a wish to close that comes before the connection stands: given up, it would stay open unheard.
  socket.close = (code, reason) => {
    if (socket.readyState === CONNECTING) socket.onopen = () => close(code, reason)
    close(code, reason)
  }
  return socket
}
