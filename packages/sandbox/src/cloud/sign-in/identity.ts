import type { Clock } from 'tamber-shared/clock'
import { Refusal, rateLimited } from '../../server/reply.ts'
import type { RequestContext } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Outbox } from '../outbox.ts'
import { type AccessTokens, createAccessTokens } from './access-tokens.ts'
import { type Accounts, createAccounts, type Membership, type Person } from './accounts.ts'
import { type Codes, createCodes } from './codes.ts'
import { ORGANISATIONS } from './seeds.ts'
import { createSessions, type Session, type Sessions } from './sessions.ts'

/** Who is asking: an account on one of its devices. */
export interface Caller {
  account: Membership
  deviceId: string
  session: Session
}

/** Enough for what only asks which device of which account sends a request. */
export interface CallerSource {
  caller(request: RequestContext): { account: { id: string }; deviceId: string }
}

/** What every topic that knows people needs: the accounts, their tokens, and who sends a request. */
export interface Identity {
  clock: Clock
  accounts: Accounts
  tokens: AccessTokens
  sessions: Sessions
  codes: Codes
  outbox: Outbox
  /** Throws the 401 that fits when the header names nobody who is signed in. */
  authenticate(authorization: string | undefined): Caller
  caller(request: RequestContext): Caller
  /** The person named by an account token. */
  callingPerson(request: RequestContext): { person: Person; session: Session }
  accessTokenFor(account: Membership, session: Session): string
  /** Stops people whose account fails on purpose. */
  admit(person: Person | null): void
}

export function createIdentity(state: State, clock: Clock, outbox: Outbox): Identity {
  const accounts = createAccounts(state)
  const tokens = createAccessTokens(state, clock)
  const sessions = createSessions(state, clock, tokens.deriveSecret)

  function authenticate(authorization: string | undefined): Caller {
    const claims = tokens.read(authorization, 'access')
    const session = sessions.find(claims.sessionId)
    if (!session) throw new Refusal(401, 'INVALID_TOKEN', 'The session has ended')
    const account = accounts.membership(claims.sub)
    if (!account || accounts.person(account.passportId)?.behaviour === 'suspended')
      throw new Refusal(401, 'ACCOUNT_UNAVAILABLE', 'The account is not available')
    return { account, deviceId: claims.deviceId, session }
  }

  return {
    clock,
    accounts,
    tokens,
    sessions,
    codes: createCodes(clock, outbox),
    outbox,
    authenticate,
    caller: (request) => authenticate(request.headers.authorization),
    callingPerson(request) {
      const claims = tokens.read(request.headers.authorization, 'account')
      const session = sessions.find(claims.sessionId)
      const person = accounts.person(claims.sub)
      if (!session || !person) throw new Refusal(401, 'INVALID_TOKEN', 'The session has ended')
      return { person, session }
    },
    accessTokenFor(account, session) {
      const orgSlug = ORGANISATIONS.find((org) => org.id === account.orgId)?.slug
      const { id: sessionId, deviceId } = session
      return tokens.issue({ sub: account.id, use: 'access', sessionId, deviceId, ...(orgSlug && { orgSlug }) })
    },
    admit(person) {
      if (person?.behaviour === 'rate-limited') throw rateLimited(30)
      if (person?.behaviour === 'out-of-order')
        throw new Refusal(503, 'SERVICE_UNAVAILABLE', 'The service is not available')
    },
  }
}
