/*
 * Passes datagrams between sockets of one process through a map from port to listener, without
 * real UDP.
 */
import type { UdpSocket } from '../engine/engine-types.ts'

/** UDP between test devices on one machine. */
export function createLocalNetwork() {
  const listeners = new Map<number, Parameters<UdpSocket['onDatagram']>[0]>()
  let lastPort = 1_000
  return {
    openUdp: async (): Promise<UdpSocket> => {
      const port = ++lastPort
      return {
        port,
        // The listener is looked up on delivery, so a port closed meanwhile gets nothing.
        send: (to, datagram) =>
          void setImmediate(() => listeners.get(to.port)?.({ address: '127.0.0.1', port }, datagram.slice())),
        onDatagram: (listener) => void listeners.set(port, listener),
        close: () => void listeners.delete(port),
      }
    },
  }
}
