/*
 * Holds back incoming sound until it is known whose voice it carries, then lets it go either
 * unchanged or zeroed. Pushed chunks are kept in order while a single queue runs the engine over
 * them: speech detection marks where somebody talks, and each stretch of speech is compared with
 * the enrolled embedding. Positions are counted in samples since the run began, and the release
 * position follows the decisions. A late or failing engine opens the gate for the rest of the run.
 * A run starts with begin and ends with finish or abort; sound pushed before begin is dropped.
 */
import { type Clock, systemClock } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import type { AudioTrace } from '../recognition/asr-provider'
import type { AudioGate, EmitAudio } from '../run/audio-gate'

export const SPEAKER_GATE_SAMPLE_RATE = 16_000
/**
 * In samples, 32 ms. The detector gets whole multiples of it and answers once per frame.
 */
export const SPEAKER_GATE_VAD_FRAME = 512
export const SPEAKER_GATE_STRICTNESS_VALUES = ['relaxed', 'standard', 'strict'] as const
export type SpeakerGateStrictness = (typeof SPEAKER_GATE_STRICTNESS_VALUES)[number]
export const DEFAULT_SPEAKER_GATE_STRICTNESS: SpeakerGateStrictness = 'standard'
export const SPEAKER_GATE_DEFAULTS = {
  ...{ threshold: 0.5, continueThreshold: 0.4, windowSec: 1.5, minVerifySec: 1, prerollSec: 0.5 },
  ...{ engineTimeoutMs: 3_000, finishTimeoutMs: 1_500 },
}
/**
 * Speech that directly continues accepted speech needs 0.1 less. A first stretch scoring 0.52
 * passes as relaxed and standard but not as strict.
 */
export const SPEAKER_GATE_STRICTNESS_THRESHOLDS = {
  relaxed: { threshold: 0.42, continueThreshold: 0.32 },
  standard: { threshold: 0.5, continueThreshold: 0.4 },
  strict: { threshold: 0.55, continueThreshold: 0.45 },
} as const satisfies Record<SpeakerGateStrictness, object>
export const isSpeakerGateStrictness = (value: unknown): value is SpeakerGateStrictness =>
  SPEAKER_GATE_STRICTNESS_VALUES.some((strictness) => strictness === value)

/**
 * Reads little-endian samples through a DataView, which also works at an odd offset. 16,384
 * becomes 0.5 and -32,768 becomes -1; an odd last byte is ignored.
 */
export function pcm16ToFloat(pcm: Uint8Array): Float32Array {
  const view = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength)
  return Float32Array.from({ length: pcm.byteLength >> 1 }, (_, at) => view.getInt16(at * 2, true) / 32_768)
}

/**
 * Gives -1, below each threshold, when the lengths differ or a vector is empty or all zeros. For
 * [3, 4] and [4, 3] it is 24 / 25 = 0.96.
 */
export function cosineSimilarity(a: Float32Array, b: Float32Array): number {
  if (a.length !== b.length || a.length === 0) return -1
  let [dot, normA, normB] = [0, 0, 0]
  for (const [at, value] of a.entries()) {
    const other = b[at] as number
    dot += value * other
    normA += value * value
    normB += other * other
  }
  // Written as a negation so that NaN is caught as well as zero.
  return !(normA > 0 && normB > 0) ? -1 : dot / Math.sqrt(normA * normB)
}

export class EngineTimeoutError extends Error {
  constructor() {
    super('engine timeout')
  }
}

export interface SpeakerGateEngine {
  resetVad(): Promise<void>
  /** One answer for each frame: whether somebody speaks in it. */
  detectSpeech(samples: Float32Array): Promise<boolean[]>
  /**
   * Null is scored as -1, so speech without an embedding is refused.
   */
  embed(samples: Float32Array): Promise<Float32Array | null>
}
export interface SpeakerGateDecision {
  startSample: number
  endSample: number
  score: number
  accepted: boolean
  computeMs: number
}
export interface SpeakerGateOptions extends Partial<typeof SPEAKER_GATE_DEFAULTS> {
  engine: SpeakerGateEngine
  enrolledEmbedding: Float32Array
  onDecision?(decision: SpeakerGateDecision): void
  onPassthrough?(reason: string): void
  clock?: Clock
}

/**
 * The samples are the gate's own copy, which is why a refusal may overwrite them in place. `start`
 * is the position of the first one within the run.
 */
interface HeldChunk {
  samples: Int16Array
  trace: AudioTrace
  start: number
}

/** Half a second of sound. */
const MOST_FRAMES = 16

const samplesIn = (seconds: number) => Math.round(seconds * SPEAKER_GATE_SAMPLE_RATE)

