/*
 * Turns the parsed bodies of auth answers into typed values, member by member. A reader hands its
 * answer to membersOf and pulls members out by name; the first that does not fit ends the whole
 * read with a TypeError, so no half-read answer gets out. Larger answers reuse smaller readers: a
 * login outcome can hold a token pair, which in turn holds a membership. Nothing is kept between
 * calls, so the readers can run in any order.
 */
import type { DeletionAvailability, DeletionChallenge, LoginMethod } from 'tamber-shared/auth'
import { asRecord, readFlag, readName, readNumber, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import type { AuthRealm } from '../account-key'
import { recognizeLoginMethods } from '../login/flow/login-methods'

/** The answers of the auth service, as far as the phone reads them. Each reader throws where one does not fit. */
export type ReadAnswer<Answer> = (answer: unknown) => Answer

/**
 * Null means "does not fit". Other results, even false, 0 or an empty text, count as read.
 */
type ReadValue<Value> = (value: unknown) => Value | null

/** Names the member that does not fit, never its value: that may be a token. */
function membersOf(answer: unknown) {
  // Arrow functions are not hoisted, but misfit is defined by the time a reader calls this.
  const record: UnknownRecord = asRecord(answer) ?? misfit('answer')
  return {
    need: <Value>(name: string, read: ReadValue<Value>): Value => read(record[name]) ?? misfit(name),
    // Absent and null both give undefined, but a value that is present and wrong still throws.
    may: <Value>(name: string, read: ReadValue<Value>): Value | undefined =>
      record[name] == null ? undefined : (read(record[name]) ?? misfit(name)),
    // Checks only that the member is an array. An empty one passes, and the entries are left to
    // the caller.
    list: (name: string): unknown[] => (Array.isArray(record[name]) ? record[name] : misfit(name)),
  }
}
/**
 * The return type never lets "?? misfit(name)" stand after a read without widening its type.
 */
const misfit = (name: string): never => {
  throw new TypeError(`"${name}" does not fit`)
}

const readRealm: ReadValue<AuthRealm> = (value) => readOneOf(value, ['cn', 'global'])

/** One account: a personal one, or the person's place in an organisation. */
export interface Membership {
  id: string
  displayName: string
  email: string | null
  avatarUrl?: string | null
  kind: 'personal' | 'org'
  role: 'owner' | 'admin' | 'member'
  orgId: string | null
  orgName: string | null
  orgLogoUrl?: string | null
  passportId?: string
}
/**
 * A missing email, orgId or orgName becomes null, while a missing avatarUrl, orgLogoUrl or
 * passportId becomes undefined. An avatarUrl sent as null therefore also arrives as undefined.
 */
export const readMembership: ReadAnswer<Membership> = (answer) => {
  const { need, may } = membersOf(answer)
  return {
    id: need('id', readName),
    displayName: need('displayName', readText),
    email: may('email', readText) ?? null,
    avatarUrl: may('avatarUrl', readText),
    kind: need('kind', (kind) => readOneOf(kind, ['personal', 'org'])),
    role: need('role', (role) => readOneOf(role, ['owner', 'admin', 'member'])),
    orgId: may('orgId', readText) ?? null,
    orgName: may('orgName', readText) ?? null,
    orgLogoUrl: may('orgLogoUrl', readText),
    passportId: may('passportId', readText),
  }
}

/**
 * Check status first: it decides which other members exist.
 */
export type LoginOutcome =
  | (TokenPair & { status: 'ok'; accountRefreshToken?: string; accountDeletionRestored?: boolean })
  | {
      status: 'select_account'
      accounts: Membership[]
      loginTicket: string
      accountToken?: string
      accountRefreshToken?: string
      accountDeletionRestored?: boolean
    }
  | { status: 'binding_required'; bindTicket: string; bindType: string }
  | { status: 'sso_verification_required'; verificationTicket: string; channel: string; targetMasked: string }
export type CompletedLogin = Extract<LoginOutcome, { status: 'ok' }>

/**
 * "as const" keeps the literal texts; as a plain string array the list could not narrow status for
 * the switch. A new outcome needs an entry here, a member in LoginOutcome and a case below.
 */
const OUTCOMES = ['ok', 'select_account', 'binding_required', 'sso_verification_required'] as const
export const readLoginOutcome: ReadAnswer<LoginOutcome> = (answer) => {
  const { need, may, list } = membersOf(answer)
  const status = need('status', (value) => readOneOf(value, OUTCOMES))
  switch (status) {
    // The tokens and the membership lie beside status in the same object, so the pair is read from
    // the whole answer.
    case 'ok':
      return {
        status,
        ...readTokenPair(answer),
        accountRefreshToken: may('accountRefreshToken', readName),
        accountDeletionRestored: may('accountDeletionRestored', readFlag),
      }
    // One account that does not fit fails the whole answer; none is skipped. Since map also passes
    // the index, readMembership must not gain a second parameter with another meaning.
    case 'select_account':
      return {
        status,
        accounts: list('accounts').map(readMembership),
        loginTicket: need('loginTicket', readName),
        accountToken: may('accountToken', readName),
        accountRefreshToken: may('accountRefreshToken', readName),
        accountDeletionRestored: may('accountDeletionRestored', readFlag),
      }
    case 'binding_required':
      return { status, bindTicket: need('bindTicket', readName), bindType: need('bindType', readText) }
    case 'sso_verification_required':
      return {
        status,
        verificationTicket: need('verificationTicket', readName),
        channel: need('channel', readText),
        targetMasked: need('targetMasked', readText),
      }
  }
}

export interface TokenPair {
  accessToken: string
  refreshToken: string
  membership: Membership
}
/**
 * The nested membership must be an object before its own reader sees it. A wrong member inside is
 * reported by its bare name, such as "role", without "membership" before it.
 */
export const readTokenPair: ReadAnswer<TokenPair> = (answer) => {
  const { need } = membersOf(answer)
  return {
    accessToken: need('accessToken', readName),
    refreshToken: need('refreshToken', readName),
    membership: readMembership(need('membership', asRecord)),
  }
}

export interface AccountTokenPair {
  accountToken: string
  accountRefreshToken: string
}
export const readAccountTokenPair: ReadAnswer<AccountTokenPair> = (answer) => {
  const { need } = membersOf(answer)
  return {
    accountToken: need('accountToken', readName),
    accountRefreshToken: need('accountRefreshToken', readName),
  }
}

export const readAuthProviders: ReadAnswer<{ region: AuthRealm; methods: LoginMethod[] }> = (answer) => {
  const { need, list } = membersOf(answer)
  return { region: need('region', readRealm), methods: recognizeLoginMethods(list('methods')) }
}

export interface SsoOrgDiscovery {
  region: AuthRealm
  connections: { id: string; displayName: string }[]
}
export const readSsoDiscovery: ReadAnswer<SsoOrgDiscovery> = (answer) => {
  const { need, list } = membersOf(answer)
  return {
    region: need('region', readRealm),
    connections: list('connections').map((connection) => {
      // Renamed so that it does not shadow the outer need, which would look for id in the envelope
      // instead of the connection.
      const { need: needOf } = membersOf(connection)
      return { id: needOf('id', readName), displayName: needOf('displayName', readText) }
    }),
  }
}

/**
 * The entries come back unchecked, hence unknown.
 */
export const readDiscoveredMethods: ReadAnswer<unknown[]> = (answer) => membersOf(answer).list('methods')
export const readAccountMemberships: ReadAnswer<Membership[]> = (answer) =>
  membersOf(answer).list('memberships').map(readMembership)
/**
 * Keeps every member of the answer, though only status is checked. Status comes after the spread
 * so that the checked value wins. An answer that is no object spreads to nothing, and then
 * membersOf throws.
 */
export const readDesktopAuthorization: ReadAnswer<UnknownRecord & { status: string }> = (answer) => ({
  ...asRecord(answer),
  status: membersOf(answer).need('status', readText),
})
/**
 * Builds a reader for answers that carry no data beyond their status. With "sent" expected, an
 * answer of { status: 'ok' } throws '"status" does not fit'.
 */
const confirming =
  (status: string): ReadAnswer<void> =>
  (answer) =>
    void membersOf(answer).need('status', (value) => (value === status ? status : null))
export const readSent = confirming('sent')
export const readDone = confirming('ok')

export const readDeletionAvailability: ReadAnswer<DeletionAvailability> = (answer) => {
  const { need } = membersOf(answer)
  return {
    status: need('status', (value) => readOneOf(value, ['available', 'pending', 'processing', 'unavailable'])),
    graceDays: need('graceDays', readNumber),
  }
}
/**
 * The expiry stays a text here; whether it is a valid date is not checked.
 */
export const readDeletionChallenge: ReadAnswer<DeletionChallenge> = (answer) => {
  const { need } = membersOf(answer)
  return {
    receiptToken: need('receiptToken', readName),
    channel: need('channel', (value) => readOneOf(value, ['email', 'phone'])),
    targetMasked: need('targetMasked', readText),
    expiresAt: need('expiresAt', readText),
  }
}
export interface AccountDeletionStatus {
  status: 'pending' | 'processing' | 'completed' | 'cancelled'
  deleteAfter?: string | null
}
/**
 * A deleteAfter of null arrives as undefined, so test for both when using it.
 */
export const readAccountDeletionStatus: ReadAnswer<AccountDeletionStatus> = (answer) => {
  const { need, may } = membersOf(answer)
  return {
    status: need('status', (value) => readOneOf(value, ['pending', 'processing', 'completed', 'cancelled'])),
    deleteAfter: may('deleteAfter', readText),
  }
}
