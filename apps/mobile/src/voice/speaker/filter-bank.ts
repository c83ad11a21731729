/** Loudness by pitch, as the speaker model hears it: 25 ms of sound every 10 ms, on 80 bands of the mel scale. */
export const KALDI_FBANK_DIM = 80
const SIZE = 512
const SHIFT = 160
const WINDOW = 400
const RATE = 16_000

const mel = (hertz: number) => 1_127 * Math.log(1 + hertz / 700)
const WEIGHTS = Float64Array.from(
  { length: WINDOW },
  (_, at) => (0.5 - 0.5 * Math.cos((2 * Math.PI * at) / (WINDOW - 1))) ** 0.85,
)
const low = mel(20)
const step = (mel(8_000) - low) / (KALDI_FBANK_DIM + 1)
/** For each band, the frequencies that it hears and how well. */
const BANDS = Array.from({ length: KALDI_FBANK_DIM }, (_, band) =>
  Array.from({ length: SIZE / 2 + 1 }, (_, bin) => {
    const pitch = mel((bin * RATE) / SIZE)
    const weight = Math.min((pitch - (low + band * step)) / step, (low + (band + 2) * step - pitch) / step)
    return { bin, weight }
  }).filter(({ weight }) => weight > 0),
)

const COSINES = Float64Array.from({ length: SIZE / 2 }, (_, at) => Math.cos((-2 * Math.PI * at) / SIZE))
const SINES = Float64Array.from({ length: SIZE / 2 }, (_, at) => Math.sin((-2 * Math.PI * at) / SIZE))

/** In place, of SIZE values: for each word some hundred times, while the screen is being drawn. */
function fourier(real: Float64Array, imaginary: Float64Array): void {
  const { length } = real
  for (let at = 1, other = 0; at < length; at++) {
    let bit = length >> 1
    for (; other & bit; bit >>= 1) other ^= bit
    other ^= bit
    if (at >= other) continue
    ;[real[at], real[other]] = [real[other] as number, real[at] as number]
    ;[imaginary[at], imaginary[other]] = [imaginary[other] as number, imaginary[at] as number]
  }
  for (let size = 2; size <= length; size <<= 1) {
    const half = size >> 1
    for (let turn = 0; turn < half; turn++) {
      const cosine = COSINES[(turn * SIZE) / size] as number
      const sine = SINES[(turn * SIZE) / size] as number
      for (let at = turn; at < length; at += size) {
        const [r, i] = [real[at + half] as number, imaginary[at + half] as number]
        const turnedReal = r * cosine - i * sine
        const turnedImaginary = r * sine + i * cosine
        real[at + half] = (real[at] as number) - turnedReal
        imaginary[at + half] = (imaginary[at] as number) - turnedImaginary
        real[at] = (real[at] as number) + turnedReal
        imaginary[at] = (imaginary[at] as number) + turnedImaginary
      }
    }
  }
}

/** Frame after frame, each with its 80 values. */
export function computeKaldiFbank(samples: Float32Array): Float32Array {
  const frames = Math.max(0, Math.floor((samples.length - WINDOW) / SHIFT) + 1)
  const features = new Float32Array(frames * KALDI_FBANK_DIM)
  for (let frame = 0; frame < frames; frame++) {
    const real = new Float64Array(SIZE)
    for (let at = 0; at < WINDOW; at++) real[at] = (samples[frame * SHIFT + at] as number) * 32_768
    const mean = real.reduce((sum, value) => sum + value, 0) / WINDOW
    for (let at = 0; at < WINDOW; at++) real[at] = (real[at] as number) - mean
    for (let at = WINDOW - 1; at > 0; at--) real[at] = (real[at] as number) - 0.97 * (real[at - 1] as number)
    for (let at = 0; at < WINDOW; at++) real[at] = (real[at] as number) * (WEIGHTS[at] as number)
    const imaginary = new Float64Array(SIZE)
    fourier(real, imaginary)
    for (const [band, bins] of BANDS.entries()) {
      let energy = 0
      for (const { bin, weight } of bins)
        energy += weight * ((real[bin] as number) ** 2 + (imaginary[bin] as number) ** 2)
      features[frame * KALDI_FBANK_DIM + band] = Math.log(Math.max(energy, 1e-7))
    }
  }
  return features
}

/** So much quieter than the loudest moment, as a natural logarithm of energy, is a pause. */
const PAUSE = 5

/** Without the pauses: they tell of the room, not of who speaks. */
export function dropPauses(features: Float32Array): Float32Array {
  const frames = Array.from({ length: features.length / KALDI_FBANK_DIM }, (_, frame) =>
    features.subarray(frame * KALDI_FBANK_DIM, (frame + 1) * KALDI_FBANK_DIM),
  )
  const loudness = frames.map((frame) => Math.log(frame.reduce((sum, value) => sum + Math.exp(value), 0)))
  const limit = Math.max(...loudness) - PAUSE
  const spoken = frames.filter((_, at) => (loudness[at] as number) >= limit)
  const kept = new Float32Array(spoken.length * KALDI_FBANK_DIM)
  for (const [at, frame] of spoken.entries()) kept.set(frame, at * KALDI_FBANK_DIM)
  return kept
}

/** What microphone and room add to everything goes. */
export function subtractFbankMean(features: Float32Array): void {
  const frames = features.length / KALDI_FBANK_DIM
  for (let band = 0; band < KALDI_FBANK_DIM; band++) {
    let sum = 0
    for (let at = band; at < features.length; at += KALDI_FBANK_DIM) sum += features[at] as number
    for (let at = band; at < features.length; at += KALDI_FBANK_DIM)
      features[at] = (features[at] as number) - sum / frames
  }
}
