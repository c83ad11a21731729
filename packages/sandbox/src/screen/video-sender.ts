import { createRequire } from 'node:module'
import type { Canvas } from '@napi-rs/canvas'
import type * as Wrtc from '@roamhq/wrtc'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'
import { ICE_BATCH_SIZE } from 'tamber-shared/remote-desktop/video-path'
import type { VideoOffer } from '../host/remote-desktop/host-screen.ts'

/** A viewer of a still desktop needs a picture now and then, to begin with and to know that the screen lives. */
const STILL_MS = 500

interface Sending {
  attemptId: string
  connection: RTCPeerConnection
  timer: NodeJS.Timeout
  candidates: DesktopIceCandidate[]
  gathered: boolean
}

/** Sends one display as video, to one viewer at a time. */
export class VideoSender {
  private readonly draw: (displayId: string) => Canvas
  private readonly revision: () => number
  private sending: Sending | null = null

  constructor(draw: (displayId: string) => Canvas, revision: () => number) {
    this.draw = draw
    this.revision = revision
  }

  async answer({ displayId, sdp, attemptId, fps, bitrate }: VideoOffer): Promise<string> {
    this.stop()
    const wrtc = loadWrtc()
    const connection: RTCPeerConnection = new wrtc.RTCPeerConnection()
    const source = new wrtc.nonstandard.RTCVideoSource({ isScreencast: true })
    const sender = connection.addTrack(source.createTrack())
    let [sentRevision, sentAt] = [-1, 0]
    const timer = setInterval(() => {
      if (connection.connectionState !== 'connected') return
      const now = performance.now()
      if (this.revision() === sentRevision && now - sentAt < STILL_MS) return
      ;[sentRevision, sentAt] = [this.revision(), now]
      source.onFrame(toI420(wrtc, this.draw(displayId)))
    }, 1000 / fps)
    const sending: Sending = { attemptId, connection, timer, candidates: [], gathered: false }
    this.sending = sending
    connection.onicecandidate = ({ candidate }) => {
      if (!candidate?.candidate) sending.gathered = true
      else {
        const { candidate: text, sdpMid, sdpMLineIndex } = candidate
        const line = text.startsWith('candidate:') ? text : `candidate:${text}`
        sending.candidates.push({ candidate: line, sdpMid, sdpMLineIndex })
      }
    }
    await connection.setRemoteDescription({ type: 'offer', sdp })
    await connection.setLocalDescription(await connection.createAnswer())
    if (bitrate > 0) await limit(sender, bitrate)
    return connection.localDescription?.sdp ?? ''
  }

  async exchange(attemptId: string, after: number, candidates: DesktopIceCandidate[]) {
    const { sending } = this
    if (sending?.attemptId !== attemptId) throw new Error('DESKTOP_VIDEO_STOPPED')
    // One that this side cannot use says nothing about the others.
    for (const candidate of candidates) await sending.connection.addIceCandidate(candidate).catch(() => undefined)
    const next = sending.candidates.slice(after, after + ICE_BATCH_SIZE)
    return { candidates: next, complete: sending.gathered && after + next.length >= sending.candidates.length }
  }

  stop(): void {
    clearInterval(this.sending?.timer)
    this.sending?.connection.close()
    this.sending = null
  }
}

function loadWrtc(): typeof Wrtc {
  try {
    return createRequire(import.meta.url)('@roamhq/wrtc')
  } catch {
    throw new Error('This machine has no video encoder')
  }
}

async function limit(sender: RTCRtpSender, maxBitrate: number): Promise<void> {
  const parameters = sender.getParameters()
  for (const encoding of parameters.encodings ?? []) encoding.maxBitrate = maxBitrate
  await sender.setParameters(parameters).catch(() => undefined)
}

function toI420(wrtc: typeof Wrtc, canvas: Canvas) {
  const { width, height } = canvas
  const { data } = canvas.getContext('2d').getImageData(0, 0, width, height)
  const frame = { width, height, data: new Uint8ClampedArray(width * height * 1.5) }
  wrtc.nonstandard.rgbaToI420({ width, height, data } as never, frame as never)
  return frame as never
}
