/*
 * Sends a message with three attachments through a started computer, then checks what the stored
 * message points to and that the files can be fetched from the computer itself.
 */
import { createHash } from 'node:crypto'
import { buildLegacyAttachmentOssRef } from 'tamber-shared/attachments'
import { HOST } from 'tamber-shared/channels'
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { startComputer } from '../testing/test-phone.ts'

const bytes = Buffer.from('Water the fern first.\n')
const sha256 = createHash('sha256').update(bytes).digest('hex')
const referenceTo = (originalName: string, digest = sha256) =>
  buildLegacyAttachmentOssRef({
    ...{ ossKey: 'upload', size: bytes.length, sha256: digest, mimeType: 'text/plain', originalName },
  })

test('what came with a message stays on the computer, and every phone gets it from there', async () => {
  const uploads = new Map([['upload', bytes]])
  const { phone, end } = startComputer({
    objects: { put: async (name) => name, get: async (key) => uploads.get(key) ?? null },
  })
  await phone.open()
  const request = { agentKind: 'claude-code' }
  const { sessionId } = await phone.invoke<{ sessionId: string }>(HOST.createSession.channel, request)
  const photo = referenceTo('fern.png')
  // No upload has this digest, so the reference is expected to stay as it was sent.
  const damaged = referenceTo('damaged.txt', 'f'.repeat(64))
  const files = [photo, referenceTo('note.txt'), damaged].map((path) => ({ path, name: 'it', mimeType: 'text/plain' }))
  // The photo stands under images, so files holds the note at index 0 and the damaged one at index
  // 1.
  const persistedContent = JSON.stringify({ text: 'Look', images: [{ url: photo }], files: files.slice(1) })
  const message = { clientId: 'c1', text: 'Look', files, persistedContent }
  await phone.invoke(HOST.input.enqueue.channel, sessionId, message, {})
  // With the uploads gone, the fetches below can only be answered from the computer's own copy.
  uploads.clear()

  const rows = () => phone.invoke<MessageRow[]>('local-db:messages:list', sessionId, { limit: 50 })
  // The first row is polled because the reply arrives some time after the message is queued.
  await expect.poll(async () => (await rows())[0]?.content).toContain('begins with “Water the fern first.”')
  const { images, files: kept } = Object((await rows()).find(({ clientId }) => clientId === 'c1')?.content)
  expect([images[0].url, kept[1].path]).toEqual([`zephyn-media://blobs/${sha256}.png`, damaged])
  const inlineBase64 = bytes.toString('base64')
  // Both kinds of address are tried: the blob address of the photo and the path kept for the note.
  for (const url of [images[0].url, `zqt-file://open?path=${encodeURIComponent(kept[0].path)}`])
    expect(await phone.invoke('device-link:media:fetch', { url })).toMatchObject({ inlineBase64 })
  await end()
})
