/*
 * Ties encrypted media to the network and account they belong to, and keeps the disk caches of
 * their decrypted copies. The slot computed here goes into the keys of new uploads and is compared
 * again when a key is to be opened, so both must come from the same function. The caches live in
 * one map that is shared by lookup and clearing.
 */
import { digestOf } from 'tamber-shared/digest'
import { SKEIN_LABELS } from 'tamber-shared/skein'
import type { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import { utf8 } from 'tamber-shared/skein/encodings'
import type { SkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { slotOf } from 'tamber-shared/skein/sharing/media-slot'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { getActiveMobileSessionRealm, getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { createRemoteMediaDiskCache, type RemoteMediaDiskCache } from '@/device-link/media/remote-media-disk-cache'
import { CodedError } from '@/lib/coded-error'
import { sha256 } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'

/**
 * 4 × 1024³ bytes; the limit is handed to each cache, so it holds per account and network, not for
 * the folder as a whole.
 */
const MAX_CACHE_BYTES = 4_294_967_296
const FOLDER = `${files.cacheDirectory}skein-media/`

/** Names the network in the keys of its media: the user's own relay, or the service's network. */
export function officialMediaSlot(): string {
  const relay = getActiveSelfHostedRelay()
  if (relay) return relay.relayId
  const named = [SKEIN_LABELS.officialMediaSlot, getActiveMobileSessionRealm(), getOfficialSkeinApiBaseUrl()]
  const bytes = sha256(utf8(JSON.stringify(named)))
  // Sets the version and variant bits of a version 4 UUID: 0xab in byte 6 becomes 0x4b, and 0xff
  // in byte 8 becomes 0xbf. The other bytes stay as hashed, so the same names give the same slot.
  bytes[6] = ((bytes[6] as number) & 0x0f) | 0x40
  bytes[8] = ((bytes[8] as number) & 0x3f) | 0x80
  return slotOf(bytes)
}

/** Media of another network, or of somebody else's task, can't be had through this phone's own. */
export function assertOwnMedia(key: SkeinMediaKey, { certificate }: PortableSkeinClient): void {
  const isOwn = key.slot === officialMediaSlot() && key.networkId === certificate.networkId
  if (!isOwn || key.grantId || key.sharedTask) throw new CodedError('SKEIN_MEDIA_SCOPE_MISMATCH')
}

const caches = new Map<string, RemoteMediaDiskCache>()

/** Decrypted media of one account in one network. */
export function mediaCacheOf({ base, rootPublicKey, certificate }: PortableSkeinClient): RemoteMediaDiskCache {
  const { accountKey } = getMobileAuthOwner()
  const scope = digestOf(JSON.stringify([accountKey, base, rootPublicKey, certificate.networkId]))
  const cache = caches.get(scope) ?? createRemoteMediaDiskCache(`${FOLDER}${scope}/`, { maxBytes: MAX_CACHE_BYTES })
  caches.set(scope, cache)
  return cache
}

export async function clearSkeinMedia(): Promise<void> {
  // Copied before the map is emptied, or there would be nothing left to clear. Removing the folder
  // afterwards also takes scopes that were not opened since the start.
  const open = [...caches.values()]
  caches.clear()
  await Promise.all(open.map((cache) => cache.clear()))
  await files.remove(FOLDER)
}
