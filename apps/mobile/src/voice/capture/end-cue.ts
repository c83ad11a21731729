/*
 * Builds a short two-note sound in memory as a WAV file and plays it from a data URL. Each note is
 * a sine with a gliding pitch and a volume curve, added into one shared sample buffer, which then
 * gets its header. The finished URL is kept, so the calculation is done for the first playback
 * only.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import { playSound } from '@/platform/sound/play-sound'

export interface CueNote {
  fromFrequency: number
  toFrequency: number
  rampAt: number
  duration: number
  volume: number
  bodyVolume: number
  decayAt: number
  attack: number
  delay?: number
}

export const MOBILE_VOICE_INTERACTION_NOTE: CueNote = {
  ...{ fromFrequency: 880, toFrequency: 987.77, rampAt: 0.032 },
  ...{ duration: 0.11, volume: 0.18, bodyVolume: 0.065, decayAt: 0.04, attack: 0.008 },
}
const THREE_SEMITONES_LOWER = 0.8408964152537146
/**
 * The second note starts at 0.14 s, after the first has ended at 0.11 s, and runs from about 740
 * Hz. With the tail, the file lasts 0.275 s.
 */
export const MOBILE_VOICE_END_CUES: readonly CueNote[] = [
  MOBILE_VOICE_INTERACTION_NOTE,
  {
    ...MOBILE_VOICE_INTERACTION_NOTE,
    fromFrequency: MOBILE_VOICE_INTERACTION_NOTE.fromFrequency * THREE_SEMITONES_LOWER,
    toFrequency: MOBILE_VOICE_INTERACTION_NOTE.toFrequency * THREE_SEMITONES_LOWER,
    delay: 0.14,
  },
]

const RATE = 44_100
/**
 * The volume glides by ratio, which cannot start from or reach 0, so this small value takes its
 * place.
 */
const FLOOR = 0.0001
const TAIL_SECONDS = 0.025

/**
 * Rises to `volume`, falls to `bodyVolume`, then fades out. Equal times change the gain by equal
 * factors: halfway from 0.18 to 0.065 it is about 0.108. Shares are held between 0 and 1, so times
 * past the end stay at the floor.
 */
export function mobileVoiceCueGain(note: CueNote, t: number): number {
  const { attack, decayAt, duration, volume, bodyVolume } = note
  const glide = (from: number, to: number, share: number) => from * (to / from) ** Math.max(0, Math.min(1, share))
  if (t < attack) return glide(FLOOR, volume, t / attack)
  if (t < decayAt) return glide(volume, bodyVolume, (t - attack) / (decayAt - attack))
  return glide(bodyVolume, FLOOR, (t - decayAt) / (duration - decayAt))
}

function mix(samples: Int16Array, note: CueNote): void {
  const start = Math.max(0, Math.floor((note.delay ?? 0) * RATE))
  const count = Math.max(1, Math.floor(note.duration * RATE))
  const glide = Math.max(1, Math.floor(note.rampAt * RATE))
  let phase = 0
  for (let at = 0; at < count && start + at < samples.length; at++) {
    const frequency = note.fromFrequency * (note.toFrequency / note.fromFrequency) ** Math.min(1, at / glide)
    // The phase is summed step by step because the pitch changes; multiplying the current
    // frequency by the time would bend the wave wrongly.
    phase += (2 * Math.PI * frequency) / RATE
    const value = Math.round(Math.sin(phase) * mobileVoiceCueGain(note, at / RATE) * 32_767)
    // Adds to what is there, so overlapping notes mix. Without the limits, a sum too large for 16
    // bits would wrap round and crackle.
    samples[start + at] = Math.max(-32_768, Math.min(32_767, (samples[start + at] as number) + value))
  }
}

export function cueFile(notes: readonly CueNote[]): Uint8Array {
  const seconds = Math.max(...notes.map(({ delay = 0, duration }) => delay + duration)) + TAIL_SECONDS
  const samples = new Int16Array(Math.max(1, Math.ceil(seconds * RATE)))
  for (const note of notes) mix(samples, note)
  const file = new Uint8Array(44 + samples.byteLength)
  const view = new DataView(file.buffer)
  const name = (at: number, text: string) => file.set(new TextEncoder().encode(text), at)
  name(0, 'RIFF')
  // Counts everything after the first eight bytes: 36 of header and the samples. The `true` in
  // these calls selects little-endian, which WAV requires.
  view.setUint32(4, 36 + samples.byteLength, true)
  name(8, 'WAVEfmt ')
  view.setUint32(16, 16, true)
  view.setUint16(20, 1, true)
  view.setUint16(22, 1, true)
  view.setUint32(24, RATE, true)
  // Bytes per second: one channel with two bytes for each sample.
  view.setUint32(28, RATE * 2, true)
  view.setUint16(32, 2, true)
  view.setUint16(34, 16, true)
  name(36, 'data')
  view.setUint32(40, samples.byteLength, true)
  file.set(new Uint8Array(samples.buffer), 44)
  return file
}

let cue: string | undefined
/** Tells that nobody listens any more. */
export function playMobileVoiceInputEndCue(): void {
  cue ??= `data:audio/wav;base64,${encodeBase64(cueFile(MOBILE_VOICE_END_CUES))}`
  playSound(cue)
}
