/*
 * Records a clip from the microphone until it is long enough, the caller stops it or the app
 * leaves the foreground. Permission is settled first; then a promise waits for whichever end comes
 * first, while chunks gather in a list. That promise resolves for most endings alike, so the
 * checks after it decide whether the clip counts. The microphone is closed before the result is
 * returned or an error leaves.
 */
import { concatBytes } from 'tamber-shared/concat-bytes'
import { appState } from '@/platform/device/app-state'
import { startMobileRealtimeAudio } from '../capture/capture'
import { resolveMobileVoiceRecordingPermission } from '../capture/recording-permission'
import { SPEAKER_GATE_SAMPLE_RATE } from './speaker-gate'

export class MobileSpeakerEnrollmentAbortedError extends Error {
  override readonly name = 'MobileSpeakerEnrollmentAbortedError'
  constructor() {
    super('speaker enrollment recording aborted')
  }
}
export class MobileSpeakerEnrollmentNoAudioError extends Error {
  override readonly name = 'MobileSpeakerEnrollmentNoAudioError'
  constructor() {
    super('microphone delivered no audio')
  }
}

interface ClipOptions {
  durationMs: number
  onProgress?(fraction: number): void
  /** Discards the recording. */
  signal: AbortSignal
  /** Ends it and keeps what was heard. */
  stopSignal: AbortSignal
}

/**
 * Time for the microphone to start, added to the clip's length before waiting is given up.
 */
const SPARE_MS = 5_000

/** Records one clip of the user's voice: 16-bit samples, 16,000 a second. Out of sight nothing is recorded. */
export async function recordMobileSpeakerClip(options: ClipOptions): Promise<Uint8Array> {
  const { durationMs, onProgress, signal, stopSignal } = options
  // Rounded to whole samples before doubling, so the target is even: 3,000 ms make 48,000 samples
  // and 96,000 bytes.
  const targetBytes = Math.round((durationMs / 1_000) * SPEAKER_GATE_SAMPLE_RATE) * 2
  const left = new AbortController()
  const aborted = AbortSignal.any([signal, left.signal])
  // Discarding comes before stopping, so when both signals have fired the clip is dropped.
  // Stopping is an error only while nothing has been heard.
  const check = () => {
    if (aborted.aborted) throw new MobileSpeakerEnrollmentAbortedError()
    if (stopSignal.aborted && size === 0) throw new MobileSpeakerEnrollmentNoAudioError()
  }
  const parts: Uint8Array[] = []
  let size = 0
  check()
  const permission = await resolveMobileVoiceRecordingPermission(aborted)
  if (permission === 'cancelled') throw new MobileSpeakerEnrollmentAbortedError()
  if (permission === 'denied') throw new Error('microphone permission denied')
  check()
  // Subscribed after the permission is settled, so changes of the app's state during that question
  // do not end the recording.
  const unsubscribe = appState.subscribe(() => {
    if (appState.get() !== 'active') left.abort()
  })
  let stop: Awaited<ReturnType<typeof startMobileRealtimeAudio>> | undefined
  try {
    await new Promise<void>((resolve, reject) => {
      // Running out of time resolves and does not reject; the size check at the end then tells a
      // short clip from a full one.
      const timer = setTimeout(resolve, durationMs + SPARE_MS)
      const end = () => {
        clearTimeout(timer)
        resolve()
      }
      aborted.addEventListener('abort', end)
      stopSignal.addEventListener('abort', end)
      startMobileRealtimeAudio({
        sampleRate: SPEAKER_GATE_SAMPLE_RATE,
        onError: reject,
        onChunk({ pcm16 }) {
          if (aborted.aborted || stopSignal.aborted || size >= targetBytes) return
          // An odd byte at the end of a chunk is dropped, so that samples stay whole, and the last
          // chunk is cut to the target. With 95,000 of 96,000 bytes gathered, a chunk of 3,200
          // gives 1,000.
          const part = pcm16.slice(0, Math.min(pcm16.length - (pcm16.length % 2), targetBytes - size))
          parts.push(part)
          size += part.length
          onProgress?.(size / targetBytes)
          if (size >= targetBytes) end()
        },
      }).then((opened) => {
        stop = opened
        // The end may come while the microphone is still opening. The clean-up below then finds no
        // `stop`, so it has to be closed here.
        if (aborted.aborted || stopSignal.aborted) void opened()
      }, reject)
    })
  } finally {
    unsubscribe()
    // A failure to close must not hide the result or the error that is already on its way.
    await stop?.().catch(() => undefined)
  }
  check()
  // Too few bytes are accepted only if the caller asked to stop; otherwise the microphone has
  // fallen silent or did not start in time.
  if (size < targetBytes && !stopSignal.aborted) throw new MobileSpeakerEnrollmentNoAudioError()
  return concatBytes(parts)
}
