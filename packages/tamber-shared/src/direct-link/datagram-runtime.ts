import { decodeBase64, encodeBase64 } from '../base64.ts'
import { createDatagramPeer } from './datagram-peer.ts'
import type { DirectRtcRuntime } from './rtc-runtime.ts'

/** The same form as for ordered paths, so that both can live in one page: each text is a datagram in base64. */
export function createDatagramRtcRuntime(createPeer: () => RTCPeerConnection): DirectRtcRuntime {
  return {
    create(_connection, events) {
      const peer = createDatagramPeer(createPeer, {
        open: events.open,
        datagram: (bytes) => events.message(encodeBase64(bytes)),
        closed: events.closed,
      })
      return {
        ...{ offer: peer.offer, accept: peer.accept, answer: peer.answer, close: peer.close, bufferedAmount: 0 },
        send(text) {
          const datagram = decodeBase64(text)
          if (datagram) peer.send(datagram)
        },
      }
    },
  }
}