/** Lets its owner's voice through and turns other voices into silence of the same length. In doubt it stands open. */
export class SpeakerGate implements AudioGate {
  private readonly options: Required<Omit<SpeakerGateOptions, 'onDecision' | 'onPassthrough'>> & SpeakerGateOptions
  private emit: EmitAudio | null = null
  /**
   * Raised on each begin and abort. Work that remembers an older number knows that its run is
   * over.
   */
  private runToken = 0
  private passthrough = false
  private total = 0
  /**
   * Everything before this position may leave. It never moves back and never passes `total`.
   */
  private released = 0
  private vadPos = 0
  private inSpeech = false
  private pendingStart = 0
  /**
   * -1 means that the last stretch was refused or that none has been judged yet.
   */
  private lastAcceptedEnd = -1
  /** The latest accepted speech: a short word alone says little about who speaks. */
  private speechTail = new Float32Array()
  private queue: Promise<void> = Promise.resolve()
  private held: HeldChunk[] = []
  /**
   * Sound the detector has not seen. After an analysis less than one frame is left here.
   */
  private vadCarry = new Float32Array()

  constructor(options: SpeakerGateOptions) {
    this.options = { ...SPEAKER_GATE_DEFAULTS, clock: systemClock, ...options }
  }

  begin(emit: EmitAudio): void {
    this.resetRun()
    this.emit = emit
    // Queued before any push, so the detector forgets the previous run before it hears this one.
    this.enqueue(() => this.withTimeout(this.options.engine.resetVad()))
  }

  push(pcm: Uint8Array, trace: AudioTrace): void {
    if (!this.emit) return
    // Copies the bytes, since they stay here for a while and may be zeroed, and drops an odd last
    // byte.
    const samples = new Int16Array(pcm.slice(0, pcm.byteLength - (pcm.byteLength % 2)).buffer)
    if (this.passthrough) {
      this.emit(bytesOf(samples), trace)
      return
    }
    this.held.push({ samples, trace, start: this.total })
    this.total += samples.length
    this.vadCarry = joined(this.vadCarry, pcm16ToFloat(bytesOf(samples)))
    this.enqueue((isCurrent) => this.analyze(isCurrent))
  }

  async finish(): Promise<void> {
    if (!this.emit) return
    const token = this.runToken
    this.enqueue(async (isCurrent) => {
      // Speech still open at the end is judged even if it is short, including samples that did not
      // fill a frame.
      if (this.inSpeech && this.total > this.pendingStart) await this.decide(this.pendingStart, this.total, isCurrent)
      if (!isCurrent()) return
      this.inSpeech = false
      this.releaseUpTo(this.total)
    })
    const { clock, finishTimeoutMs } = this.options
    const isInTime = await new Promise<boolean>((resolve) => {
      const timer = clock.setTimeout(() => resolve(false), finishTimeoutMs)
      void this.queue.then(() => {
        clock.clearTimeout(timer)
        resolve(true)
      })
    })
    // Another begin or an abort came during the wait; the fields now belong to that run.
    if (token !== this.runToken) return
    // Sound still undecided leaves unjudged rather than being lost.
    if (!isInTime) this.enterPassthrough('finish_timeout')
    this.releaseUpTo(this.total)
  }

  abort(): void {
    this.resetRun()
  }

  private resetRun(): void {
    this.runToken += 1
    this.emit = null
    this.queue = Promise.resolve()
    this.passthrough = this.inSpeech = false
    this.held = []
    this.total = this.released = this.vadPos = this.pendingStart = 0
    this.vadCarry = new Float32Array()
    this.speechTail = new Float32Array()
    this.lastAcceptedEnd = -1
  }

  private enqueue(work: (isCurrent: () => boolean) => Promise<void>): void {
    const token = this.runToken
    // Engine calls cannot be stopped, so their results are ignored once the run is over or the
    // gate stands open.
    const isCurrent = () => token === this.runToken && !this.passthrough
    this.queue = this.queue.then(async () => {
      if (!isCurrent()) return
      try {
        await work(isCurrent)
      } catch (error) {
        // A late error of an earlier run must not open the gate of the present one.
        if (token !== this.runToken) return
        const isLate = error instanceof EngineTimeoutError
        this.enterPassthrough(isLate ? 'engine_timeout' : `engine_error: ${errorMessage(error)}`)
      }
    })
  }

  private withTimeout<Result>(call: Promise<Result>): Promise<Result> {
    const { clock, engineTimeoutMs } = this.options
    return new Promise((resolve, reject) => {
      const timer = clock.setTimeout(() => reject(new EngineTimeoutError()), engineTimeoutMs)
      call.then(resolve, reject).finally(() => clock.clearTimeout(timer))
    })
  }

  private async analyze(isCurrent: () => boolean): Promise<void> {
    // What has gathered while the models were loading comes in pieces: each has the engine's whole patience.
    while (isCurrent() && this.vadCarry.length >= SPEAKER_GATE_VAD_FRAME) {
      // With 20,000 samples waiting there are 39 whole frames, taken as 16, 16 and 7; 32 samples
      // stay for the next push.
      const frames = Math.min(MOST_FRAMES, Math.floor(this.vadCarry.length / SPEAKER_GATE_VAD_FRAME))
      const samples = this.vadCarry.slice(0, frames * SPEAKER_GATE_VAD_FRAME)
      // Taken out before the await, because push may append to the carry in the meantime.
      this.vadCarry = this.vadCarry.slice(samples.length)
      const flags = await this.withTimeout(this.options.engine.detectSpeech(samples))
      for (let frame = 0; frame < frames && isCurrent(); frame++) {
        this.vadPos += SPEAKER_GATE_VAD_FRAME
        await this.step(this.vadPos, flags[frame] === true, isCurrent)
      }
    }
  }

