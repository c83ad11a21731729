/*
 * Compares the decoder with Node's gzip over several texts and levels, and checks that oversized,
 * falsified and damaged input throws.
 */
import { gzipSync } from 'node:zlib'
import { expect, test } from 'vitest'
import { decodeGzipBase64TextBounded } from './gunzip-worklet'

const pack = (text: string, level?: number) => gzipSync(text, { level }).toString('base64')
/**
 * A fixed seed gives the same text in each run. The codes stay between 32 and 20031, below the
 * surrogates, so each is a valid character by itself.
 */
const noise = (length: number) => {
  let seed = 7
  const next = () => {
    seed = (seed * 48_271) % 2_147_483_647
    return String.fromCodePoint(32 + (seed % 20_000))
  }
  return Array.from({ length }, next).join('')
}

test.each([
  ['nothing', ''],
  ['one letter', 'a'],
  ['repetition', 'session-list '.repeat(20_000)],
  ['every script', 'aé漢字😀\u{10ffff}'.repeat(3000)],
  ['noise', noise(60_000)],
])('unpacks %s at every level of compression', (_, text) => {
  // Level 0 stores the bytes uncompressed, which takes the decoder through its stored blocks.
  for (const level of [0, 1, 6, 9])
    expect(decodeGzipBase64TextBounded(pack(text, level), 1_000_000) === text).toBe(true)
})

test('a small packet that would fill the memory is refused before it does', () => {
  const bomb = pack('0'.repeat(5_000_000))
  expect(() => decodeGzipBase64TextBounded(bomb, 1_000_000)).toThrow(RangeError)
  // The last four bytes announce the size. With 100 there the limit is passed, and the error comes
  // from unpacking itself.
  const liar = Buffer.from(bomb, 'base64')
  liar.writeUInt32LE(100, liar.length - 4)
  expect(() => decodeGzipBase64TextBounded(liar.toString('base64'), 1_000_000)).toThrow('gzip size mismatch')
})

test('damaged input fails instead of giving half a text', () => {
  const bytes = gzipSync(noise(5000))
  // The cut leaves arbitrary bytes where the size is read, so no particular message is expected.
  expect(() => decodeGzipBase64TextBounded(bytes.subarray(0, 3000).toString('base64'), 1_000_000)).toThrow()
  expect(() => decodeGzipBase64TextBounded('bm90IGd6aXA=', 1_000_000)).toThrow('not gzip')
  expect(() => decodeGzipBase64TextBounded('%%%%', 1_000_000)).toThrow('invalid base64')
})
