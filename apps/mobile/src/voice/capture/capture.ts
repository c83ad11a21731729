/*
 * Opens the microphone and hands out chunks of mono 16-bit audio, through the native module if
 * there is one and otherwise by converting a microphone stream here. In the stream path, one phase
 * is shared by the buffer callback, the silence watch and the stop function. It goes from on to
 * stopping to off, or straight to off on failure, and decides whether a buffer is still delivered
 * and whether an error is reported.
 */
import { every } from '@/lib/clock'
import { deviceInfo } from '@/platform/device/device-info'
import { findNativeModule } from '@/platform/device/native-module'
import { microphone } from '@/platform/sound/microphone'
import type { OpenMicrophone } from '@/platform/sound/microphone-types'
import type { AudioTrace } from '../recognition/asr-provider'
import { VoiceError } from '../service/voice-errors'
import { logMobileVoice } from '../service/voice-log'
import { captureNatively, type NativeAudio } from './native-capture'
import { createResamplerState, pcmDurationMs, toMonoPcm16 } from './pcm'

export interface RealtimeAudioChunk {
  pcm16: Uint8Array
  trace: AudioTrace & { capturedAt: number; convertedAt: number; chunkIndex: number; durationMs: number }
  timestampSource?: 'hardware' | 'delivery'
  /** Came while the microphone was being closed. */
  drained?: true
}
export interface CaptureOptions {
  sampleRate?: number
  bufferSize?: number
  /** `false`: not taken. */
  onChunk(chunk: RealtimeAudioChunk): unknown
  onError?(error: unknown): void
}
export type StopCapture = (stopTime?: number) => Promise<void>

const WATCH_MS = 1_000
const SILENT_MICROPHONE_MS = 5_000

/**
 * A module once found is kept; as long as the result is null, each call looks again.
 */
let native: NativeAudio | null | undefined
function nativeAudio(): NativeAudio | null {
  native ??= findNativeModule<NativeAudio>('ZqtMobileRealtimeAudio')
  return native
}

export const isMobileRealtimeAudioAvailable = (): boolean => nativeAudio() !== null || microphone.isAvailable()

/** A phone that can't listen shows no microphone; elsewhere a press says why. */
export const shouldShowMobileVoiceUi = (platform: string = deviceInfo.platform): boolean =>
  platform !== 'android' || isMobileRealtimeAudioAvailable()

/**
 * Only one prewarm runs at a time. Success and failure both clear the flag, so a later call can
 * try again.
 */
let isPrewarming = false
export function prewarmMobileRealtimeAudio(): void {
  const module = nativeAudio()
  if (!module || isPrewarming) return
  isPrewarming = true
  const end = () => {
    isPrewarming = false
  }
  module.prewarm().then(end, end)
}

/** Completes once the microphone is open. */
export function startMobileRealtimeAudio(options: CaptureOptions): Promise<StopCapture> {
  const module = nativeAudio()
  return module ? captureNatively(module, options) : captureStream(options)
}

function checkedRate(rate = 16_000): number {
  // Written as a negation so that NaN is refused too.
  if (!(rate >= 8_000 && rate <= 192_000)) throw new RangeError(`Unsupported realtime audio sample rate: ${rate}`)
  return Math.round(rate)
}

async function captureStream({ sampleRate, onChunk, onError }: CaptureOptions): Promise<StopCapture> {
  const rate = checkedRate(sampleRate)
  const resampler = createResamplerState()
  let chunkIndex = 0
  let lastBufferAt = Date.now()
  let phase: 'on' | 'stopping' | 'off' = 'on'
  let endWatch = () => {}
  let completion: Promise<void> | null = null
  let opened: OpenMicrophone | null = null

  const stop: StopCapture = () => {
    // Repeated calls share one promise, so the microphone is closed once. An error while closing
    // is swallowed, and stopping still completes.
    completion ??= (async () => {
      // Buffers that arrive until the microphone has closed are still delivered, marked as
      // drained. After a failure the phase stays off and they are dropped.
      phase = phase === 'off' ? 'off' : 'stopping'
      endWatch()
      await opened?.stop().catch(() => undefined)
      phase = 'off'
    })()
    return completion
  }
  // Asked through a function because TypeScript would otherwise take the phase to be still "on"
  // after the await, not seeing that callbacks change it.
  const isOff = () => phase === 'off'
  // Acts only while the phase is on, so there is at most one error and none after a stop. Before
  // the microphone is open it only sets the phase, and the check after opening rejects the start.
  const fail = () => {
    if (phase !== 'on') return
    phase = 'off'
    if (!opened) return
    void stop()
    onError?.(new VoiceError('incomplete'))
  }
  opened = await microphone.open({
    sampleRate: rate,
    onEnded: fail,
    onBuffer({ bytes, sampleRate: sourceRate, channels }) {
      if (phase === 'off') return
      const capturedAt = Date.now()
      lastBufferAt = capturedAt
      let pcm16: Uint8Array
      try {
        pcm16 = toMonoPcm16(bytes, sourceRate, channels, rate, resampler)
      } catch {
        fail()
        return
      }
      // The converter may yield nothing for a buffer; returning here keeps chunk numbers without
      // gaps.
      if (pcm16.byteLength === 0) return
      const durationMs = pcmDurationMs(pcm16.byteLength, rate)
      const trace = { capturedAt, convertedAt: Date.now(), chunkIndex: chunkIndex++, sampleRate: rate, durationMs }
      onChunk({ pcm16, trace, ...(phase === 'stopping' && { drained: true as const }) })
    },
  })
  // It failed while opening: the microphone is closed again and the caller gets a rejection
  // instead of `onError`.
  if (isOff()) {
    await stop()
    throw new VoiceError('incomplete')
  }
  logMobileVoice('debug', 'capture input', { backend: 'stream', inputPortTypes: ['unknown'] })
  // Time spent on opening must not count as silence.
  lastBufferAt = Date.now()
  // With a check each second, a microphone that delivers nothing is given up after roughly five to
  // six seconds. Buffers with silent sound still count as delivery.
  endWatch = every(WATCH_MS, () => {
    if (Date.now() - lastBufferAt > SILENT_MICROPHONE_MS) fail()
  })
  return stop
}
