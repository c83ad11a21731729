import { decodeBase64, encodeBase64 } from 'tamber-shared/base64'
import type { DirectRuntime } from 'tamber-shared/direct-link/types'
import type { DatagramPeer, DatagramPeerEvents } from 'tamber-shared/skein/engine/engine-types'
import { CodedError } from '@/lib/coded-error'
import { randomUuid } from '@/platform/device/crypto'

/** Where this phone's peer connections live, as long as somebody is signed in. */
let runtime: DirectRuntime | null = null

/** Returns the function that takes it away. */
export function lendDirectRuntime(next: DirectRuntime): () => void {
  runtime = next
  return () => {
    if (runtime === next) runtime = null
  }
}

/** A way to another device without the relay. Throws when none is possible now. */
export function createMobileDatagramPeer(events: DatagramPeerEvents): DatagramPeer {
  if (!runtime) throw new CodedError('DIRECT_RUNTIME_UNAVAILABLE')
  const connection = runtime.create(
    randomUuid(),
    {
      open: events.open,
      message(text) {
        const datagram = decodeBase64(text)
        if (datagram) events.datagram(datagram)
      },
      drained() {},
      closed: events.closed,
    },
    { kind: 'device', datagrams: true },
  )
  return {
    offer: () => connection.offer(),
    accept: (sdp) => connection.accept(sdp),
    answer: (sdp) => connection.answer(sdp),
    send: (datagram) => connection.send(encodeBase64(datagram)),
    close: () => connection.close(),
  }
}
