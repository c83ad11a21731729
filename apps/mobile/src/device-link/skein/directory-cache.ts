/*
 * Keeps the device list of the phone's network in the key-value store, one record for each owner.
 * A record carries its time of writing and a MAC keyed with the owner's seed; reading computes the
 * MAC anew and gives null for what is too large, too old, malformed or altered. Writing and
 * clearing share one serial queue, while reading goes straight to the store. Since the owner can
 * change during an await, it is checked again after the store has answered.
 */
import { hmac } from '@noble/hashes/hmac.js'
import { digestOf } from 'tamber-shared/digest'
import { isSameSecret } from 'tamber-shared/same-secret'
import { CERT_LIFETIME_MS, SKEIN_LABELS } from 'tamber-shared/skein'
import { MAX_CLOCK_AHEAD_MS, type SkeinDirectoryDevice } from 'tamber-shared/skein/certificates'
import type { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import { fromBase64Url, toBase64Url, utf8 } from 'tamber-shared/skein/encodings'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { CodedError } from '@/lib/coded-error'
import { asRecord, parseJson, readInteger } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { sha256 } from '@/platform/device/crypto'
import { keyValueStore } from '@/platform/storage/key-value-store'

const PREFIX = 'zephyn.skein.directory.v2.'
const VERSION = 2
const MAX_DEVICES = 512
const MAX_BYTES = 524_288

/** As much of the phone's identity in its network as the cache needs. */
export interface DirectoryOwner {
  api: Pick<
    PortableSkeinClient,
    'base' | 'rootPublicKey' | 'certificate' | 'identity' | 'assertCurrent' | 'isOfThisAccount'
  >
  /** Base64url; its holder alone can write a directory that reads back. */
  seed: string
}
export interface CachedDirectory {
  devices: SkeinDirectoryDevice[]
  expiresAt: number
}

const inOrder = createSerialQueue()

/**
 * Account, service, root key, network and device all go into the digest, so a change in one of
 * them leads to another slot, where the old record is not found.
 */
function keyOf({ api }: DirectoryOwner): string {
  const { accountKey } = getMobileAuthOwner()
  const names = [accountKey, api.base, api.rootPublicKey, api.certificate.networkId, api.identity.deviceId]
  return `${PREFIX}${digestOf(JSON.stringify(names))}`
}

/**
 * The time and the owner are covered along with the devices, so a record can't be made younger or
 * moved to another identity. Reading must arrive at the very same text: changing the order or
 * choice of these fields makes every stored record unreadable.
 */
function macOf({ api, seed }: DirectoryOwner, receivedAt: number, devices: unknown[]): string {
  const { networkId, subject } = api.certificate
  const owner = [api.rootPublicKey, networkId, subject, api.identity.deviceId]
  const text = JSON.stringify([SKEIN_LABELS.directoryCache, ...owner, VERSION, receivedAt, devices])
  return toBase64Url(hmac(sha256, fromBase64Url(seed), utf8(text)))
}

/**
 * Looks at the certificates only. Names and flags beside them are vouched for by the MAC when a
 * record is read.
 */
const areTrusted = ({ api }: DirectoryOwner, devices: unknown): devices is SkeinDirectoryDevice[] =>
  Array.isArray(devices) &&
  devices.length <= MAX_DEVICES &&
  devices.every((device) => api.isOfThisAccount(asRecord(device)?.certificate))

/** The devices that this phone's network named last; null when nothing stored can be believed any more. */
export async function readMobileSkeinDirectory(owner: DirectoryOwner): Promise<CachedDirectory | null> {
  owner.api.assertCurrent()
  // A store that fails counts as one that holds nothing.
  const text = await keyValueStore.getItem(keyOf(owner)).catch(() => null)
  owner.api.assertCurrent()
  // UTF-8 needs at least one byte for each unit of a string's length, so the first comparison
  // spares encoding a text that is too long anyway.
  if (text === null || text.length > MAX_BYTES || utf8(text).length > MAX_BYTES) return null
  const { version, receivedAt: stored, devices, mac } = asRecord(parseJson(text)) ?? {}
  // A time slightly ahead is accepted, as the clock may have been set back since the write.
  const receivedAt = readInteger(stored, 0, Date.now() + MAX_CLOCK_AHEAD_MS)
  if (version !== VERSION || receivedAt === null || typeof mac !== 'string') return null
  const expiresAt = receivedAt + CERT_LIFETIME_MS
  if (expiresAt <= Date.now() || !areTrusted(owner, devices)) return null
  return isSameSecret(mac, macOf(owner, receivedAt, devices)) ? { devices, expiresAt } : null
}

export function writeMobileSkeinDirectory(owner: DirectoryOwner, devices: SkeinDirectoryDevice[]): Promise<void> {
  // Key and time are taken at the call, not when its turn comes: waiting in the queue neither
  // makes the list look newer nor files it under the next account.
  const key = keyOf(owner)
  const receivedAt = Date.now()
  return inOrder(async () => {
    owner.api.assertCurrent()
    if (!areTrusted(owner, devices)) throw new CodedError('UNTRUSTED_DIRECTORY')
    const record = { version: VERSION, receivedAt, devices, mac: macOf(owner, receivedAt, devices) }
    const text = JSON.stringify(record)
    if (utf8(text).length > MAX_BYTES) throw new CodedError('DIRECTORY_CACHE_TOO_LARGE')
    await keyValueStore.setItem(key, text)
    // The record is already stored by now; a change of owner in the meantime still fails the call.
    owner.api.assertCurrent()
  })
}

/** The names of somebody's computers go with their session. */
export const clearMobileSkeinDirectories = (): Promise<void> =>
  inOrder(async () => {
    // Being queued, this also removes what writes asked for earlier have stored. The prefix holds
    // no account, so the directories of all accounts go.
    const keys = await keyValueStore.getAllKeys()
    await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(PREFIX)))
  })
