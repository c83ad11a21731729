import { waveFile } from './wave-file.ts'

const RATE = 8_000

/** A bird that calls three times, as a WAV file. */
export function birdCall(seconds = 3): Buffer {
  const samples = Buffer.alloc(seconds * RATE * 2)
  for (let at = 0; at < seconds * RATE; at++) {
    const time = at / RATE
    const call = time % 1 < 0.4 ? Math.sin((time % 1) * Math.PI * 2.5) : 0
    const tone = Math.sin(2 * Math.PI * (900 + 500 * Math.sin(time * 9)) * time)
    samples.writeInt16LE(Math.round(tone * call * 9_000), at * 2)
  }
  return waveFile(samples, RATE)
}
