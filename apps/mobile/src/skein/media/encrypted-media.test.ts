/*
 * Sends a photo from the phone to a computer over a lossy test network, attaches it to a message,
 * then fetches it back and compares the bytes. The second half uses the key and receipt of the
 * first, and checks which media requests are refused.
 */
import { randomBytes } from 'node:crypto'
import { buildLegacyAttachmentOssRef } from 'tamber-shared/attachments'
import { HOST } from 'tamber-shared/channels'
import { expect, test, vi } from 'vitest'
import { joinNetwork } from '@/device-link/provider/testing/join-network'
import { files } from '@/platform/files/files'
import { tryUploadEncryptedMobileMedia } from '../encrypted-media'
import { assertMobileLegacyMediaAllowed } from '../plain-media'
import { mobileSkeinMediaRequest } from './media-requests'

/**
 * 20 × 1024 × 1024 bytes, which is the 20480 KB that the computer's reply must name.
 */
const PHOTO_BYTES = 20_971_520
const MEDIA = '/api/device-link/media'

test('a large photo goes to the computer and comes back whole, though a fifth of all datagrams is lost', async () => {
  vi.stubEnv('SANDBOX_AGENT_PACE', '0')
  const { baseUrl, computer, enrollment, runtime, steer } = await joinNetwork()
  const { invoke } = runtime.operations
  // Set before the upload, so the transfer itself has to make up for the losses.
  await steer('skein/lose', { share: 0.2 })
  const photo = randomBytes(PHOTO_BYTES)
  const file = { size: photo.length, contentType: 'image/png' }
  // The upload asks for the file piece by piece; `subarray` stops at the end of the photo.
  const read = async (position: number, length: number) => photo.subarray(position, position + length)
  const uploaded = await tryUploadEncryptedMobileMedia({ ...file, deviceId: computer, read })
  // Null would mean that the file may go plainly, which would leave the encrypted way untested.
  if (!uploaded) throw new Error('It went the plain way')

  const { key, sha256 } = uploaded
  const reference = { ossKey: key, size: photo.length, sha256, mimeType: 'image/png', originalName: 'fern.png' }
  const files_ = [{ path: buildLegacyAttachmentOssRef(reference), name: 'fern.png', mimeType: 'image/png' }]
  const { sessionId } = await invoke<{ sessionId: string }>(computer, HOST.createSession.channel, [
    { agentKind: 'claude-code' },
  ])
  await invoke(computer, HOST.input.enqueue.channel, [sessionId, { clientId: 'c1', text: 'Look', files: files_ }, {}])
  const rows = () => invoke(computer, 'local-db:messages:list', [sessionId, { limit: 50 }])
  // The reply is written some time after the message is queued, so the rows are read again until
  // it shows. The size in it proves that the whole photo arrived.
  await expect.poll(async () => JSON.stringify(await rows()), { timeout: 15_000 }).toContain('a picture of 20480 KB')

  const url = `zephyn-media://blobs/${sha256}.png`
  // The computer offers its own copy, named by its hash, under a new key; that key is the one the
  // phone reads with.
  const { ossKey } = await invoke<{ ossKey: string }>(computer, 'device-link:media:fetch', [{ url }])
  // Uses the fetched key unless another body is given; null stands for an unhandled request.
  const ask = async (path: string, method: string, body = { key: ossKey }) => {
    const answer = await mobileSkeinMediaRequest(path, { baseUrl, method, body, assertCurrent() {} }, enrollment)
    return answer.handled ? (answer.value as { getUrl: string; size: number }) : null
  }
  const receipt = await ask(`${MEDIA}/presign-get`, 'POST')
  expect(receipt?.size).toBe(photo.length)
  // Equal sizes wouldn't show damaged or misplaced pieces, so the contents are compared too.
  expect(photo.equals(await files.readBytes(receipt?.getUrl ?? ''))).toBe(true)
  await ask(MEDIA, 'DELETE')
  // The phone has its copy.
  expect(await ask(`${MEDIA}/presign-get`, 'POST')).toMatchObject({ getUrl: receipt?.getUrl })
  // The key of the phone's own upload doesn't serve for reading here.
  await expect(ask(`${MEDIA}/presign-get`, 'POST', { key })).rejects.toThrow('INVALID_MEDIA_HEADER')
  await expect(ask(`${MEDIA}/presign-get`, 'GET')).rejects.toThrow('SKEIN_UNSUPPORTED_MEDIA_REQUEST')
  // The plain way is closed in this network, so an upload that can't be encrypted fails instead of
  // falling back.
  await expect(assertMobileLegacyMediaAllowed()).rejects.toThrow('SKEIN_ENCRYPTED_MEDIA_REQUIRED')
})
