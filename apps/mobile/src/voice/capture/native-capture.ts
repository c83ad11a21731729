/*
 * Starts the native microphone module and passes its chunks to the caller as decoded PCM with
 * timing data. Calls queue on one shared promise, so a second capture starts once the first is
 * stopped or has failed to start. Live chunks and those drained at the end run through the same
 * delivery step, which skips indexes already taken.
 */
import { decodeBase64 } from 'tamber-shared/base64'
import { logMobileVoice } from '../service/voice-log'
import type { CaptureOptions, StopCapture } from './capture'

interface ChunkEvent {
  captureId?: string
  chunkIndex: number
  base64Pcm16: string
  capturedAt: number
  sampleRate: number
  durationMs: number
}
interface ErrorEvent {
  captureId?: string
  message: string
}
interface Subscription {
  remove(): void
}

/** The app's own module for the microphone, where the build has it. */
export interface NativeAudio {
  start(options: { sampleRate: number; bufferSize: number; captureId: string }): Promise<Record<string, unknown>>
  stop(): Promise<void>
  stopAndDrain?(lastChunkIndex: number, stopTime: number): Promise<ChunkEvent[]>
  prewarm(): Promise<void>
  addListener(name: 'onAudioChunk', listener: (event: ChunkEvent) => void): Subscription
  addListener(name: 'onAudioError', listener: (event: ErrorEvent) => void): Subscription
}

let captures = 0
let released: Promise<unknown> = Promise.resolve()

/** One capture after the other: the next waits until the last has handed on all it has heard. */
export async function captureNatively(module: NativeAudio, options: CaptureOptions): Promise<StopCapture> {
  // Reading the old promise and putting the new one in its place happen without an await between
  // them, so two calls made together still line up one behind the other.
  const before = released
  let release = () => {}
  released = new Promise<void>((resolve) => {
    release = resolve
  })
  await before
  const captureId = String(++captures)
  let lastIndex = -1
  const timestampSource = module.stopAndDrain ? 'hardware' : 'delivery'
  const deliver = (event: ChunkEvent, drained?: true) => {
    // An event without an id counts as ours; one with another capture's id is dropped.
    const isOurs = event.captureId === undefined || event.captureId === captureId
    const pcm16 = isOurs && event.chunkIndex > lastIndex ? decodeBase64(event.base64Pcm16) : null
    if (!pcm16) return
    const { capturedAt, chunkIndex, sampleRate, durationMs } = event
    const trace = { capturedAt, convertedAt: Date.now(), chunkIndex, sampleRate, durationMs }
    // One that is not taken is offered again when the microphone closes.
    if (options.onChunk({ pcm16, trace, timestampSource, ...(drained && { drained }) }) !== false)
      lastIndex = chunkIndex
  }
  // Listening begins before the start, so chunks that come while it is still pending are heard.
  const subscriptions = [
    module.addListener('onAudioChunk', (event) => deliver(event)),
    module.addListener('onAudioError', (event) => {
      if (event.captureId === undefined || event.captureId === captureId) options.onError?.(new Error(event.message))
    }),
  ]
  const unsubscribe = () => {
    for (const subscription of subscriptions) subscription.remove()
  }
  try {
    const { sampleRate = 16_000, bufferSize = 4_096 } = options
    const input = await module.start({ sampleRate, bufferSize, captureId })
    logMobileVoice('debug', 'capture input', { backend: 'ios-native', inputPortTypes: ['unknown'], ...input })
  } catch (error) {
    unsubscribe()
    // A failed start must free the queue too, or the next capture would wait for good.
    release()
    throw error
  }
  let completion: Promise<void> | null = null
  return (stopTime = Date.now()) => {
    // A second call gets the same promise, and the stop time of the first call stands.
    completion ??= (async () => {
      // Live delivery ends before the drain, which hands over what follows the last index taken.
      unsubscribe()
      try {
        if (module.stopAndDrain) {
          for (const event of await module.stopAndDrain(lastIndex, stopTime)) deliver(event, true)
        } else await module.stop()
      } finally {
        release()
      }
    })()
    return completion
  }
}
