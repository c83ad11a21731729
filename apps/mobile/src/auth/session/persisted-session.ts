import { asRecord, parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { AuthRealm } from '../account-key'
import {
  type AccountDeletionReceiptRecord,
  type AuthSessionRecord,
  parseAccountDeletionReceiptRecord,
  parseAuthSessionRecord,
  serializeAccountDeletionReceiptRecord,
  serializeAuthSessionRecord,
} from '../accounts/vault/account-vault-record'
import { BUILD_AUTH_REGION } from '../build-config'
import { type MobileUser, parseCachedMobileUser } from '../mobile-user'
import { deleteSecureItem, getSecureItem, setSecureItem } from '../secure-storage'

/** What the session keeps in the secure store beside the vault. */
const SESSION_KEY = 'zephyn.mobile.auth.session.v1'
const CACHED_USER_KEY = 'zephyn.mobile.auth.user.v1'
const DELETION_RECEIPT_KEY = 'zephyn.mobile.auth.deletionReceipt.v1'
/** Written by earlier versions. */
const LEGACY_REFRESH_TOKEN_KEY = 'zqt.mobile.refreshToken'
const RETIRED_KEYS = ['zqt.mobile.accessToken', 'zqt.mobile.user', 'zqt.mobile.accountToken', 'zqt.mobile.loginTicket']

export async function readPersistedAuthSession(): Promise<AuthSessionRecord | null> {
  return parseAuthSessionRecord(await getSecureItem(SESSION_KEY))
}

/** Fails on a record that this version cannot read, so that nothing writes over it. */
export async function readPersistedAuthSessionStrict(): Promise<AuthSessionRecord | null> {
  const raw = await readPersistedAuthSessionRaw()
  const session = parseAuthSessionRecord(raw)
  if (raw && !session) throw new Error('The stored session could not be read safely')
  return session
}

export function readPersistedAuthSessionRaw(): Promise<string | null> {
  return getSecureItem(SESSION_KEY)
}

export function writePersistedAuthSession(refreshToken: string, realm: AuthRealm): Promise<void> {
  return setSecureItem(SESSION_KEY, serializeAuthSessionRecord(realm, refreshToken))
}

export function restorePersistedAuthSessionRaw(raw: string | null): Promise<void> {
  return raw === null ? deleteSecureItem(SESSION_KEY) : setSecureItem(SESSION_KEY, raw)
}

export function deletePersistedAuthSession(): Promise<void> {
  return deleteSecureItem(SESSION_KEY)
}

/** The session of an earlier version, moved to where this one keeps it. */
export async function adoptLegacyAuthSession(): Promise<AuthSessionRecord | null> {
  const refreshToken = await getSecureItem(LEGACY_REFRESH_TOKEN_KEY).catch(() => null)
  if (!refreshToken) return null
  await writePersistedAuthSession(refreshToken, BUILD_AUTH_REGION)
  await deleteLegacyRefreshToken()
  return { version: 1, realm: BUILD_AUTH_REGION, refreshToken }
}

export async function deleteLegacyRefreshToken(): Promise<void> {
  await deleteSecureItem(LEGACY_REFRESH_TOKEN_KEY).catch(() => undefined)
}

export async function deleteRetiredItems(): Promise<void> {
  await Promise.allSettled(RETIRED_KEYS.map(deleteSecureItem))
}

/** The user shown at the last run. The key is null when an earlier version stored the user alone. */
export async function readCachedUserProfile(): Promise<{ accountKey: string | null; user: MobileUser } | null> {
  const stored = parseJson((await getSecureItem(CACHED_USER_KEY).catch(() => null)) ?? '')
  const record = asRecord(stored)
  const isKeyed = record?.version === 1 && typeof record.accountKey === 'string'
  const user = parseCachedMobileUser(isKeyed ? record.user : stored)
  return user && { accountKey: isKeyed ? (record.accountKey as string) : null, user }
}

const cachedUserQueue = createSerialQueue()

export function writeCachedUserProfile(user: MobileUser, accountKey: string): Promise<void> {
  return cachedUserQueue(() => setSecureItem(CACHED_USER_KEY, JSON.stringify({ version: 1, accountKey, user })))
}

export function deleteCachedUserProfile(): Promise<void> {
  return cachedUserQueue(() => deleteSecureItem(CACHED_USER_KEY))
}

/** The receipt of a requested deletion; the bare token of an earlier version is brought into today's form. */
export async function readAccountDeletionReceipt(): Promise<AccountDeletionReceiptRecord | null> {
  const raw = await getSecureItem(DELETION_RECEIPT_KEY).catch(() => null)
  const receipt = parseAccountDeletionReceiptRecord(raw)
  if (receipt || !raw?.trim() || raw.trimStart().startsWith('{')) return receipt
  // The next start tries again: a full store is no reason to begin without the account.
  await writeAccountDeletionReceipt(BUILD_AUTH_REGION, raw).catch(() => undefined)
  return { version: 1, realm: BUILD_AUTH_REGION, receiptToken: raw }
}

export function writeAccountDeletionReceipt(realm: AuthRealm, receiptToken: string): Promise<void> {
  return setSecureItem(DELETION_RECEIPT_KEY, serializeAccountDeletionReceiptRecord(realm, receiptToken))
}

export function deleteAccountDeletionReceipt(): Promise<void> {
  return deleteSecureItem(DELETION_RECEIPT_KEY)
}
