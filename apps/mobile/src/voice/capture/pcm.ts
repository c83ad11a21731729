/** As loud as speech; quieter is silence. */
const VOICE_RMS = 300

/**
 * Int16Array needs an even byte offset, so a view that starts at an odd one is copied first. An
 * odd byte at the end is left out.
 */
const samplesOf = (bytes: Uint8Array): Int16Array =>
  bytes.byteOffset % 2 === 0
    ? new Int16Array(bytes.buffer, bytes.byteOffset, bytes.byteLength >> 1)
    : new Int16Array(bytes.slice().buffer, 0, bytes.byteLength >> 1)

/** Whether the chunk as a whole is as loud as somebody who speaks. */
export function isVoiced(bytes: Uint8Array): boolean {
  const samples = samplesOf(bytes)
  // Without samples the mean would be 0 / 0.
  if (samples.length === 0) return false
  let energy = 0
  for (let at = 0; at < samples.length; at++) energy += (samples[at] as number) ** 2
  return Math.sqrt(energy / samples.length) >= VOICE_RMS
}

/** How long it is still before and after the voice in a chunk; null when nobody speaks in it. */
export function silenceAround(bytes: Uint8Array, durationMs: number): { beforeMs: number; afterMs: number } | null {
  // Pieces of about 10 ms: 1,600 bytes of 50 ms give 5 pieces of 320 bytes. With voice in pieces 1
  // and 2, 10 ms are still before it and 20 ms after.
  const pieces = Math.max(1, Math.round(durationMs / 10))
  // Rounded up to whole samples, so the pieces cover the chunk; the last may be short or empty,
  // and an empty one is not voiced.
  const size = Math.ceil(bytes.byteLength / 2 / pieces) * 2
  let first = -1
  let last = -1
  for (let at = 0; at < pieces; at++) {
    if (!isVoiced(bytes.subarray(at * size, (at + 1) * size))) continue
    if (first < 0) first = at
    last = at
  }
  if (first < 0) return null
  const pieceMs = durationMs / pieces
  return { beforeMs: first * pieceMs, afterMs: (pieces - 1 - last) * pieceMs }
}

/**
 * For one channel of 16-bit samples: 3,200 bytes at 16,000 Hz are 100 ms.
 */
export const pcmDurationMs = (byteLength: number, sampleRate: number): number => (byteLength / 2 / sampleRate) * 1_000

/** Where the conversion stands between two buffers, so that they join without a seam. */
export interface ResamplerState {
  sourceSampleRate: number
  sourceChannels: number
  targetSampleRate: number
  sourceFramesConsumed: number
  outputFramesProduced: number
}

export const createResamplerState = (): ResamplerState => ({
  ...{ sourceSampleRate: 0, sourceChannels: 0, targetSampleRate: 0 },
  ...{ sourceFramesConsumed: 0, outputFramesProduced: 0 },
})

const checked = (name: string, value: number, isGood: boolean) => {
  if (!isGood) throw new RangeError(`Invalid ${name}: ${value}`)
}

/** One channel of 16-bit samples at the target rate. */
export function toMonoPcm16(
  bytes: Uint8Array,
  sourceRate: number,
  channels: number,
  targetRate: number,
  state: ResamplerState,
): Uint8Array {
  checked('source sample rate', sourceRate, Number.isFinite(sourceRate) && sourceRate > 0)
  checked('source channel count', channels, Number.isInteger(channels) && channels > 0)
  checked('target sample rate', targetRate, Number.isFinite(targetRate) && targetRate > 0)
  // Another format starts the count anew, in the caller's own object, so the next buffer finds it
  // there.
  if (
    state.sourceSampleRate !== sourceRate ||
    state.sourceChannels !== channels ||
    state.targetSampleRate !== targetRate
  )
    Object.assign(state, createResamplerState(), {
      ...{ sourceSampleRate: sourceRate, sourceChannels: channels, targetSampleRate: targetRate },
    })
  const frames = Math.floor(bytes.byteLength / (channels * 2))
  if (frames === 0) return new Uint8Array()
  const before = state.sourceFramesConsumed
  const after = before + frames
  // From 48,000 to 16,000 Hz, 100 frames give 34 samples in all and 200 give 67, so the second
  // buffer adds 33. Counting from the start keeps rounding errors from adding up.
  const produced = Math.ceil((after * targetRate) / sourceRate)
  const first = state.outputFramesProduced
  state.sourceFramesConsumed = after
  state.outputFramesProduced = produced
  // This result shares memory with the input; the other path returns new memory.
  if (channels === 1 && sourceRate === targetRate) return bytes.subarray(0, frames * 2)
  const source = samplesOf(bytes)
  const output = new Int16Array(produced - first)
  for (let at = 0; at < output.length; at++) {
    // Position within this buffer: in the example sample 34 belongs to source frame 102, which is
    // frame 2 here.
    const frame = Math.floor(((first + at) * sourceRate) / targetRate) - before
    if (frame < 0 || frame >= frames) throw new RangeError(`Invalid realtime audio resampling phase: ${frame}`)
    let sum = 0
    for (let channel = 0; channel < channels; channel++) sum += source[frame * channels + channel] as number
    // The mean of the channels, rounded and kept within 16 bits.
    output[at] = Math.max(-32_768, Math.min(32_767, Math.floor(sum / channels + 0.5)))
  }
  return new Uint8Array(output.buffer)
}
