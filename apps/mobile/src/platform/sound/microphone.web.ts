/*
 * Records in the browser by sending a microphone stream through an audio worklet, which posts its
 * buffers back over a port. `requestPermission` leaves the stream it opened in `granted`; an
 * `open` within five seconds takes it over, otherwise the timer ends it. `open` loads the worklet
 * while it waits for the stream, and `stop` asks the worklet for what is left before it closes
 * stream and context.
 */
import type { Microphone, OpenMicrophone } from './microphone-types'

/** What makes calls pleasant takes away what recognition goes by. */
const SOUND: MediaStreamConstraints = {
  audio: { channelCount: 1, echoCancellation: false, noiseSuppression: false, autoGainControl: true },
}
const WORKLET = '/microphone-worklet.js'
const UNUSED_MS = 5_000
const LAST_BUFFER_MS = 300

/** The answer to the browser's question is a microphone that is open already: the recording goes on with it. */
let granted: { stream: MediaStream; timer: ReturnType<typeof setTimeout> } | null = null

const end = (stream: MediaStream) => {
  for (const track of stream.getTracks()) track.stop()
}

/**
 * Whoever takes the stream has to end it from then on. Clearing the timer keeps it from being
 * ended in the middle of a recording.
 */
function takeGranted(): MediaStream | null {
  const taken = granted
  granted = null
  clearTimeout(taken?.timer)
  return taken?.stream ?? null
}

export const microphone: Microphone = {
  isAvailable: () => typeof AudioWorkletNode !== 'undefined' && navigator.mediaDevices?.getUserMedia !== undefined,
  async getPermission() {
    try {
      const { state } = await navigator.permissions.query({ name: 'microphone' as PermissionName })
      return { granted: state === 'granted' }
    } catch {
      // Not every browser tells before it is asked for the microphone itself.
      return { granted: false }
    }
  },
  async requestPermission() {
    try {
      const stream = await navigator.mediaDevices.getUserMedia(SOUND)
      // A second request replaces the stream of the first, which would otherwise stay open with no
      // reference left to end it.
      const unused = takeGranted()
      if (unused) end(unused)
      granted = { stream, timer: setTimeout(() => end(takeGranted() ?? stream), UNUSED_MS) }
      return { granted: true }
    } catch {
      return { granted: false }
    }
  },
  async open({ sampleRate, onBuffer, onEnded }): Promise<OpenMicrophone> {
    let context = new AudioContext({ sampleRate })
    const refuse = async (error: unknown): Promise<never> => {
      await context.close()
      throw error
    }
    // At the same time: whoever speaks at once is heard the sooner.
    let loaded = context.audioWorklet.addModule(WORKLET)
    // The load is awaited only further down. If it fails while the user is still being asked, this
    // keeps it from counting as an unhandled rejection; the later `await` still throws.
    loaded.catch(() => undefined)
    const stream = takeGranted() ?? (await navigator.mediaDevices.getUserMedia(SOUND).catch(refuse))
    const close = async () => {
      end(stream)
      await context.close().catch(() => undefined)
    }
    const connect = () => context.createMediaStreamSource(stream)
    try {
      let source: MediaStreamAudioSourceNode
      try {
        source = connect()
      } catch {
        // Firefox gives sound only at the microphone's own rate.
        void context.close()
        // The browser picks the rate here, which is why buffers carry `context.sampleRate` and not
        // the rate wished for. A worklet module belongs to its context, so it has to be loaded
        // again.
        context = new AudioContext()
        loaded = context.audioWorklet.addModule(WORKLET)
        source = connect()
      }
      await loaded
      await context.resume()
      const node = new AudioWorkletNode(context, 'microphone', { numberOfOutputs: 0 })
      let onLast = () => {}
      node.port.onmessage = ({ data }: MessageEvent<ArrayBuffer | 'last'>) => {
        if (data === 'last') onLast()
        else onBuffer({ bytes: new Uint8Array(data), sampleRate: context.sampleRate, channels: 1 })
      }
      // A track ended by its own `stop()` fires no `ended` event, so closing the recording doesn't
      // reach `onEnded`.
      for (const track of stream.getTracks()) track.onended = onEnded
      source.connect(node)
      return {
        async stop() {
          await new Promise<void>((resolve) => {
            onLast = resolve
            // Goes on after 300 ms even when the worklet never answers with 'last'.
            setTimeout(resolve, LAST_BUFFER_MS)
            node.port.postMessage('stop')
          })
          node.port.onmessage = null
          await close()
        },
      }
    } catch (error) {
      await close()
      throw error
    }
  },
}
