/*
 * Wraps one peer connection and one data channel as a datagram path that may lose what it carries.
 * The offering side creates the channel before its description, while the answering side gets it
 * from ondatachannel; both go through bind, which keeps one and closes the rest. Whatever ends the
 * path leads to close, which reports it once.
 */
import type { DatagramPeer, DatagramPeerEvents } from '../skein/engine/engine-types.ts'
import { describeWithCandidates } from './describe-with-candidates.ts'

const CHANNEL = 'skein-datagrams-v1'
/** What waits longer is late: whoever sent it sends it again. */
const MAX_BUFFERED_BYTES = 1_048_576

/** A channel that neither orders nor repeats, between devices that reach each other without help. */
export function createDatagramPeer(createPeer: () => RTCPeerConnection, events: DatagramPeerEvents): DatagramPeer {
  const peer = createPeer()
  let channel: RTCDataChannel | null = null
  let isClosed = false

  const close = () => {
    if (isClosed) return
    // Set first, because closing the channel can call close again.
    isClosed = true
    channel?.close()
    peer.close()
    events.closed()
  }
  const bind = (next: RTCDataChannel) => {
    if (isClosed || channel || next.label !== CHANNEL) {
      next.close()
      return
    }
    // Also keeps it: a channel that nobody holds is collected, and closes.
    channel = next
    next.binaryType = 'arraybuffer'
    next.onopen = () => {
      if (!isClosed) events.open()
    }
    next.onclose = close
    next.onerror = close
    next.onmessage = ({ data }) => {
      if (!isClosed && data instanceof ArrayBuffer) events.datagram(new Uint8Array(data))
    }
  }
  const describe = async (description: RTCSessionDescriptionInit) => {
    const sdp = await describeWithCandidates(peer, description, () => isClosed)
    if (isClosed || !sdp) throw new Error('DIRECT_CHANNEL_CLOSED')
    return sdp
  }
  peer.ondatachannel = ({ channel }) => bind(channel)
  peer.onconnectionstatechange = () => {
    // A disconnected state may heal by itself, but is taken as the end here.
    if (['failed', 'disconnected', 'closed'].includes(peer.connectionState)) close()
  }

  return {
    async offer() {
      // The channel has to exist before createOffer, or the offer would describe no data channel.
      bind(peer.createDataChannel(CHANNEL, { ordered: false, maxRetransmits: 0 }))
      return describe(await peer.createOffer())
    },
    async accept(sdp) {
      await peer.setRemoteDescription({ type: 'offer', sdp })
      return describe(await peer.createAnswer())
    },
    answer: (sdp) => peer.setRemoteDescription({ type: 'answer', sdp }),
    send(datagram) {
      // Dropped without an error when the channel is not open or more than 1 MiB already waits.
      if (channel?.readyState === 'open' && channel.bufferedAmount <= MAX_BUFFERED_BYTES)
        channel.send(datagram as Uint8Array<ArrayBuffer>)
    },
    close,
  }
}
