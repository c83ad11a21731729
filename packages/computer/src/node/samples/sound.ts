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
  const header = Buffer.alloc(44)
  header.write('RIFF', 0)
  header.writeUInt32LE(36 + samples.length, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(1, 22)
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 2, 28)
  header.writeUInt16LE(2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(samples.length, 40)
  return Buffer.concat([header, samples])
}
