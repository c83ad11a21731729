const GATHERING_MS = 3_000

/** The description with every candidate found in time: none is sent on its own. */
export async function describeWithCandidates(
  peer: RTCPeerConnection,
  description: RTCSessionDescriptionInit,
  isClosed: () => boolean,
): Promise<string | undefined> {
  await peer.setLocalDescription(description)
  if (peer.iceGatheringState !== 'complete' && !isClosed()) {
    await new Promise<void>((resolve) => {
      const timer = setTimeout(resolve, GATHERING_MS)
      peer.onicegatheringstatechange = () => {
        if (peer.iceGatheringState !== 'complete' && !isClosed()) return
        clearTimeout(timer)
        resolve()
      }
    })
  }
  return peer.localDescription?.sdp
}
