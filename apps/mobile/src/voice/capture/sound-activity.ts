/**
 * Tells sound from stillness at levels well below speech, for one chunk alone or along a whole
 * recording. For a recording, samples are gathered into buckets of about a millisecond, each
 * graded still, weak or strong, and a sliding window of the last 20 grades decides whether the
 * sound counts. The position it reports comes from the number of samples appended, not from a
 * clock.
 */
const WEAK_RMS = 32
const STRONG_RMS = 96
const WINDOW_MS = 20
const WEAK_DURATION_MS = 16
const STRONG_DURATION_MS = 6
const LOUD_SAMPLE = 128

/**
 * A DataView reads at odd offsets too, and the byte order is given at each read.
 */
const samplesOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength & ~1)

/** Whether a chunk holds any sound at all, also one that is much quieter than speech. */
export function hasPcmSound(bytes: Uint8Array): boolean {
  // Half a sample at the end means the chunk cannot be read as whole samples, so it is not taken
  // for silence.
  if (bytes.byteLength % 2 === 1) return true
  const samples = samplesOf(bytes)
  let energy = 0
  for (let at = 0; at < samples.byteLength; at += 2) {
    const sample = samples.getInt16(at, true)
    if (Math.abs(sample) >= LOUD_SAMPLE) return true
    energy += sample * sample
  }
  // Without the first test an empty chunk would pass, as 0 >= 0.
  return energy > 0 && energy >= (samples.byteLength / 2) * WEAK_RMS ** 2
}

/** Follows a recording and tells where sound last ended. A single crackle is none, once it is over. */
export class StopSoundActivity {
  private readonly sampleRate: number
  private readonly samplesPerMs: number
  private samples = 0
  private bucketSamples = 0
  private energy = 0
  private acceptedEndMs = 0
  private candidateEndMs = 0
  /** How loud each of the last milliseconds was: 0 still, 1 weak, 2 strong. */
  private readonly window = new Uint8Array(WINDOW_MS)
  private cursor = 0
  private weakCount = 0
  private strongCount = 0

  constructor(sampleRate: number) {
    this.sampleRate = sampleRate
    // At 44,100 Hz a bucket holds 44 samples, a little under a millisecond; the time does not
    // drift, since it is reckoned from the sample count.
    this.samplesPerMs = Math.max(1, Math.round(sampleRate / 1_000))
  }

  reset(): void {
    this.samples = this.bucketSamples = this.energy = this.acceptedEndMs = this.candidateEndMs = 0
    this.cursor = this.weakCount = this.strongCount = 0
    this.window.fill(0)
  }

  private get now(): number {
    return (this.samples * 1_000) / this.sampleRate
  }

  append(bytes: Uint8Array): void {
    const samples = samplesOf(bytes)
    for (let at = 0; at < samples.byteLength; at += 2) {
      this.energy += samples.getInt16(at, true) ** 2
      this.samples += 1
      this.bucketSamples += 1
      if (this.bucketSamples >= this.samplesPerMs) this.closeBucket()
    }
  }

  private closeBucket(): void {
    const mean = this.energy / this.bucketSamples
    const level = mean >= STRONG_RMS ** 2 ? 2 : mean >= WEAK_RMS ** 2 ? 1 : 0
    const replaced = this.window[this.cursor] as number
    this.window[this.cursor] = level
    this.cursor = (this.cursor + 1) % WINDOW_MS
    // The cursor stood on the oldest grade, so the counts change by the new one less the one it
    // replaces. Strong grades count as weak too.
    this.weakCount += Number(level >= 1) - Number(replaced >= 1)
    this.strongCount += Number(level === 2) - Number(replaced === 2)
    if (level > 0) {
      this.candidateEndMs = this.now
      // Sound is accepted with 16 of the last 20 grades at least weak, or 6 of them strong.
      if (this.weakCount >= WEAK_DURATION_MS || this.strongCount >= STRONG_DURATION_MS) this.acceptedEndMs = this.now
    }
    this.bucketSamples = this.energy = 0
  }

  /** In milliseconds from the start; 0 when there was none. */
  get lastSoundEndMs(): number {
    // Sound in the unfinished bucket reaches up to now; the 1 keeps an empty bucket from passing.
    if (this.energy >= WEAK_RMS ** 2 * Math.max(1, this.bucketSamples)) return this.now
    // After a strong crackle of 3 ms that ends at 500, the answer is 500 until 520 and then falls
    // back to the last accepted end.
    const isRecent = this.candidateEndMs > 0 && this.now - this.candidateEndMs < WINDOW_MS
    return isRecent ? Math.max(this.acceptedEndMs, this.candidateEndMs) : this.acceptedEndMs
  }
}
