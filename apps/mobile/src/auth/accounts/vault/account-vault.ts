/*
 * Keeps the refresh tokens and metadata of several signed-in accounts in one vault record, which
 * it changes through callbacks handed to the store's mutate and transact functions. An account is
 * filed under a key made from realm and membership id, a passport under one made from realm and
 * passport id, and `activeAccountKey` names one account or null. Writers working from an earlier
 * read pass the refresh token they saw, and a mismatch leaves the entry alone; an explicit sign-in
 * overwrites without that check. `signedOutAt` marks a signed-out vault, and storing a new sign-in
 * deletes it.
 */
import { CodedError } from '@/lib/coded-error'
import { type AuthRealm, accountVaultKey, passportVaultKey } from '../../account-key'
import { getSecureItem } from '../../secure-storage'
import type { Membership, TokenPair } from '../../service/auth-schemas'
import {
  type AuthSessionRecord,
  isStoredAccountMetadata,
  type MobileAccountVault,
  parseMobileAccountVaultRecord,
  reconcileSavedAccountMetadata,
  type StoredAccountMetadata,
  storedAccountMetadataFromMembership,
} from './account-vault-record'
import {
  MOBILE_ACCOUNT_VAULT_KEY,
  mutateMobileAccountVault,
  queueVaultWork,
  transactMobileAccountVault,
} from './account-vault-store'

/** What the vault keeps of the answer to a sign-in or a refresh. */
export type SessionPair = Pick<TokenPair, 'refreshToken' | 'membership'>
type PassportMemberships = readonly (Membership | StoredAccountMetadata)[]

export interface ActiveSessionReconcile {
  vault: MobileAccountVault
  session: AuthSessionRecord | null
  /** In the order in which to try them. */
  refreshCandidates: AuthSessionRecord[]
}

/** Which credentials may bring the session back: the stored one, and that of the vault's active account. */
export function reconcileMobileActiveAuthSession(store: {
  readPersistedSession: () => Promise<AuthSessionRecord | null>
  writePersistedSession: (refreshToken: string, realm: AuthRealm) => Promise<void>
  clearPersistedSession: () => Promise<void>
}): Promise<ActiveSessionReconcile> {
  // Reading the vault, reading the persisted session and repairing the latter happen in one queued
  // job, so both are judged together.
  return queueVaultWork(async () => {
    const vault = parseMobileAccountVaultRecord(await getSecureItem(MOBILE_ACCOUNT_VAULT_KEY))
    let session = await store.readPersistedSession()
    // The vault's sign-out outranks a persisted session: a leftover one is cleared and no
    // candidate is offered, so that a sign-out which reached only the vault is finished here and
    // not undone.
    if (vault.signedOutAt !== undefined) {
      if (session) await store.clearPersistedSession()
      return { vault, session: null, refreshCandidates: [] }
    }
    const resource = vault.activeAccountKey === null ? undefined : vault.resources[vault.activeAccountKey]
    const active = resource && { version: 1 as const, realm: resource.realm, refreshToken: resource.refreshToken }
    // An empty persisted session is filled from the active account. If that write fails, the whole
    // call rejects and no candidates are returned.
    if (!session && active) {
      await store.writePersistedSession(active.refreshToken, active.realm)
      session = active
    }
    // The persisted session is tried first, the vault's token second if it differs. Persisted "a"
    // and vault "b" give [a, b]; "a" in both, in the same realm, gives [a]. A session just copied
    // from the vault is therefore not listed twice.
    const refreshCandidates = session ? [session] : []
    if (active && !(session?.realm === active.realm && session.refreshToken === active.refreshToken))
      refreshCandidates.push(active)
    return { vault, session, refreshCandidates }
  })
}

/**
 * Builds the whole entry anew, so nothing of an earlier one survives and `lastUsedAt` moves
 * forward with each stored token.
 */
