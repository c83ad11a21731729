/*
 * Keeps a newest-first list of dictated texts for each computer in the secure store, and beside
 * them one list that names the computers. A record reads the stored entries, normalizes them, puts
 * the new text in front, shortens the result and writes the whole list back. Reading, recording,
 * updating and clearing pass through the one queue `inTurn`, because two read-then-write sequences
 * that overlap would lose one of the changes. No two entries of a list have the same normalized
 * text.
 */
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { secureStore } from '@/platform/storage/secure-store'
import { compactVoiceInputHistoryIfNeeded, normalizeVoiceHistoryText } from './history-text'
import { voiceHash } from './voice-hash'

interface HistoryEntry {
  id: string
  text: string
  createdAt: number
}

const PREFIX = 'zqt.mobileVoiceHistory.v1'
const HOSTS_KEY = `${PREFIX}.hosts`
/** Two computers may get their first entry at once: all of it happens one after the other, clearing included. */
const inTurn = createSerialQueue()

/**
 * The first part of the key loses information, the hash does not depend on it: `a/b` and `a_b`
 * both become `a_b`, and only the hash of the full id tells them apart. Another cut or replacement
 * would leave stored lists under keys that are no longer looked up.
 */
export function storageKeyForHostDevice(host: string, prefix = PREFIX): string {
  return `${prefix}.${host.replace(/[^A-Za-z0-9._-]/g, '_').slice(0, 40)}.${voiceHash(host)}`
}

/**
 * Runs inside the queued async work, so a blank id rejects the promise instead of throwing at the
 * call.
 */
function requireHost(deviceId: string): string {
  const host = deviceId.trim()
  if (!host) throw new Error('host device id is required')
  return host
}

/**
 * A read that fails looks the same as a key without a value.
 */
const read = async (key: string): Promise<unknown> =>
  parseJson((await secureStore.getItem(key).catch(() => null)) ?? 'null')

async function readHosts(): Promise<string[]> {
  const value = await read(HOSTS_KEY)
  const hosts = Array.isArray(value) ? value.flatMap((item) => (typeof item === 'string' ? item.trim() || [] : [])) : []
  return [...new Set(hosts)]
}

async function readEntries(host: string): Promise<HistoryEntry[]> {
  const stored = await read(storageKeyForHostDevice(host))
  // Both a bare array and an object with `entries` are understood; writing uses the bare array.
  const items = Array.isArray(stored) ? stored : asRecord(stored)?.entries
  const entries: HistoryEntry[] = []
  for (const item of Array.isArray(items) ? items : []) {
    const record = asRecord(item)
    const text = normalizeVoiceHistoryText(readText(record?.text) ?? '')
    // The first of two equal texts stays, which is the newer one.
    if (!text || entries.some((entry) => entry.text === text)) continue
    const createdAt = Number.isFinite(record?.createdAt) ? (record?.createdAt as number) : Date.now()
    entries.push({ id: readText(record?.id)?.trim() || historyId(text, createdAt), text, createdAt })
  }
  return compactVoiceInputHistoryIfNeeded(entries)
}

const historyId = (text: string, createdAt: number) =>
  `voice-${createdAt.toString(36)}-${voiceHash(`${createdAt}:${text}`)}`

/** The computers for which something was dictated. */
export const listMobileVoiceHistoryHosts = (): Promise<string[]> => inTurn(readHosts)

/** What was dictated for a computer, newest first. */
export const getMobileVoiceInputHistoryForHost = (deviceId: string): Promise<string[]> =>
  inTurn(async () => (await readEntries(requireHost(deviceId))).map(({ text }) => text))

/** Gives the entry's id, or null for a text without words. */
export const recordMobileVoiceInputHistoryForHost = (deviceId: string, dictated: string): Promise<string | null> =>
  inTurn(async () => {
    const host = requireHost(deviceId)
    const text = normalizeVoiceHistoryText(dictated)
    if (!text) return null
    const entries = await readEntries(host)
    const known = entries.find((entry) => entry.text === text)
    // A text that is known already keeps its place, time and id, and nothing is written.
    if (known) return known.id
    // The list of computers comes first: what it does not name, nobody would find to clear it.
    const hosts = await readHosts()
    if (!hosts.includes(host)) await secureStore.setItem(HOSTS_KEY, JSON.stringify([...hosts, host]))
    const createdAt = Date.now()
    const entry = { id: historyId(text, createdAt), text, createdAt }
    // The new entry stands first because shortening cuts at the end. With texts of 360 characters,
    // the 33rd brings the count to 27 + 33 × 363 = 12,006, above 12,000, and 21 entries stay.
    const next = compactVoiceInputHistoryIfNeeded([entry, ...entries])
    await secureStore.setItem(storageKeyForHostDevice(host), JSON.stringify(next))
    return entry.id
  })

/** A dictation that was polished afterwards is remembered as it stands now. */
export const updateMobileVoiceInputHistoryEntryForHost = (
  deviceId: string,
  id: string,
  changed: string,
): Promise<void> =>
  inTurn(async () => {
    const host = requireHost(deviceId)
    const text = normalizeVoiceHistoryText(changed)
    const entries = await readEntries(host)
    if (!text || !entries.some((entry) => entry.id === id)) return
    const next = entries.flatMap((entry) => {
      if (entry.id === id) return { ...entry, text }
      // Another entry that already has the new text goes, so that texts stay unique; the changed
      // one keeps its id, time and place.
      return entry.text === text ? [] : entry
    })
    await secureStore.setItem(storageKeyForHostDevice(host), JSON.stringify(compactVoiceInputHistoryIfNeeded(next)))
  })

export const clearAllMobileVoiceInputHistories = (): Promise<void> =>
  inTurn(async () => {
    const hosts = await readHosts()
    const keys = hosts.flatMap((host) => [
      storageKeyForHostDevice(host),
      `${storageKeyForHostDevice(host)}.desktopSnapshot`,
    ])
    // One removal that fails does not keep the others from being tried.
    await Promise.allSettled(keys.map((key) => secureStore.removeItem(key)))
    await secureStore.removeItem(HOSTS_KEY).catch(() => undefined)
  })
