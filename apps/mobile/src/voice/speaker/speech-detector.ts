/*
 * Turns a stream of fixed-size audio frames into sample ranges that hold speech. Each push runs
 * the vad model with the state its last run returned, smooths the probability into a yes or no,
 * and opens, extends or closes a segment. Closed segments wait until takeSegments collects them,
 * and flush closes one still open at the end of input. Pushes must be awaited one by one, since
 * each needs the model state left by the one before.
 */
import { SPEAKER_GATE_VAD_FRAME } from './speaker-gate'

export interface Tensor {
  data: Float32Array
  dims: number[]
}
/** Runs the two models: one hears whether anybody speaks, the other who it is. */
export interface SpeakerModelRunner {
  run(model: 'vad' | 'embedding', inputs: Record<string, Tensor>): Promise<Record<string, Tensor>>
}

const THRESHOLD = 0.5
const MIN_SPEECH = 4_000
const MIN_SILENCE = 4_000
const MAX_SPEECH = 320_000
const LONG_THRESHOLD = 0.9
const LONG_MIN_SILENCE = 1_600
const STATE_DIMS = [2, 1, 64]

/**
 * 128 zeros fill the 2 x 1 x 64 state that STATE_DIMS declares.
 */
const quiet = () => new Float32Array(128)

/** Finds the stretches of speech in a stream of frames. */
export class SileroVadDetector {
  private readonly runner: SpeakerModelRunner
  private triggered = false
  private currentSample = 0
  private tempStart = 0
  private tempEnd = 0
  private head = 0
  private tail = 0
  private start = -1
  private h = quiet()
  private c = quiet()
  private segments: [number, number][] = []

  constructor(runner: SpeakerModelRunner) {
    this.runner = runner
  }

  get detected(): boolean {
    return this.start !== -1
  }

  reset(): void {
    this.h = quiet()
    this.c = quiet()
    this.triggered = false
    this.currentSample = this.tempStart = this.tempEnd = this.head = this.tail = 0
    this.start = -1
    this.segments = []
  }

  takeSegments(): [number, number][] {
    return this.segments.splice(0)
  }

  async push(frame: Float32Array): Promise<boolean> {
    if (frame.length !== SPEAKER_GATE_VAD_FRAME) throw new Error(`VAD frame must be ${SPEAKER_GATE_VAD_FRAME} samples`)
    // Somebody who never pauses is cut at the first short breath.
    const isLong = this.tail - this.head > MAX_SPEECH
    const minSilence = isLong ? LONG_MIN_SILENCE : MIN_SILENCE
    this.tail += frame.length
    // Speech is recognised late, so its start is set back by MIN_SPEECH and two frames, though not
    // past head.
    const backdated = this.tail - 2 * SPEAKER_GATE_VAD_FRAME - MIN_SPEECH
    const isSpeech = this.isSpeech(await this.probability(frame), isLong ? LONG_THRESHOLD : THRESHOLD, minSilence)
    if (isSpeech) {
      if (this.start === -1) this.start = Math.max(backdated, this.head)
      return true
    }
    if (this.start !== -1 && this.tail > this.head) {
      // The silence that ended the speech is cut off: with tail at 10,000 and 4,000 of silence,
      // the segment ends at 6,000.
      this.head = this.tail - minSilence
      this.segments.push([this.start, this.head])
    } else if (this.start === -1) this.head = Math.max(this.head, backdated)
    this.start = -1
    return false
  }

  flush(): void {
    if (this.start === -1 || this.tail === this.head || this.tail <= this.start) return
    this.segments.push([this.start, this.tail])
    this.head = this.tail
    this.start = -1
  }

  private async probability(frame: Float32Array): Promise<number> {
    const outputs = await this.runner.run('vad', {
      x: { data: frame, dims: [1, frame.length] },
      h: { data: this.h, dims: STATE_DIMS },
      c: { data: this.c, dims: STATE_DIMS },
    })
    // Copied, so the next run does not depend on the runner's buffers; a missing output restarts
    // from zeros.
    this.h = Float32Array.from(outputs.new_h?.data ?? quiet())
    this.c = Float32Array.from(outputs.new_c?.data ?? quiet())
    return outputs.prob?.data[0] ?? 0
  }

  private isSpeech(probability: number, threshold: number, minSilence: number): boolean {
    this.currentSample += SPEAKER_GATE_VAD_FRAME
    if (probability > threshold) {
      this.tempEnd = 0
      if (this.tempStart === 0) {
        this.tempStart = this.currentSample
        return false
      }
      // A burst must last: with a first loud frame at 1,000, nothing counts as speech before
      // 5,000.
      if (!this.triggered && this.currentSample - this.tempStart < MIN_SPEECH) return false
      this.triggered = true
      return true
    }
    if (!this.triggered) {
      if (probability < threshold) this.tempStart = this.tempEnd = 0
      return false
    }
    // Speech under way holds at a lower level, above 0.35 for a threshold of 0.5, so a wavering
    // probability does not break it.
    if (probability > Math.max(threshold - 0.15, 0.01)) return true
    if (this.tempEnd === 0) this.tempEnd = this.currentSample
    if (this.currentSample - this.tempEnd < minSilence) return true
    this.tempStart = this.tempEnd = 0
    this.triggered = false
    return false
  }
}