function resourceSession(pair: SessionPair, realm: AuthRealm, passportId: string) {
  const metadata = storedAccountMetadataFromMembership(pair.membership, passportId)
  return { realm, refreshToken: pair.refreshToken, metadata, lastUsedAt: Date.now() }
}

/**
 * Entries already in stored form pass through with the passport id they carry; `passportId` goes
 * only into the converted ones.
 */
function normalizeMemberships(memberships: PassportMemberships, passportId: string): StoredAccountMetadata[] {
  return memberships.map((entry) =>
    isStoredAccountMetadata(entry) ? entry : storedAccountMetadataFromMembership(entry as Membership, passportId),
  )
}

/** Saves an account; without a passport id there is nothing to save it under, and the answer is null. */
export async function rememberMobileResourceSession(
  pair: SessionPair,
  realm: AuthRealm,
  passportId: string | undefined = pair.membership.passportId,
  makeActive = true,
  validateBeforeWrite: () => void = () => undefined,
): Promise<string | null> {
  // Returns before the vault is touched, so `signedOutAt` and the active account stay as they
  // were. An empty id counts as none.
  if (!passportId) return null
  const accountKey = accountVaultKey(realm, pair.membership.id)
  await mutateMobileAccountVault((vault) => {
    // Runs inside the mutation, so it judges the moment of writing and not that of the call. Being
    // first, a throw leaves the callback before anything in the vault has changed.
    validateBeforeWrite()
    delete vault.signedOutAt
    vault.resources[accountKey] = resourceSession(pair, realm, passportId)
    if (makeActive) vault.activeAccountKey = accountKey
  })
  return accountKey
}

/**
 * Stores what a background refresh brought, unless someone else changed the account meanwhile ("stale"). `afterPersist`
 * runs only when the account is the active one.
 */
export function commitMobileRuntimeResourceSession(input: {
  realm: AuthRealm
  pair: SessionPair
  passportId: string
  expectedRefreshToken: string
  compatibilityRefreshTokens?: readonly string[]
  validateBeforeWrite?: () => void
  afterPersist?: () => unknown
}): Promise<'active' | 'inactive' | 'stale'> {
  const { realm, pair, passportId, expectedRefreshToken, compatibilityRefreshTokens = [] } = input
  const accountKey = accountVaultKey(realm, pair.membership.id)
  // The stored token may be the expected one or any of the compatibility tokens. With "r1"
  // expected and "r0" compatible, a stored "r0" or "r1" is replaced, while "r2" means somebody
  // else has written and gives 'stale'.
  const accepted = [expectedRefreshToken, ...compatibilityRefreshTokens]
  return transactMobileAccountVault(
    (vault) => {
      input.validateBeforeWrite?.()
      const existing = vault.resources[accountKey]
      if (existing && (existing.realm !== realm || !accepted.includes(existing.refreshToken))) return 'stale'
      // An unknown account may be added, but not to a signed-out vault: a refresh that ends after
      // the sign-out would otherwise bring the account back.
      if (!existing && vault.signedOutAt !== undefined) return 'stale'
      // Only an account new to the vault may take the empty active place. A known one stays
      // inactive, so that a late refresh does not undo `deactivateMobileSavedAccount`.
      const adopt = !existing && vault.activeAccountKey === null
      vault.resources[accountKey] = resourceSession(pair, realm, passportId)
      // The new token is already stored here; 'inactive' only means that the active account and
      // `signedOutAt` are left alone and `afterPersist` is not called.
      if (vault.activeAccountKey !== accountKey && !adopt) return 'inactive'
      delete vault.signedOutAt
      vault.activeAccountKey = accountKey
      return 'active'
    },
    (result) => (result === 'active' ? input.afterPersist?.() : undefined),
  )
}

/**
 * Unlike `commitMobileRuntimeResourceSession`, this never adds an entry and never changes which
 * account is active. The entry goes under the given `accountKey`, which is not derived from
 * `pair`, so the caller must pass two that belong together.
 */
