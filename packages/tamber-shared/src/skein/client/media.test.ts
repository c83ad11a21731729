/*
 * Runs uploads and reads against a test service with several devices, and changes stored bytes or
 * single answers to see which error comes out. The first test follows a photo from one device to
 * another; the second makes uploads fail and looks at what is left behind.
 */
import { expect, test } from 'vitest'
import { MEDIA_ENCRYPTED_HEADER_BYTES, MEDIA_PLAINTEXT_CHUNK_BYTES } from '../../skein.ts'
import { openNativeMediaReader, readNativeMedia } from './media-reader.ts'
import { type MediaSource, uploadNativeMedia } from './media-upload.ts'
import { createTestService } from './testing/test-service.ts'

const sourceOf = (bytes: Uint8Array): MediaSource => ({
  size: bytes.length,
  read: async (position, length) => bytes.slice(position, position + length),
})
/**
 * Two full pieces and a short third. The values repeat every 251 bytes, so bytes taken from a
 * neighbouring place don't match.
 */
const photo = new Uint8Array(2 * MEDIA_PLAINTEXT_CHUNK_BYTES + 1_000).map((_, at) => at % 251)

test('a photo arrives whole, in any part of it, at nobody but the one it is for', async () => {
  const service = createTestService()
  const [phone, computer, other] = await Promise.all(['phone', 'computer', 'other'].map(service.addDevice))
  if (!phone || !computer || !other) throw new Error('No devices')
  const { id, headerSha256 } = await uploadNativeMedia(phone.client, phone.engine, computer.recipient, sourceOf(photo))
  const stored = service.objects.get(id) as number[]
  expect(Buffer.from(stored).includes(Buffer.from(photo.slice(0, 16)))).toBe(false)

  // Opens a new reader each time, so no cached piece can hide the changes made to the stored bytes
  // further down.
  const read = async (start: number, end: number) => {
    const bytes = new Uint8Array(end - start + 1)
    const sink = (piece: Uint8Array, offset: number) => bytes.set(piece, offset)
    await readNativeMedia(computer.client, computer.engine, id, headerSha256, sink, { start, end })
    return bytes
  }
  const border = MEDIA_PLAINTEXT_CHUNK_BYTES
  // The whole photo, four bytes across the first border between pieces, and the last byte alone.
  for (const [start, end] of [
    [0, photo.length - 1],
    [border - 2, border + 1],
    [photo.length - 1, photo.length - 1],
  ] as const)
    expect(Buffer.from(await read(start, end)).equals(photo.slice(start, end + 1))).toBe(true)

  await expect(openNativeMediaReader(other.client, other.engine, id, headerSha256)).rejects.toThrow(
    'INVALID_MEDIA_HEADER',
  )
  // Five bytes into the first sealed piece: the header stays intact, so opening succeeds and
  // decryption fails.
  const altered = MEDIA_ENCRYPTED_HEADER_BYTES + 5
  stored[altered] = (stored[altered] as number) ^ 1
  await expect(read(0, 10)).rejects.toThrow('INVALID_MEDIA_CHUNK')
  // An answer with status 200 isn't accepted as the range that was asked for, and already fails
  // for the header.
  service.next = () => new Response(new Uint8Array(128), { status: 200 })
  await expect(read(0, 10)).rejects.toThrow('INVALID_MEDIA_RANGE')
})

test('an upload that fails leaves nothing at the service', async () => {
  const service = createTestService()
  const [phone, computer] = [await service.addDevice('phone'), await service.addDevice('computer')]
  const upload = (source: MediaSource) => uploadNativeMedia(phone.client, phone.engine, computer.recipient, source)
  // Claims one byte more than it can give, so the third piece comes with 999 bytes in place of
  // 1000.
  const shrunk = { size: photo.length, read: sourceOf(photo.slice(0, -1)).read }
  await expect(upload(shrunk)).rejects.toThrow('MEDIA_SOURCE_CHANGED')
  const lying: MediaSource = {
    size: photo.length,
    async read(position, length) {
      // Set from the second piece on, so a later request is told that 1 byte was received, far
      // below the real offset.
      if (position > 0) service.next = () => Response.json({ received: 1 })
      return photo.slice(position, position + length)
    },
  }
  await expect(upload(lying)).rejects.toThrow('MEDIA_OFFSET_MISMATCH')
  expect(service.objects.size).toBe(0)
  // An empty file is still a valid object, made of its header alone.
  await upload(sourceOf(new Uint8Array()))
  expect([...service.objects.values()].map(({ length }) => length)).toEqual([MEDIA_ENCRYPTED_HEADER_BYTES])
})
