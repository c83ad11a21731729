/*
 * Defines what is stored about accounts on the phone and turns it from text into checked objects
 * and back. The vault holds two sources: accounts with a credential of their own, and passports
 * that list the memberships of one person. Reading is strict for callers that will write the vault
 * back, and lenient for those that just show it. The helpers for updating and listing work on a
 * parsed vault in memory; reading and writing storage is left to the caller. The smaller records
 * for the session and the deletion receipt follow the same pattern of checking on both sides.
 */
import { asRecord, own, parseJson, readName, readNumber, readOneOf, readText } from '@/lib/read-record'
import { type AuthRealm, accountVaultKey, isAuthRealm } from '../../account-key'
import type { Membership } from '../../service/auth-schemas'

/** What is shown of an account without asking the service. */
export interface StoredAccountMetadata {
  membershipId: string
  passportId: string
  displayName: string
  email: string | null
  avatarUrl: string | null
  kind: 'personal' | 'org'
  role: 'owner' | 'admin' | 'member'
  orgId: string | null
  orgName: string | null
  orgLogoUrl: string | null
}

/** One saved account with the credential that signs it in. */
export interface MobileResourceSession {
  realm: AuthRealm
  refreshToken: string
  metadata: StoredAccountMetadata
  /**
   * Puts the last used account first in the list, by descending value.
   */
  lastUsedAt: number
}

/** One person's sign-in, which lists that person's accounts and can open each of them. */
export interface MobilePassportSession {
  realm: AuthRealm
  passportId: string
  accountRefreshToken: string
  /**
   * May name accounts that have no entry in `resources`; these are listed with a `lastUsedAt` of
   * 0.
   */
  memberships: StoredAccountMetadata[]
}

export interface MobileAccountVault {
  version: 1
  /**
   * Must be a key of `resources`; on reading, a key without an entry there becomes null.
   */
  activeAccountKey: string | null
  /**
   * The key is the account key that the list hands out as `accountKey`, and has to match
   * `accountVaultKey` for the same membership to be recognised in a passport.
   */
  resources: Record<string, MobileResourceSession>
  passports: Record<string, MobilePassportSession>
  /** The user signed out and did not sign in since: no leftover credential may bring a session back. */
  signedOutAt?: number
}

export interface MobileSavedAccount extends StoredAccountMetadata {
  accountKey: string
  realm: AuthRealm
  isCurrent: boolean
  /** 0 for an account that was never opened on this phone. */
  lastUsedAt: number
}

/**
 * Builds new objects on each call, because the parser fills the result in place.
 */
export function emptyMobileAccountVault(): MobileAccountVault {
  return { version: 1, activeAccountKey: null, resources: {}, passports: {} }
}

/**
 * Accepts a record only if all fields pass, since a cast from stored JSON would prove nothing
 * about its contents. The nullable fields may be null or text; `kind` and `role` must be one of
 * the listed words.
 */
export function isStoredAccountMetadata(value: unknown): value is StoredAccountMetadata {
  const record = asRecord(value)
  if (!record) return false
  const texts = ['membershipId', 'passportId', 'displayName']
  const nullable = ['email', 'avatarUrl', 'orgId', 'orgName', 'orgLogoUrl']
  return (
    texts.every((field) => readText(own(record, field)) !== null) &&
    nullable.every((field) => own(record, field) === null || readText(own(record, field)) !== null) &&
    readOneOf(own(record, 'kind'), ['personal', 'org']) !== null &&
    readOneOf(own(record, 'role'), ['owner', 'admin', 'member']) !== null
  )
}

/**
 * `undefined` is turned into null for the optional pictures, because `JSON.stringify` would drop
 * such a field while the stored type expects it to be there.
 */
export function storedAccountMetadataFromMembership(membership: Membership, passportId: string): StoredAccountMetadata {
  return {
    membershipId: membership.id,
    passportId,
    displayName: membership.displayName,
    email: membership.email,
    avatarUrl: membership.avatarUrl ?? null,
    kind: membership.kind,
    role: membership.role,
    orgId: membership.orgId,
    orgName: membership.orgName,
    orgLogoUrl: membership.orgLogoUrl ?? null,
  }
}

/**
 * Reads a stored vault. A damaged entry throws, so that a write can never drop a credential by mistake; with
 * `allowInvalidChildren` it is left out instead.
 */