export function replaceMobileResourceSessionIfCurrent(input: {
  accountKey: string
  expectedRefreshToken: string
  realm: AuthRealm
  pair: SessionPair
  passportId: string
  validateBeforeWrite?: () => void
}): Promise<'stored' | 'missing' | 'stale'> {
  return mutateMobileAccountVault((vault) => {
    input.validateBeforeWrite?.()
    const existing = vault.resources[input.accountKey]
    if (!existing) return 'missing'
    if (existing.refreshToken !== input.expectedRefreshToken) return 'stale'
    delete vault.signedOutAt
    vault.resources[input.accountKey] = resourceSession(input.pair, input.realm, input.passportId)
    return 'stored'
  })
}

/**
 * The token check protects an account that got a new token while the caller was still acting on
 * the old one. Removing the active account also leaves none active.
 */
export function removeMobileResourceSessionIfCurrent(input: {
  accountKey: string
  expectedRefreshToken: string
  validateBeforeWrite?: () => void
}): Promise<'removed' | 'missing' | 'stale'> {
  return mutateMobileAccountVault((vault) => {
    input.validateBeforeWrite?.()
    const existing = vault.resources[input.accountKey]
    if (!existing) return 'missing'
    if (existing.refreshToken !== input.expectedRefreshToken) return 'stale'
    removeResources(vault, (key) => key === input.accountKey)
    return 'removed'
  })
}

/**
 * `matches` is asked about the active key once more after the entries are deleted, so it must not
 * look into `vault.resources`. Clearing the active key here keeps it from naming a removed
 * account.
 */
function removeResources(vault: MobileAccountVault, matches: (accountKey: string) => boolean): void {
  for (const key of Object.keys(vault.resources)) if (matches(key)) delete vault.resources[key]
  if (vault.activeAccountKey !== null && matches(vault.activeAccountKey)) vault.activeAccountKey = null
}

interface PassportInput {
  realm: AuthRealm
  passportId: string
  accountRefreshToken: string
  memberships: PassportMemberships
}

/**
 * Must run inside a vault mutation. The passport entry and the saved accounts get the same
 * normalized list, so both change in one write.
 */
function storePassport(vault: MobileAccountVault, input: PassportInput): void {
  const { realm, passportId, accountRefreshToken } = input
  const memberships = normalizeMemberships(input.memberships, passportId)
  vault.passports[passportVaultKey(realm, passportId)] = { realm, passportId, accountRefreshToken, memberships }
  reconcileSavedAccountMetadata(vault, { realm, passportId, memberships, passportMode: 'replace-passport' })
}

/**
 * Ends the signed-out state but makes no account active; that takes a resource session.
 */
export function rememberMobilePassportSession(input: PassportInput): Promise<void> {
  return mutateMobileAccountVault((vault) => {
    delete vault.signedOutAt
    storePassport(vault, input)
  })
}

/** Stores an explicit sign-in and makes its account the active one. Also writes over a damaged vault. */
export function commitMobileLoginSessions(
  input: {
    pair: SessionPair
    realm: AuthRealm
    passportId?: string
    accountRefreshToken?: string
    memberships: PassportMemberships
  },
  afterPersist: (accountKey: string | null) => unknown,
): Promise<string | null> {
  const { pair, realm, passportId, accountRefreshToken, memberships } = input
  return transactMobileAccountVault<string | null>(
    (vault) => {
      delete vault.signedOutAt
      if (!passportId) {
        // This account cannot be saved; were the earlier one to stay active, the next refresh would bring it back.
        vault.activeAccountKey = null
        return null
      }
      // Without an account refresh token no passport is stored and `memberships` goes unused; the
      // account itself is still saved.
      if (accountRefreshToken) storePassport(vault, { realm, passportId, accountRefreshToken, memberships })
      const accountKey = accountVaultKey(realm, pair.membership.id)
      // Written after `storePassport`, so the fresh session stands whatever the reconciling did to
      // an older entry under this key.
      vault.resources[accountKey] = resourceSession(pair, realm, passportId)
      vault.activeAccountKey = accountKey
      return accountKey
    },
    afterPersist,
    { recoverInvalidForExplicitLogin: true },
  )
}

