/**
 * Adds up the energy, peak and length of 16-bit audio as chunks arrive, and turns the totals into
 * rounded decibels below full scale on request.
 */
const FULL_SCALE = 32_768
/**
 * Amplitudes under 1 count as 1, so silence gives -90 instead of minus infinity; 16384 gives -6.
 */
const decibels = (amplitude: number) => Math.round(20 * Math.log10(Math.max(1, amplitude) / FULL_SCALE))

/** How loud a recording was: tells a microphone that hears nothing from a service that understands nothing. */
export class MobileVoiceAudioLevels {
  private samples = 0
  private energy = 0
  private peak = 0
  private durationMs = 0

  append(pcm16: Uint8Array, sampleRate: number): void {
    // An odd last byte is left out, since reading half a sample would throw. The offset matters
    // when the chunk is a view into a larger buffer.
    const view = new DataView(pcm16.buffer, pcm16.byteOffset, pcm16.byteLength & ~1)
    for (let at = 0; at < view.byteLength; at += 2) {
      const sample = view.getInt16(at, true)
      this.energy += sample * sample
      this.peak = Math.max(this.peak, Math.abs(sample))
    }
    this.samples += view.byteLength / 2
    this.durationMs += (view.byteLength / 2 / sampleRate) * 1_000
  }

  summary(): { capturedAudioMs: number; rmsDbfs?: number; peakDbfs?: number } {
    const { samples, energy, peak, durationMs } = this
    // Without samples this is false, and spreading false adds no fields, so the levels are absent.
    const levels = samples > 0 && { rmsDbfs: decibels(Math.sqrt(energy / samples)), peakDbfs: decibels(peak) }
    return { capturedAudioMs: Math.round(durationMs), ...levels }
  }
}
