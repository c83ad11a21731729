import { createRequire } from 'node:module'

const require = createRequire(import.meta.url)

/** Loaded with the first use: where its binary is missing, phones stay on the relay and all else works. */
export function createRtcPeer({ iceServers = [] }: RTCConfiguration = {}): RTCPeerConnection {
  const { PeerConnection } = require('node-datachannel')
  const { RTCPeerConnection: Peer } = require('node-datachannel/polyfill')
  const urls = iceServers.flatMap(({ urls, username, credential }) =>
    [urls].flat().map((url) => (username ? url.replace(':', `:${username}:${credential}@`) : url)),
  )
  // Left to itself it describes the connection once on its own and once when it is told to, and the two get mixed up.
  const native = new PeerConnection('computer', { iceServers: urls, disableAutoNegotiation: true })
  const peer: RTCPeerConnection = new Peer({ iceServers: [], peerConnection: native })
  return Object.assign(peer, {
    createOffer: async () => ({ type: 'offer' }),
    createAnswer: async () => ({ type: 'answer' }),
    setLocalDescription: async ({ type }: RTCSessionDescriptionInit) => native.setLocalDescription(type),
  })
}
