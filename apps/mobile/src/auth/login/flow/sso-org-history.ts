/*
 * Keeps a short list of organisation identifiers in memory and in the key-value store. The list is
 * read from the store once, on first need, and later calls answer from memory. Remembering an
 * identifier waits for that read, changes the list in memory and then saves it. Reading and saving
 * both pass through the same normalising step, so the limits also hold for stored data.
 */
import { asRecord, parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

export const SSO_ORG_HISTORY_VERSION = 1
export const MAX_SSO_ORG_HISTORY_ENTRIES = 5
export const MAX_SSO_ORG_IDENTIFIER_LENGTH = 253
const KEY = 'zephyn.mobile.auth.sso-org-history.v1'

/**
 * The first spelling of an identifier wins: "Acme", "acme " and "beta" become "Acme" and "beta".
 */
function normalize(list: unknown): string[] {
  const entries = new Map<string, string>()
  for (const item of Array.isArray(list) ? list : []) {
    const entry = typeof item === 'string' ? item.trim() : ''
    if (!entry || entry.length > MAX_SSO_ORG_IDENTIFIER_LENGTH || entries.has(entry.toLowerCase())) continue
    entries.set(entry.toLowerCase(), entry)
    if (entries.size === MAX_SSO_ORG_HISTORY_ENTRIES) break
  }
  return [...entries.values()]
}

/**
 * Text that holds no record of the current version gives an empty list.
 */
export function parseSsoOrgHistory(text: string | null): string[] {
  const record = asRecord(parseJson(text ?? ''))
  return record?.version === SSO_ORG_HISTORY_VERSION ? normalize(record.entries) : []
}

export function serializeSsoOrgHistory(entries: readonly string[]): string {
  return JSON.stringify({ version: SSO_ORG_HISTORY_VERSION, entries: normalize(entries) })
}

/** The list with the identifier first, as typed now; one that is empty or too long changes nothing. */
function addSsoOrgIdentifier(entries: readonly string[], identifier: string): string[] {
  // Since the first spelling wins, adding "ACME" to "beta", "Acme" gives "ACME", "beta". A sixth
  // identifier pushes out the last one.
  return normalize(identifier.trim().length > MAX_SSO_ORG_IDENTIFIER_LENGTH ? entries : [identifier, ...entries])
}

let entries: string[] = []
let isHydrated = false
let hydration: Promise<void> | null = null
const write = createSerialQueue()

/** The organisations that were signed in to on this phone, the last one first. */
export async function hydrateSsoOrgHistory(): Promise<string[]> {
  if (!isHydrated) {
    // Calls that arrive during a read share its promise instead of starting another.
    hydration ??= keyValueStore
      .getItem(KEY)
      .then((text) => {
        entries = parseSsoOrgHistory(text)
        isHydrated = true
      })
      .catch(() => undefined)
      .finally(() => {
        // Cleared after a failure as well, so the next call tries the read again.
        hydration = null
      })
    await hydration
  }
  return [...entries]
}

/**
 * Empty until the list has been hydrated.
 */
export function getSsoOrgHistorySnapshot(): string[] {
  return [...entries]
}

export function rememberSsoOrgIdentifier(identifier: string): Promise<string[]> {
  return write(async () => {
    await hydrateSsoOrgHistory()
    // Written over a list that could not be read, the entry would replace all others.
    if (isHydrated) {
      entries = addSsoOrgIdentifier(entries, identifier)
      // When saving fails, the identifier still stays in the list in memory.
      await keyValueStore.setItem(KEY, serializeSsoOrgHistory(entries)).catch(() => undefined)
    }
    return [...entries]
  })
}