export function parseMobileAccountVaultRecord(
  text: string | null,
  { allowInvalidChildren = false }: { allowInvalidChildren?: boolean } = {},
): MobileAccountVault {
  // Nothing stored yet is a normal start, not damage. Text that is no JSON throws at the next
  // step, whatever the option says.
  if (text === null) return emptyMobileAccountVault()
  const record = asRecord(JSON.parse(text))
  const resources = asRecord(record?.resources)
  const passports = asRecord(record?.passports)
  if (record?.version !== 1 || !resources || !passports)
    throw new Error('Saved account credentials could not be read safely')

  // Entries are copied one by one into a new vault, so unknown top-level fields do not survive a
  // read.
  const vault = emptyMobileAccountVault()
  for (const [key, value] of Object.entries(resources)) {
    if (isResourceSession(value)) vault.resources[key] = value
    else if (!allowInvalidChildren) throw new Error('Saved resource credential could not be read safely')
  }
  for (const [key, value] of Object.entries(passports)) {
    const passport = readPassportSession(value)
    if (!passport && !allowInvalidChildren) throw new Error('Saved Passport credential could not be read safely')
    if (!passport) continue
    // Judged one membership at a time: with two of three readable, the lenient read keeps the
    // passport and those two, while the strict read throws.
    const memberships = passport.memberships.filter(isStoredAccountMetadata)
    if (memberships.length < passport.memberships.length && !allowInvalidChildren)
      throw new Error('Saved Passport membership could not be read safely')
    vault.passports[key] = { ...passport, memberships }
  }
  // An active key that points nowhere is dropped even in the strict read, as no credential is lost
  // by it. `Object.hasOwn` keeps inherited names such as `constructor` from passing as an account.
  const active = readName(record.activeAccountKey)
  if (active && Object.hasOwn(vault.resources, active)) vault.activeAccountKey = active
  const signedOutAt = readNumber(record.signedOutAt)
  if (signedOutAt !== null) vault.signedOutAt = signedOutAt
  return vault
}

function isResourceSession(value: unknown): value is MobileResourceSession {
  const record = asRecord(value)
  return (
    record !== null &&
    isAuthRealm(record.realm) &&
    readName(record.refreshToken) !== null &&
    isStoredAccountMetadata(record.metadata) &&
    readNumber(record.lastUsedAt) !== null
  )
}

/**
 * Checks that `memberships` is an array but not what is in it; the caller filters the entries, so
 * the declared type holds only after that.
 */
function readPassportSession(value: unknown): MobilePassportSession | null {
  const { realm, passportId, accountRefreshToken, memberships } = asRecord(value) ?? {}
  if (!isAuthRealm(realm) || typeof passportId !== 'string' || !readName(accountRefreshToken)) return null
  if (!Array.isArray(memberships)) return null
  // The cast is needed because the `readName` check above does not narrow the type of the
  // variable.
  return { realm, passportId, accountRefreshToken: accountRefreshToken as string, memberships }
}

/** Whatever of the stored vault can be read; never throws. */
export function parseMobileAccountVault(text: string | null): MobileAccountVault {
  try {
    return parseMobileAccountVaultRecord(text, { allowInvalidChildren: true })
  } catch {
    // Reached for text that is no JSON, a version other than 1, or a missing map; single damaged
    // entries were already left out.
    return emptyMobileAccountVault()
  }
}

/**
 * Brings the stored display data of one passport up to date. "replace-passport": the given accounts are all it has;
 * "patch-known": only accounts that are already saved change. Returns whether anything did.
 */
export function reconcileSavedAccountMetadata(
  vault: MobileAccountVault,
  input: {
    realm: AuthRealm
    passportId: string
    memberships: readonly StoredAccountMetadata[]
    passportMode: 'replace-passport' | 'patch-known'
  },
): boolean {
  const { realm, passportId, passportMode } = input
  // Entries of another passport are ignored. If a `membershipId` comes twice, the later entry
  // wins.
  const byId = new Map(
    input.memberships.filter((entry) => entry.passportId === passportId).map((entry) => [entry.membershipId, entry]),
  )
  // With "replace-passport" an empty list still counts: it means that the passport has no accounts
  // left, and its memberships are emptied below.
  if (byId.size === 0 && passportMode === 'patch-known') return false
  let changed = false
  // Refreshes display data only. An account that is missing from the input keeps its entry and
  // credential, in "replace-passport" mode too.
  for (const session of Object.values(vault.resources)) {
    const next = byId.get(session.metadata.membershipId)
    if (session.realm !== realm || session.metadata.passportId !== passportId || !next) continue
    session.metadata = next
    changed = true
  }
  for (const passport of Object.values(vault.passports)) {
    if (passport.realm !== realm || passport.passportId !== passportId) continue
    // With a and b saved and new data for b and c, replacing gives b and c, while patching gives
    // the old a and the new b.
    passport.memberships =
      passportMode === 'replace-passport'
        ? [...byId.values()]
        : passport.memberships.map((entry) => byId.get(entry.membershipId) ?? entry)
    // Means that a matching entry was assigned, not that its values differ, so equal data also
    // returns true.
    changed = true
  }
  return changed
}

