export const SAMPLE_RATE = 48_000
const LASTS_MS = 1_500
const MAX_TONES = 12

interface Tone {
  frequency: number
  endsAt: number
  played: number
}

/** What the computer plays. Somebody far away hears it also while it is silent at the desk. */
export class Speaker {
  isMuted = false
  private tones: Tone[] = []

  ring(frequency: number): void {
    this.tones = [...this.tones.slice(1 - MAX_TONES), { frequency, endsAt: performance.now() + LASTS_MS, played: 0 }]
  }

  /** The next samples of what sounds now. */
  next(count: number): Int16Array {
    this.tones = this.tones.filter(({ endsAt }) => endsAt > performance.now())
    const samples = new Int16Array(count)
    for (const tone of this.tones)
      for (let at = 0; at < count; at++) {
        const seconds = tone.played++ / SAMPLE_RATE
        const level = 6_000 * Math.exp(-3 * seconds)
        const sum = (samples[at] as number) + level * Math.sin(2 * Math.PI * tone.frequency * seconds)
        samples[at] = Math.max(-32_768, Math.min(32_767, sum))
      }
    return samples
  }
}
