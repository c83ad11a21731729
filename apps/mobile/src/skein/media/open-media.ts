/*
 * Opens and deletes encrypted media by their key. Both begin in locate, which parses the key and
 * chooses whose client and engine serve it: those of a shared task, or the phone's own identity.
 * Opening then looks into the cache, and only on a miss decrypts the object into it and looks
 * again. The guard made in locate goes along, so that work begun for one session can't end in
 * another.
 */
import { openNativeMediaReader } from 'tamber-shared/skein/client/media-reader'
import { parseSkeinMediaKey, type SkeinMediaKey } from 'tamber-shared/skein/media-keys'
import type { GuardedFetchOptions, PeerNetworkIdentity } from '@/auth/session/peer-network-requests'
import { assertRoomFor } from '@/device-link/media/copy-remote-file'
import { localSkeinMediaReceipt, type MediaReceipt } from '@/device-link/media/local-media-receipts'
import type { RemoteMediaDiskCache } from '@/device-link/media/remote-media-disk-cache'
import { ensureMobileSkeinIdentity } from '@/device-link/skein/identity/identity'
import { captureSkeinScope } from '@/device-link/skein/skein-runtime'
import { CodedError } from '@/lib/coded-error'
import { files } from '@/platform/files/files'
import { mobileSkeinSharingMediaSource } from '../sharing/sharing-media'
import { assertOwnMedia, mediaCacheOf } from './media-scope'

/**
 * Five minutes, counted from each lookup and not from the download: a copy opened again gets a new
 * expiry.
 */
const RECEIPT_MS = 300_000

type Request = Pick<GuardedFetchOptions, 'signal' | 'assertCurrent'>

async function locate(text: string, enrollment: PeerNetworkIdentity, { signal, assertCurrent }: Request) {
  const key = parseSkeinMediaKey(text)
  if (!key) throw new CodedError('INVALID_MEDIA_KEY')
  const checkScope = captureSkeinScope()
  // Three things can end the work: the caller's session, its abort signal and the scope captured
  // above. Abortion is reported as a change of owner.
  const guard = () => {
    assertCurrent()
    if (signal?.aborted) throw new CodedError('SKEIN_OWNER_CHANGED')
    checkScope()
  }
  guard()
  // Shared media are asked about first, because assertOwnMedia below turns down any key with a
  // grant or a shared task.
  const source = mobileSkeinSharingMediaSource(key)
  if (source) {
    const { api, binding, newEngine } = source
    return { key, guard, api, binding, newEngine: () => newEngine(guard) }
  }
  const identity = await ensureMobileSkeinIdentity(enrollment)
  guard()
  assertOwnMedia(key, identity.api)
  return { key, guard, api: identity.api, binding: undefined, newEngine: () => identity.newCryptoEngine(guard) }
}

/** Decrypts the object into a file of this phone, once; sound and video, too, since no platform here can stream them. */
export async function openMobileSkeinMedia(
  text: string,
  enrollment: PeerNetworkIdentity,
  request: Request,
): Promise<MediaReceipt> {
  const { key, api, binding, newEngine, guard } = await locate(text, enrollment, request)
  const cache = mediaCacheOf(api)
  const known = await receiptOf(cache, text, key)
  guard()
  if (known) return known

  const engine = await newEngine()
  try {
    const options = { binding, signal: request.signal, assertCurrent: guard }
    const reader = await openNativeMediaReader(api, engine, key.id, key.headerSha256, options)
    try {
      await assertRoomFor(reader.size)
      await cache.makeRoom(text, reader.size)
      // The cache answers with a boolean only, so the error of the writer is kept here and thrown
      // in place of the general one.
      let failure: unknown
      const isKept = await cache.write(text, key.contentType, reader.size, async (path) => {
        const file = await files.openWriter(path)
        try {
          // The second bound is the last byte, not a length: an object of 300,000 bytes is read
          // from 0 to 299,999.
          await reader.read(0, reader.size - 1, (bytes) => file.write(bytes))
        } catch (error) {
          failure = error
          throw error
        } finally {
          await file.close()
        }
      })
      if (!isKept) throw failure ?? new CodedError('MEDIA_CACHE_WRITE_FAILED')
    } finally {
      // The inner finally closes the reader while its engine still exists; the outer one destroys
      // the engine afterwards, also when no reader could be opened.
      await reader.close()
    }
  } finally {
    await engine.destroy()
  }
  const receipt = await receiptOf(cache, text, key)
  guard()
  if (!receipt) throw new CodedError('MEDIA_CACHE_WRITE_FAILED')
  return receipt
}

async function receiptOf(
  cache: RemoteMediaDiskCache,
  text: string,
  { contentType }: SkeinMediaKey,
): Promise<MediaReceipt | null> {
  const copy = await cache.lookup(text)
  if (!copy) return null
  return localSkeinMediaReceipt({
    getUrl: copy.uri,
    size: copy.size,
    mimeType: contentType,
    expiresAt: new Date(Date.now() + RECEIPT_MS).toISOString(),
    protectLocalFile: () => cache.protect(text),
  })
}

/** At the service; the phone keeps its copy. */
export async function deleteMobileSkeinMedia(
  text: string,
  enrollment: PeerNetworkIdentity,
  request: Request,
): Promise<void> {
  const { key, api, guard } = await locate(text, enrollment, request)
  await api.request('DELETE', `/media/${key.id}`, undefined, { signal: request.signal })
  guard()
}
