/*
 * Connects test devices directly within one process. Each `create` makes an end; `accept` finds
 * the offering end by its offer text and links the two, after which `answer` opens both.
 */
import type { DatagramPeer, DatagramPeerEvents } from '../engine/engine-types.ts'

/** Direct ways between test devices, which can be cut. */
export class DirectPeers {
  isCut = false
  private readonly offers = new Map<string, End>()

  create = (events: DatagramPeerEvents): DatagramPeer => {
    const end: End = { events, other: null }
    const offer = `offer ${this.offers.size}`
    return {
      offer: async () => {
        this.offers.set(offer, end)
        return offer
      },
      accept: async (sdp) => {
        end.other = this.offers.get(sdp) ?? null
        if (end.other) end.other.other = end
        return 'answer'
      },
      answer: async () => {
        end.events.open()
        end.other?.events.open()
      },
      send: (datagram) => {
        const { other } = end
        // The cut is looked at when sending, so a datagram already under way still arrives.
        if (!this.isCut) setImmediate(() => other?.events.datagram(datagram))
      },
      close() {},
    }
  }
}
interface End {
  events: DatagramPeerEvents
  other: End | null
}
