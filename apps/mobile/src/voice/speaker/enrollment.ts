/*
 * Turns recorded clips into a speaker embedding and supplies the engines that enrollment and the
 * speaker gate run on. Each clip is cut down to its speech, changed into filter bank features and
 * given to the embedding model. The resulting vectors are brought to length 1, compared with one
 * another and added up. Both engines share computeSpeakerEmbedding, so an enrolled voice and a
 * live one go through the same steps and stay comparable.
 */
import { computeKaldiFbank, dropPauses, KALDI_FBANK_DIM, subtractFbankMean } from './filter-bank'
import {
  cosineSimilarity,
  SPEAKER_GATE_SAMPLE_RATE,
  SPEAKER_GATE_VAD_FRAME,
  type SpeakerGateEngine,
} from './speaker-gate'
import { SileroVadDetector, type SpeakerModelRunner } from './speech-detector'

export const SPEAKER_ENROLLMENT_CLIP_COUNT = 3
export const SPEAKER_ENROLLMENT_MAX_CLIP_SEC = 30
export const SPEAKER_ENROLLMENT_MIN_CLIP_SPEECH_SEC = 2
export const SPEAKER_ENROLLMENT_MIN_SELF_SCORE = 0.6

/**
 * Samples at the end that do not fill a frame are left out. Each frame is a copy, so the detector
 * cannot write into the recording.
 */
function* wholeFrames(samples: Float32Array) {
  for (let at = 0; at + SPEAKER_GATE_VAD_FRAME <= samples.length; at += SPEAKER_GATE_VAD_FRAME)
    yield samples.slice(at, at + SPEAKER_GATE_VAD_FRAME)
}

export async function extractSpeech(runner: SpeakerModelRunner, samples: Float32Array): Promise<Float32Array> {
  // A detector of its own for each recording, so that nothing heard in one clip influences the
  // next.
  const detector = new SileroVadDetector(runner)
  for (const frame of wholeFrames(samples)) await detector.push(frame)
  // Speech may last until the final sample, so the detector has to be flushed before its segments
  // are taken.
  detector.flush()
  // A segment may start before the recording does. Unclamped, slice would read a negative start as
  // counted from the end.
  const parts = detector.takeSegments().map(([start, end]) => samples.slice(Math.max(0, start), end))
  const speech = new Float32Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    speech.set(part, at)
    at += part.length
  }
  return speech
}

export async function computeSpeakerEmbedding(
  runner: SpeakerModelRunner,
  samples: Float32Array,
): Promise<Float32Array | null> {
  // The pauses must go before the mean is taken, or the room's silence would shift the mean of the
  // speech.
  const features = dropPauses(computeKaldiFbank(samples))
  if (features.length === 0) return null
  subtractFbankMean(features)
  // One batch, then frames, then bands: 3,200 features make [1, 40, 80].
  const dims = [1, features.length / KALDI_FBANK_DIM, KALDI_FBANK_DIM]
  const { embedding } = await runner.run('embedding', { x: { data: features, dims } })
  return embedding ? Float32Array.from(embedding.data) : null
}

export function createOnnxSpeakerGateEngine(runner: SpeakerModelRunner): SpeakerGateEngine {
  // Shared by all calls of this engine, so detectSpeech continues where the last block ended until
  // resetVad is called.
  const detector = new SileroVadDetector(runner)
  return {
    async resetVad() {
      detector.reset()
    },
    async detectSpeech(samples) {
      const flags: boolean[] = []
      for (const frame of wholeFrames(samples)) flags.push(await detector.push(frame))
      // One flag for each whole frame is the result here; the segments are taken and discarded.
      detector.takeSegments()
      return flags
    },
    embed: (samples) => computeSpeakerEmbedding(runner, samples),
  }
}

export interface SpeakerEnrollmentEngine {
  extractSpeech(samples: Float32Array): Promise<Float32Array>
  embed(samples: Float32Array): Promise<Float32Array | null>
}
export const createOnnxSpeakerEnrollmentEngine = (runner: SpeakerModelRunner): SpeakerEnrollmentEngine => ({
  extractSpeech: (samples) => extractSpeech(runner, samples),
  embed: (samples) => computeSpeakerEmbedding(runner, samples),
})

export type SpeakerEnrollmentResult =
  | { ok: true; embedding: Float32Array; selfScore: number; speechSec: number }
  | {
      ok: false
      reason: 'too_short' | 'no_embedding' | 'inconsistent'
      clipIndex?: number
      selfScore?: number
      speechSec?: number
    }

function normalize(vector: Float32Array): Float32Array {
  // A vector of zeros would divide by zero; with 1 instead it stays zeros and does not become NaN.
  const norm = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0)) || 1
  return vector.map((value) => value / norm)
}

/** From recordings of one voice to what tells it from others; refused when they don't agree. */
export async function buildSpeakerEnrollment(
  engine: SpeakerEnrollmentEngine,
  clips: readonly Float32Array[],
): Promise<SpeakerEnrollmentResult> {
  const embeddings: Float32Array[] = []
  let speechSec = 0
  for (const [clipIndex, clip] of clips.entries()) {
    const speech = await engine.extractSpeech(clip)
    const clipSec = speech.length / SPEAKER_GATE_SAMPLE_RATE
    speechSec += clipSec
    // Measured on the speech and not on the recording: a clip of ten seconds with 1.5 seconds of
    // speech is refused, and `speechSec` then tells of this clip alone.
    if (clipSec < SPEAKER_ENROLLMENT_MIN_CLIP_SPEECH_SEC)
      return { ok: false, reason: 'too_short', clipIndex, speechSec: clipSec }
    const embedding = await engine.embed(speech)
    // The first embedding is compared with its own length and sets the length for those after it.
    const isSound =
      embedding?.every(Number.isFinite) &&
      embedding.some((value) => value !== 0) &&
      embedding.length === (embeddings[0] ?? embedding).length
    if (!isSound) return { ok: false, reason: 'no_embedding', clipIndex }
    // Brought to length 1, so that each clip weighs the same in the sum, however large the model's
    // values are.
    embeddings.push(normalize(embedding as Float32Array))
  }
  const [first] = embeddings
  if (!first) return { ok: false, reason: 'too_short', speechSec }
  const sum = first.map((_, at) => embeddings.reduce((total, one) => total + (one[at] as number), 0))
  // Each clip is compared with the sum of the others. Left in the sum, it would partly be compared
  // with itself and score too high.
  const scores = embeddings.map((one) =>
    cosineSimilarity(
      one,
      sum.map((value, at) => value - (one[at] as number)),
    ),
  )
  // The weakest clip decides: scores of 0.82, 0.79 and 0.55 give 0.55, which is below 0.6, and
  // clipIndex 2 names the clip to blame. The 1 caps a score that rounding has pushed above it.
  const selfScore = Math.min(1, ...scores)
  if (selfScore < SPEAKER_ENROLLMENT_MIN_SELF_SCORE)
    return { ok: false, reason: 'inconsistent', clipIndex: scores.indexOf(selfScore), selfScore, speechSec }
  return { ok: true, embedding: normalize(sum), selfScore, speechSec }
}