/** The accounts to choose from: the current one first, then the last used, then those never opened here. */
export function listMobileSavedAccounts(
  vault: MobileAccountVault,
  currentAccountKey: string | null = vault.activeAccountKey,
): MobileSavedAccount[] {
  const accounts = new Map<string, MobileSavedAccount>()
  const add = (accountKey: string, realm: AuthRealm, metadata: StoredAccountMetadata, lastUsedAt: number) => {
    // The first entry for a key wins, which makes the order of the two loops below matter.
    if (accounts.has(accountKey)) return
    accounts.set(accountKey, {
      ...metadata,
      accountKey,
      realm,
      isCurrent: accountKey === currentAccountKey,
      lastUsedAt,
    })
  }
  // Opened accounts go in first: they carry the real `lastUsedAt`, which the 0 from a passport's
  // list must not replace.
  for (const [key, session] of Object.entries(vault.resources))
    add(key, session.realm, session.metadata, session.lastUsedAt)
  for (const { realm, memberships } of Object.values(vault.passports))
    for (const metadata of memberships) add(accountVaultKey(realm, metadata.membershipId), realm, metadata, 0)
  // A current account used at 5, another used at 9 and one never opened come out in the order 5,
  // 9, 0. Equal times keep the order in which they were added.
  return [...accounts.values()].sort((a, b) => Number(b.isCurrent) - Number(a.isCurrent) || b.lastUsedAt - a.lastUsedAt)
}

/** The credential of the signed-in account, kept beside the vault. */
export interface AuthSessionRecord {
  version: 1
  realm: AuthRealm
  refreshToken: string
}

/**
 * Gives null for a record that is absent or unusable and does not throw, so callers need one check
 * for both.
 */
export function parseAuthSessionRecord(text: string | null): AuthSessionRecord | null {
  const record = asRecord(parseJson(text ?? ''))
  const refreshToken = readName(record?.refreshToken)
  if (record?.version !== 1 || !isAuthRealm(record.realm) || !refreshToken) return null
  return { version: 1, realm: record.realm, refreshToken }
}

/**
 * Refuses what `parseAuthSessionRecord` would reject, so that the error comes at the write and not
 * as a lost session at the next read.
 */
export function serializeAuthSessionRecord(realm: AuthRealm, refreshToken: string): string {
  if (!isAuthRealm(realm) || !refreshToken) throw new Error('invalid auth session record')
  return JSON.stringify({ version: 1, realm, refreshToken })
}

/** Names a requested account deletion, so that it can be followed after signing out. */
export type AccountDeletionReceiptRecord =
  | { version: 1; realm: AuthRealm; receiptToken: string }
  | { version: 2; realm: AuthRealm; receiptToken: string; authIdentity: string }

export function parseAccountDeletionReceiptRecord(text: string | null): AccountDeletionReceiptRecord | null {
  const record = asRecord(parseJson(text ?? ''))
  const receiptToken = readName(record?.receiptToken)
  if (!record || !isAuthRealm(record.realm) || !receiptToken) return null
  const { realm } = record
  if (record.version === 1) return { version: 1, realm, receiptToken }
  // A version 2 record without its identity is refused, not read as version 1, so the loss does
  // not go unnoticed.
  const authIdentity = readName(record.authIdentity)
  return record.version === 2 && authIdentity ? { version: 2, realm, receiptToken, authIdentity } : null
}

export function serializeAccountDeletionReceiptRecord(
  realm: AuthRealm,
  receiptToken: string,
  authIdentity?: string,
): string {
  if (!isAuthRealm(realm) || !receiptToken) throw new Error('invalid account deletion receipt')
  // The identity decides the version: left out or empty, it gives a version 1 record, which the
  // parser accepts without one.
  return JSON.stringify(
    authIdentity ? { version: 2, realm, receiptToken, authIdentity } : { version: 1, realm, receiptToken },
  )
}