export function commitMobileSavedAccountActivation(accountKey: string, afterPersist: () => unknown): Promise<void> {
  return transactMobileAccountVault((vault) => {
    // Checked before the assignment, so the active key never comes to name an account that is not
    // saved. `Object.hasOwn` keeps inherited names such as "toString" from passing as one.
    if (!Object.hasOwn(vault.resources, accountKey)) throw new CodedError('SAVED_ACCOUNT_NOT_FOUND')
    vault.activeAccountKey = accountKey
  }, afterPersist)
}

/** No account is active any more; all stay saved. */
export function deactivateMobileSavedAccount(): Promise<void> {
  return mutateMobileAccountVault((vault) => {
    vault.activeAccountKey = null
  })
}

export function replaceMobilePassportSessionIfCurrent(
  input: PassportInput & { expectedAccountRefreshToken: string },
): Promise<boolean> {
  return mutateMobileAccountVault((vault) => {
    const stored = vault.passports[passportVaultKey(input.realm, input.passportId)]
    // A passport that is not stored yields undefined here and so also answers false: this call
    // replaces but never adds. It leaves `signedOutAt` as it is.
    if (stored?.accountRefreshToken !== input.expectedAccountRefreshToken) return false
    storePassport(vault, input)
    return true
  })
}

/**
 * Hands on metadata only, no tokens. Unless `replacePassport` is set, the list is applied in the
 * 'patch-known' mode.
 */
export function patchMobileAccountMetadata(input: {
  realm: AuthRealm
  passportId: string
  memberships: readonly Membership[]
  replacePassport?: boolean
}): Promise<void> {
  const { realm, passportId, replacePassport } = input
  return mutateMobileAccountVault((vault) => {
    reconcileSavedAccountMetadata(vault, {
      realm,
      passportId,
      memberships: input.memberships.map((entry) => storedAccountMetadataFromMembership(entry, passportId)),
      passportMode: replacePassport ? 'replace-passport' : 'patch-known',
    })
  })
}

/**
 * Removes the account whatever token it holds, and leaves its passport entry stored.
 */
export function removeMobileSavedAccount(accountKey: string): Promise<void> {
  return mutateMobileAccountVault((vault) => removeResources(vault, (key) => key === accountKey))
}

/** Removes a person's sign-in with every account saved through it. */
export function removeMobilePassport(realm: AuthRealm, passportId: string): Promise<void> {
  return mutateMobileAccountVault((vault) => {
    delete vault.passports[passportVaultKey(realm, passportId)]
    // Collected before anything is deleted, because `removeResources` asks again about the active
    // key when the entry with its metadata is already gone. The realm is compared too, as
    // passports are kept per realm.
    const belonging = Object.entries(vault.resources)
      .filter(([, session]) => session.realm === realm && session.metadata.passportId === passportId)
      .map(([key]) => key)
    removeResources(vault, (key) => belonging.includes(key))
  })
}

/**
 * Drops only the passport's own token; accounts saved through it stay, and so does the active one.
 */
export function removeMobilePassportSession(realm: AuthRealm, passportId: string): Promise<void> {
  return mutateMobileAccountVault((vault) => {
    delete vault.passports[passportVaultKey(realm, passportId)]
  })
}

export function removeMobilePassportSessionIfCurrent(
  realm: AuthRealm,
  passportId: string,
  expectedAccountRefreshToken: string,
): Promise<boolean> {
  return mutateMobileAccountVault((vault) => {
    const key = passportVaultKey(realm, passportId)
    // False both for a passport that is gone and for one whose token has changed since the caller
    // read it.
    if (vault.passports[key]?.accountRefreshToken !== expectedAccountRefreshToken) return false
    delete vault.passports[key]
    return true
  })
}
