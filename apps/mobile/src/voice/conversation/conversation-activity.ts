/**
 * Measures the loudness of each chunk against a threshold drawn from the room's noise, and turns
 * that into the start and end of speech. Time is counted in audio pushed, so chunks must come in
 * order.
 */
const FIRST_NOISE = 80
const ATTACK_MS = 180
const RELEASE_MS = 900

export interface ActivityResult {
  /** 0 to 1, for a picture of the voice. */
  level: number
  started: boolean
  ended: boolean
  active: boolean
  sound: boolean
  rms: number
  threshold: number
  noiseFloor: number
}

/** Hears when somebody begins and ends to speak, above the noise of the room. */
export class ConversationActivity {
  private noise = FIRST_NOISE
  private attackMs = 0
  private silenceMs = 0
  private active = false

  push(pcm: Uint8Array, sampleRate = 16_000): ActivityResult {
    const samples = new DataView(pcm.buffer, pcm.byteOffset, pcm.byteLength & ~1)
    const count = samples.byteLength / 2
    let energy = 0
    for (let at = 0; at < samples.byteLength; at += 2) energy += samples.getInt16(at, true) ** 2
    const rms = Math.sqrt(energy / Math.max(1, count))
    const durationMs = (count / sampleRate) * 1_000
    const noiseFloor = this.noise
    // Starting takes more than going on: with a noise of 80 the threshold is 320 before speech and
    // 180 during it, so softer syllables do not end it.
    const threshold = this.active ? Math.max(180, noiseFloor * 2) : Math.max(320, noiseFloor * 3.5)
    const sound = rms > threshold
    // Noise is learned outside speech alone, slowly and from at most 250.
    if (!this.active && !sound) this.noise = noiseFloor * 0.98 + Math.min(rms, 250) * 0.02
    this.attackMs = sound ? this.attackMs + durationMs : 0
    this.silenceMs = sound ? 0 : this.silenceMs + durationMs
    const started = !this.active && this.attackMs >= ATTACK_MS
    const ended = this.active && this.silenceMs >= RELEASE_MS
    // Both cannot be true at once, so an end sets this to false.
    if (started || ended) this.active = started
    const { active } = this
    return { level: Math.min(1, rms / 5_000), started, ended, active, sound, rms, threshold, noiseFloor }
  }
}
