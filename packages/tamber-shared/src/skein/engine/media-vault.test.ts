/*
 * Runs a photo of two pieces through the engine's media commands, from upload to reading, and then
 * checks that changed pieces, changed headers, a foreign recipient and a foreign binding are
 * refused.
 */
import { expect, test } from 'vitest'
import { MEDIA_PLAINTEXT_CHUNK_BYTES as CHUNK } from '../../skein.ts'
import { toBase64Url } from '../encodings.ts'
import { createSkeinEngine } from './skein-engine.ts'

const engineOf = (deviceId: string) => {
  // Padding gives exactly 32 ASCII bytes, the length a seed must have: 'phone' gets 27 dashes.
  // Different names therefore give different keys, and the same name gives the same ones in each
  // run.
  const seed = toBase64Url(new TextEncoder().encode(deviceId.padEnd(32, '-')))
  return createSkeinEngine({ seed, context: 'home', deviceId, udp: false })
}

test('a photo opens piece by piece for its recipient, and not when anything was changed', async () => {
  const [phone, desk, other] = await Promise.all(['phone', 'desk', 'other'].map(engineOf))
  const recipientKey = desk?.identity.transportKey as string
  // Five bytes more than a full piece, so that the second one is short and both lengths are
  // covered.
  const size = CHUNK + 5
  const photo = new Uint8Array(size).map((_, at) => at)
  const upload = await phone?.command({ op: 'mediaCreateUpload', recipientKey, size, binding: 'slot' })
  const { id = 0, header = new Uint8Array(), headerSha256 = '', encryptedSize } = upload ?? {}
  const encrypt = (start: number) =>
    phone?.command({ op: 'mediaEncrypt', id, data: photo.subarray(start, start + CHUNK) })
  const pieces = [(await encrypt(0)) as Uint8Array, (await encrypt(CHUNK)) as Uint8Array]
  expect(header.length + pieces.reduce((sum, { length }) => sum + length, 0)).toBe(encryptedSize)
  const { sha256 } = (await phone?.command({ op: 'mediaFinish', id })) ?? {}
  expect(sha256).toBe(Buffer.from(await crypto.subtle.digest('SHA-256', photo)).toString('hex'))

  const open = (engine: typeof desk, binding = 'slot', bytes = header) =>
    engine?.command({ op: 'mediaOpen', header: bytes, headerSha256, binding }).catch((error) => error.message)
  const session = await open(desk)
  expect(session).toMatchObject({ size, encryptedSize, binding: 'slot' })
  const read = (index: number, data = pieces[index] as Uint8Array) =>
    desk?.command({ op: 'mediaDecrypt', id: session.id, index, data }).catch((error) => error.message)
  // The last piece is read first, which shows that reading needs no order.
  expect(await read(1)).toEqual(photo.slice(CHUNK))
  expect(Buffer.compare(await read(0), photo.subarray(0, CHUNK))).toBe(0)
  const damaged = pieces[1]?.map((byte, at) => (at === 3 ? byte ^ 1 : byte))
  // One flipped bit fails, and so does an intact piece under the wrong index, since the index is
  // its nonce.
  expect([await read(1, damaged), await read(0, pieces[1])]).toEqual(Array(2).fill('INVALID_MEDIA_CHUNK'))
  // Byte 0 is the version and bytes 1 to 6 hold the size, so this alters the stated size alone.
  const larger = header.map((byte, at) => (at === 6 ? byte + 1 : byte))
  expect([await open(other), await open(desk, 'other slot'), await open(desk, 'slot', larger)]).toEqual(
    Array(3).fill('INVALID_MEDIA_HEADER'),
  )
})
