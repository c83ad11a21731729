/*
 * Measures a silence of the recognition on two scales: the wall time since its last signal, and
 * the audio that was handed over since then. A stall needs both to be long, so a speaker who
 * pauses to think doesn't raise one. Each signal sets both back to zero.
 */
import type { Clock } from '@/lib/clock'

const STALL_VOICED_MS = 2_000
const STALL_WALL_MS = 4_000

/** How long the recognition has been silent, and how much somebody has said meanwhile. */
export class AsrLiveness {
  private readonly clock: Clock
  private signalAt = 0
  private audioMs = 0
  private voicedAudioMs = 0
  private hasWarned = false
  private everSawSignal = false

  constructor(clock: Clock) {
    this.clock = clock
  }

  begin(): void {
    this.everSawSignal = false
    this.noteSignal()
  }
  noteSignal(isText = false): void {
    this.signalAt = this.clock.monotonic()
    this.audioMs = this.voicedAudioMs = 0
    this.hasWarned = false
    // Stays true until begin(), which clears it and then signals without text.
    this.everSawSignal ||= isText
  }
  noteAudio(durationMs: number, isVoiced: boolean): void {
    this.audioMs += durationMs
    if (isVoiced) this.voicedAudioMs += durationMs
  }

  figures(round: (ms: number) => number = (ms) => ms) {
    return {
      audioMsSinceLastSignal: round(this.audioMs),
      voicedAudioMsSinceLastSignal: round(this.voicedAudioMs),
      wallMsSinceLastSignal: round(this.clock.monotonic() - this.signalAt),
      everSawSignal: this.everSawSignal,
    }
  }

  /** True once for each silence that is too long. */
  takeStall(): boolean {
    // After 5 s of wall time with 1.9 s of voice there is no stall; at 2 s of voice there is.
    const isLong = this.clock.monotonic() - this.signalAt >= STALL_WALL_MS
    if (this.hasWarned || !isLong || this.voicedAudioMs < STALL_VOICED_MS) return false
    this.hasWarned = true
    return true
  }
}