  private async step(position: number, isSpeech: boolean, isCurrent: () => boolean): Promise<void> {
    if (isSpeech && !this.inSpeech) {
      this.inSpeech = true
      // Speech is judged from the last released position, so the quiet start of a word belongs to
      // it. If it is first flagged at 16,384, the frame before had released up to 15,872 - 8,000 =
      // 7,872, and the stretch begins there.
      this.pendingStart = this.released
    }
    if (!this.inSpeech) {
      // Even silence leaves half a second late; that delay is what keeps the preroll available.
      this.releaseUpTo(position - samplesIn(this.options.prerollSec))
      return
    }
    // Long speech is judged about every 1.5 seconds, so its sound need not wait for the speaker to
    // stop.
    if (position - this.pendingStart >= samplesIn(this.options.windowSec))
      await this.decide(this.pendingStart, position, isCurrent)
    if (!isCurrent() || isSpeech) return
    this.inSpeech = false
    // If the window was judged at this very position, nothing is left to decide.
    if (position > this.pendingStart) await this.decide(this.pendingStart, position, isCurrent)
  }

  private async decide(start: number, end: number, isCurrent: () => boolean): Promise<void> {
    const { engine, enrolledEmbedding, threshold, continueThreshold, minVerifySec, windowSec, clock } = this.options
    const segment = new Float32Array(end - start)
    this.eachHeld(start, end, (samples, at, position) => {
      segment[position - start] = (samples[at] as number) / 32_768
    })
    // A short word borrows accepted sound: 10,000 samples get the last 6,000 of the tail in front
    // to reach 16,000. The test for zero matters, as slice(-0) would return the whole tail.
    const missing = Math.max(0, samplesIn(minVerifySec) - segment.length)
    const input = missing > 0 ? joined(this.speechTail.slice(-missing), segment) : segment
    const begun = clock.monotonic()
    const embedding = await this.withTimeout(engine.embed(input))
    // During the wait the run may have ended or its sound been released, so nothing below may be
    // touched.
    if (!isCurrent()) return
    const computeMs = clock.monotonic() - begun
    const score = embedding ? cosineSimilarity(embedding, enrolledEmbedding) : -1
    // Speech resuming within the preroll starts where the accepted stretch ended and so still
    // counts as going on.
    const goesOn = this.lastAcceptedEnd >= 0 && start <= this.lastAcceptedEnd
    const accepted = score >= (goesOn ? continueThreshold : threshold)
    this.lastAcceptedEnd = accepted ? end : -1
    if (accepted)
      this.speechTail = joined(this.speechTail, segment).slice(-Math.max(samplesIn(windowSec), samplesIn(minVerifySec)))
    else {
      // Otherwise the owner's earlier sound would help the next speaker's short word to pass.
      this.speechTail = new Float32Array()
      this.eachHeld(start, end, (samples, at) => {
        samples[at] = 0
      })
    }
    this.options.onDecision?.({ startSample: start, endSample: end, score, accepted, computeMs })
    // Only now, after any zeroing, may the stretch leave; the next one starts at its end.
    this.pendingStart = end
    this.releaseUpTo(end)
  }

  private eachHeld(
    start: number,
    end: number,
    visit: (samples: Int16Array, at: number, position: number) => void,
  ): void {
    // Visits start up to but not including end. For start 1,500 and a chunk from 1,024 it begins
    // at index 476, so one chunk can belong to two stretches.
    for (const { samples, start: from } of this.held)
      for (let at = Math.max(0, start - from); at < samples.length && from + at < end; at++)
        visit(samples, at, from + at)
  }

  /** Each chunk leaves whole, in its order and with its own trace. */
  private releaseUpTo(position: number): void {
    this.released = Math.max(this.released, Math.min(position, this.total))
    for (let first = this.held[0]; first && this.emit; first = this.held[0]) {
      // A chunk waits until its last sample is released: at 1,500 the chunk 0 to 1,024 leaves and
      // the one up to 2,048 stays.
      if (first.start + first.samples.length > this.released) return
      this.held.shift()
      this.emit(bytesOf(first.samples), first.trace)
    }
  }

  private enterPassthrough(reason: string): void {
    if (this.passthrough) return
    this.passthrough = true
    this.inSpeech = false
    this.vadCarry = new Float32Array()
    // Held chunks go first; later pushes are emitted directly, so the order is kept.
    this.releaseUpTo(this.total)
    this.options.onPassthrough?.(reason)
  }
}

const bytesOf = (samples: Int16Array) => new Uint8Array(samples.buffer, samples.byteOffset, samples.byteLength)

function joined(a: Float32Array, b: Float32Array): Float32Array<ArrayBuffer> {
  const both = new Float32Array(a.length + b.length)
  both.set(a)
  both.set(b, a.length)
  return both
}
