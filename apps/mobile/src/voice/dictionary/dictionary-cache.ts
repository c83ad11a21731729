import { getMobileAuthOwner } from '@/auth/auth-owner'
import { Listeners } from '@/lib/listeners'
import { asRecord, parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  type CachedDictionary,
  isFresherSameHostMobileVoiceDictionarySnapshot as isFresher,
  readDictionary,
} from './read-dictionary'

const PREFIX = 'zqt.mobileVoiceDictionary.'
const FRESH_MS = 300_000

/** What this run knows of the account that is signed in; another account begins with new maps. */
let held = new Map<string, CachedDictionary>()
let reads = new Map<string, Promise<void>>()
const listeners = new Listeners()
const inTurn = createSerialQueue()

const keyOf = (deviceId: string) => `${PREFIX}v2.${getMobileAuthOwner().accountKey || 'anonymous'}.${deviceId}`

export const subscribeMobileVoiceDictionaryCache = (listener: () => void): (() => void) => listeners.add(listener)
export const readCachedMobileVoiceDictionary = (deviceId: string): CachedDictionary | null => held.get(deviceId) ?? null

export function forgetMobileVoiceDictionaries(): void {
  held = new Map()
  reads = new Map()
}

function accept(into: typeof held, key: string, deviceId: string, snapshot: unknown): void {
  if (into !== held || asRecord(snapshot)?.ok !== true) return
  const next = readDictionary(snapshot, Date.now())
  const known = held.get(deviceId)
  if (known && !isFresher(next, known)) return
  held.set(deviceId, next)
  listeners.emit()
  void inTurn(async () => {
    // Cleared or replaced meanwhile.
    if (into === held && held.get(deviceId) === next) await keyValueStore.setItem(key, JSON.stringify(next))
  }).catch(() => undefined)
}

/** A computer has sent its dictionary by itself. */
export const applyMobileVoiceDictionarySnapshot = (deviceId: string, snapshot: unknown): void =>
  accept(held, keyOf(deviceId), deviceId, snapshot)

/** What the last run has stored of this computer. */
export async function hydrateMobileVoiceDictionary(deviceId: string): Promise<void> {
  const into = held
  if (into.has(deviceId)) return
  const stored = parseJson((await keyValueStore.getItem(keyOf(deviceId)).catch(() => null)) ?? 'null')
  const fetchedAt = asRecord(stored)?.fetchedAt
  if (into !== held || into.has(deviceId) || !asRecord(stored)) return
  into.set(deviceId, readDictionary(stored, typeof fetchedAt === 'number' ? fetchedAt : 0))
}

/** Asks the computer, unless it has answered a moment ago. Never fails: the old dictionary stays. */
export async function refreshMobileVoiceDictionary(
  deviceId: string,
  fetch: () => Promise<unknown>,
  { force = false } = {},
): Promise<void> {
  const [into, running, key] = [held, reads, keyOf(deviceId)]
  await hydrateMobileVoiceDictionary(deviceId)
  if (into !== held) return
  if (!force && Date.now() - (into.get(deviceId)?.fetchedAt ?? 0) < FRESH_MS) return
  let read = running.get(deviceId)
  if (!read) {
    read = fetch()
      .then((snapshot) => accept(into, key, deviceId, snapshot))
      .catch(() => undefined)
      .finally(() => running.delete(deviceId))
    running.set(deviceId, read)
  }
  await read
}

/** Those of all accounts, also of ones that an earlier run has known. */
export const clearAllMobileVoiceDictionaryCaches = (): Promise<void> => {
  forgetMobileVoiceDictionaries()
  return inTurn(async () => {
    const keys = await keyValueStore.getAllKeys()
    await keyValueStore.multiRemove(keys.filter((key) => key.startsWith(PREFIX)))
  })
}
