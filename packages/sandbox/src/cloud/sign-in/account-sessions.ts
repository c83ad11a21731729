/*
 * Serves the routes that renew, exchange and end sessions. Two kinds run side by side: an account
 * session belongs to a person, an access session to one membership. The account token picks a
 * membership and opens an access session for it; each kind is then refreshed with its own refresh
 * token and ended by its own logout.
 */
import { FEATURE_FLAGS_PATH } from 'tamber-shared/auth'
import { notFound, Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { Membership } from './accounts.ts'
import type { Identity } from './identity.ts'

/** How a device stays signed in, moves between a person's accounts, and signs out. */
export function accountSessionRoutes(identity: Identity): Routes {
  const { accounts, sessions } = identity
  const pair = (account: Membership, session: Parameters<Identity['accessTokenFor']>[1], refreshToken: string) => ({
    accessToken: identity.accessTokenFor(account, session),
    refreshToken,
    membership: account,
  })

  return {
    'POST /api/auth/refresh': ({ body }) => {
      const deviceId = textField(body, 'deviceId', 128)
      const { session, refreshToken } = sessions.refresh('access', textField(body, 'refreshToken'), deviceId)
      // The owner of an access session is a membership id, and the account may be gone by now, so
      // it is looked up again.
      const account = accounts.membership(session.owner)
      if (!account) throw new Refusal(401, 'SESSION_REVOKED', 'The account is gone')
      return pair(account, session, refreshToken)
    },
    'POST /api/auth/logout': (request) => {
      sessions.end(identity.caller(request).session.id)
      return { status: 'ok' }
    },

    'GET /api/auth/account': (request) => ({
      memberships: accounts.memberships(identity.callingPerson(request).person.id),
    }),
    'POST /api/auth/account/exchange': (request) => {
      const { person, session } = identity.callingPerson(request)
      const account = accounts.membership(textField(request.body, 'membershipId', 128))
      // An unknown id gives undefined here, so it gets the same 404 as somebody else's account.
      if (account?.passportId !== person.id) throw notFound('This account is not yours')
      // Opens on the device of the account session, which itself stays open.
      const opened = sessions.open('access', account.id, session.deviceId)
      return pair(account, opened.session, opened.refreshToken)
    },
    'POST /api/auth/account/refresh': ({ body }) => {
      const deviceId = textField(body, 'deviceId', 128)
      const { session, refreshToken } = sessions.refresh('account', textField(body, 'accountRefreshToken'), deviceId)
      // The owner here is the person's id, which callingPerson reads back from sub.
      const accountToken = identity.tokens.issue({
        sub: session.owner,
        use: 'account',
        sessionId: session.id,
        deviceId,
      })
      return { accountToken, accountRefreshToken: refreshToken }
    },
    'POST /api/auth/account/logout': (request) => {
      sessions.end(identity.callingPerson(request).session.id)
      return { status: 'ok' }
    },

    'GET /api/me': (request) => identity.caller(request).account,
    [`GET ${FEATURE_FLAGS_PATH}`]: (request) => {
      // Called for its 401 alone; the answer doesn't depend on who asks.
      identity.caller(request)
      return { isCanary: false }
    },
  }
}
