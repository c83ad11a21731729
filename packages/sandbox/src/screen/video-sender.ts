/*
 * Answers a viewer's WebRTC offer and pushes pictures, and sound if asked for, over that
 * connection. answer makes the tracks and timers and returns the SDP, exchange then trades ICE
 * candidates in batches, and stop ends the timers and closes the connection. They share one
 * sending record, and a new answer first stops the one before it.
 */
import { createRequire } from 'node:module'
import type { Canvas } from '@napi-rs/canvas'
import type * as Wrtc from '@roamhq/wrtc'
import type { VideoOffer } from 'computer/remote-desktop/host-screen'
import type { DesktopIceCandidate } from 'tamber-shared/remote-desktop/video-path'
import { ICE_BATCH_SIZE } from 'tamber-shared/remote-desktop/video-path'
import { SAMPLE_RATE, type Speaker } from './desktop/speaker.ts'

/** A viewer of a still desktop needs a picture now and then, to begin with and to know that the screen lives. */
const STILL_MS = 500

/** How long one piece of sound is, as the encoder wants it. */
const SOUND_MS = 10
/**
 * With pieces of 10 ms, sound catches up by about 200 ms at most; older sound is skipped.
 */
const MAX_LATE_PIECES = 20

interface Sending {
  attemptId: string
  connection: RTCPeerConnection
  timers: NodeJS.Timeout[]
  candidates: DesktopIceCandidate[]
  gathered: boolean
}

interface Sent {
  draw: (surfaceId: string) => Canvas
  revision: (surfaceId: string) => number
  speaker: Speaker
}

/** Sends one surface as video, with the computer's sound, to one viewer at a time. */
export class VideoSender {
  private readonly sent: Sent
  private sending: Sending | null = null

  constructor(sent: Sent) {
    this.sent = sent
  }

  async answer({ surfaceId, sdp, attemptId, fps, bitrate, audio }: VideoOffer): Promise<string> {
    this.stop()
    const { draw, revision, speaker } = this.sent
    const wrtc = loadWrtc()
    const connection: RTCPeerConnection = new wrtc.RTCPeerConnection()
    const source = new wrtc.nonstandard.RTCVideoSource({ isScreencast: true })
    const sender = connection.addTrack(source.createTrack())
    // As long as revisions are not negative, -1 matches none, so the first tick after connecting
    // sends a picture.
    let [sentRevision, sentAt] = [-1, 0]
    // Looks at the frame rate but sends only after a change or 500 ms. At 20 fps it looks about
    // every 50 ms, yet a still desktop costs some two pictures a second.
    const timer = setInterval(() => {
      if (connection.connectionState !== 'connected') return
      const now = performance.now()
      if (revision(surfaceId) === sentRevision && now - sentAt < STILL_MS) return
      ;[sentRevision, sentAt] = [revision(surfaceId), now]
      source.onFrame(toI420(wrtc, draw(surfaceId)))
    }, 1000 / fps)
    const timers = audio ? [timer, sendSound(wrtc, connection, speaker)] : [timer]
    const sending: Sending = { attemptId, connection, timers, candidates: [], gathered: false }
    this.sending = sending
    // Set before the local description, because that starts the gathering. An event without
    // candidate text marks its end.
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
    // After a stop or a newer answer the old attempt id no longer fits, so a late viewer gets an
    // error and not another connection's candidates.
    if (sending?.attemptId !== attemptId) throw new Error('DESKTOP_VIDEO_STOPPED')
    // One that this side cannot use says nothing about the others.
    for (const candidate of candidates) await sending.connection.addIceCandidate(candidate).catch(() => undefined)
    // The viewer passes how many candidates it already has. With five found and after at 3, a
    // batch that holds both returns two, and 3 + 2 >= 5 makes it complete once gathering has
    // ended.
    const next = sending.candidates.slice(after, after + ICE_BATCH_SIZE)
    return { candidates: next, complete: sending.gathered && after + next.length >= sending.candidates.length }
  }

  stop(): void {
    for (const timer of this.sending?.timers ?? []) clearInterval(timer)
    this.sending?.connection.close()
    this.sending = null
  }
}

function sendSound(wrtc: typeof Wrtc, connection: RTCPeerConnection, speaker: Speaker): NodeJS.Timeout {
  const source = new wrtc.nonstandard.RTCAudioSource()
  connection.addTrack(source.createTrack())
  const numberOfFrames = (SAMPLE_RATE * SOUND_MS) / 1000
  const form = { sampleRate: SAMPLE_RATE, bitsPerSample: 16, channelCount: 1, numberOfFrames }
  let sentUntil = performance.now()
  return setInterval(() => {
    const now = performance.now()
    // Timers come late; what is missing is made up for, unless it is a gap that everybody has heard.
    sentUntil = Math.max(sentUntil, now - MAX_LATE_PIECES * SOUND_MS)
    // With sentUntil 35 ms behind, this takes four pieces, at 0, 10, 20 and 30, and leaves it at
    // 40, so the next one waits until then.
    for (; sentUntil <= now; sentUntil += SOUND_MS) {
      const samples = speaker.next(numberOfFrames)
      if (connection.connectionState === 'connected') source.onData({ ...form, samples } as never)
    }
  }, SOUND_MS)
}

function loadWrtc(): typeof Wrtc {
  try {
    // Loaded when video is first asked for, so a machine without the native module can still run
    // the rest.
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
  // I420 takes 1.5 bytes a pixel: a full plane of brightness and two colour planes of a quarter
  // each. 640 by 480 needs 460,800 bytes.
  const frame = { width, height, data: new Uint8ClampedArray(width * height * 1.5) }
  wrtc.nonstandard.rgbaToI420({ width, height, data } as never, frame as never)
  return frame as never
}
