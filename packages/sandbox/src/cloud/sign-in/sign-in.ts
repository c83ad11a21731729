/*
 * Answers the sign-in routes: password, codes, social providers, organisations and the steps that
 * follow them. Each proof of who someone is leads to `complete`, which asks for a contact, asks
 * for a second check or goes on to `admitted`. There the person gets a session for their list of
 * accounts, and then either an open account or a choice between several. Tickets carry a login
 * from one request to the next; those for a binding, a second check or a choice of account are
 * taken only once the step has succeeded, so a mistake can be corrected.
 */
import { timingSafeEqual } from 'node:crypto'
import { type AuthProviders, CAPTCHA_REQUIRED, type LoginMethod } from 'tamber-shared/auth'
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import { optionalText, type RequestContext, type Routes, textField } from '../../server/router.ts'
import type { AccountDeletions } from './account-deletion.ts'
import {
  findOrganisation,
  isEmail,
  isPhone,
  type Membership,
  maskContact,
  normalizeContact,
  type Person,
} from './accounts.ts'
import type { Identity } from './identity.ts'
import { createTickets, type Tickets } from './tickets.ts'

/**
 * Feeds both the methods shown to the app and the check of `:provider` in the route, so the two
 * can't drift apart.
 */
export const SOCIAL_PROVIDERS = ['google', 'wechat', 'apple']

/** Who an identity provider vouches for: someone we know, or someone who must first name a contact. */
export type Vouched = { personId: string } | { newcomer: string }

/**
 * The two ticket stores are handed out because the routes here only redeem such tickets; whoever
 * holds this object issues them.
 */
export interface SignIn {
  routes: Routes
  /** The outcome of a login that has proved who it is. `orgId`: came through that organisation, so no choice is left. */
  complete(vouched: Vouched, deviceId: string, orgId?: string): object
  captchas: Tickets<true>
  /** Stand-ins for what a social app on the phone hands over; each is good once. */
  socialCredentials: Tickets<{ provider: string; vouched: Vouched }>
}

/**
 * One answer for a ticket that is unknown, used, expired or brought by another device; `find`
 * gives null for the first three without saying which.
 */
const tooLate = () => new Refusal(400, 'INVALID_AUTH_CODE', 'This sign-in took too long; start again')

export function createSignIn(identity: Identity, deletions: AccountDeletions, password: string): SignIn {
  const { accounts, codes, clock } = identity
  // `common` waits here so that the later choice of an account still returns the account refresh
  // token of the login that began it.
  const logins = createTickets<{ personId: string; deviceId: string; common: object }>(clock)
  const bindings = createTickets<{ name: string; deviceId: string }>(clock)
  const checks = createTickets<{ person: Person; contact: string; deviceId: string; orgId: string }>(clock)
  const captchas = createTickets<true>(clock)
  const socialCredentials = createTickets<{ provider: string; vouched: Vouched }>(clock)

  // The last step of a sign-in. This session belongs to one account, while the one opened in
  // `admitted` belongs to the person.
  function opened(account: Membership, deviceId: string, common: object): object {
    const { session, refreshToken } = identity.sessions.open('access', account.id, deviceId)
    const accessToken = identity.accessTokenFor(account, session)
    return { status: 'ok', membership: account, accessToken, refreshToken, ...common }
  }

  // Call this only when nothing is left to prove: it takes back a pending deletion and opens a
  // session straight away.
  function admitted(person: Person, deviceId: string, orgId?: string): object {
    const restored = deletions.restore(person.id)
    const memberships = accounts.memberships(person.id)
    const passport = identity.sessions.open('account', person.id, deviceId)
    const common = {
      accountRefreshToken: passport.refreshToken,
      ...(restored && { accountDeletionRestored: true }),
    }
    // With an organisation given, only the membership there will do. Without one, a single
    // membership leaves nothing to ask. Grace, who has a personal account and one at Aurora, gets
    // the latter through the organisation, but with her password she has two and must choose.
    const only = orgId
      ? memberships.find((account) => account.orgId === orgId)
      : memberships.length === 1 && memberships[0]
    if (only) return opened(only, deviceId, common)
    if (orgId) throw new Refusal(403, 'FORBIDDEN', 'This person does not belong to the organisation')
    const loginTicket = logins.issue({ personId: person.id, deviceId, common })
    // Names the same session as `accountRefreshToken`, so ending that session concerns both.
    const accountToken = identity.tokens.issue({
      sub: person.id,
      use: 'account',
      sessionId: passport.session.id,
      deviceId,
    })
    return { status: 'select_account', accounts: memberships, loginTicket, accountToken, ...common }
  }

  // A newcomer leaves with a ticket only. Once a contact is proved, the binding route comes back
  // here with a person's id.
  function complete(vouched: Vouched, deviceId: string, orgId?: string): object {
    if ('newcomer' in vouched)
      return {
        status: 'binding_required',
        bindTicket: bindings.issue({ name: vouched.newcomer, deviceId }),
        bindType: 'email',
      }
    const person = accounts.person(vouched.personId)
    if (!person) throw new Refusal(401, 'ACCOUNT_UNAVAILABLE', 'The account is not available')
    identity.admit(person)
    const contact = person.email ?? person.phone
    // The second check belongs to organisation sign-in: Vera is asked for a code when she comes
    // through Aurora, but not when she uses her password.
    if (!orgId || person.behaviour !== 'second-check' || !contact) return admitted(person, deviceId, orgId)
    return {
      status: 'sso_verification_required',
      verificationTicket: checks.issue({ person, contact, deviceId, orgId }),
      channel: contact.includes('@') ? 'email' : 'phone',
      targetMasked: maskContact(contact),
    }
  }

  /** Whoever proves a contact that nobody has signs up with it. */
  function personOf(contact: string, name = contact.split('@')[0] ?? contact): Person {
    const fields = isEmail(contact) ? { email: contact } : { phone: contact }
    return accounts.findPerson(contact) ?? accounts.addPerson({ name, ...fields })
  }

  // `kind` names both the field in the body and the form it must have. Normalizing comes first, so
  // codes and people are looked up under one spelling.
  const contactOf = ({ body }: RequestContext, kind: string) => {
    const contact = normalizeContact(textField(body, kind, 254))
    if (!(kind === 'email' ? isEmail(contact) : isPhone(contact))) throw invalidParams(`This is no ${kind} contact`)
    return contact
  }
  const requestCode = (kind: 'email' | 'phone') => (request: RequestContext) => {
    const contact = contactOf(request, kind)
    // An unknown contact is no error: it is sent a code as well, and `verifyCode` signs it up.
    const person = accounts.findPerson(contact)
    identity.admit(person)
    // Taken, not just found, so each further request for a code needs a new captcha.
    if (person?.behaviour === 'captcha' && !captchas.take(optionalText(request.body, 'captchaToken')))
      throw new Refusal(CAPTCHA_REQUIRED.status, CAPTCHA_REQUIRED.code, 'Solve the captcha first')
    codes.send('sign-in', contact)
    return { status: 'sent' }
  }
  const verifyCode = (kind: 'email' | 'phone') => (request: RequestContext) => {
    const contact = contactOf(request, kind)
    const deviceId = textField(request.body, 'deviceId', 128)
    // Only a lookup: the person is added by `personOf` after the code has been checked. Adding
    // earlier would create people for contacts that nobody proved.
    identity.admit(accounts.findPerson(contact))
    codes.check('sign-in', contact, request.body.code)
    return complete({ personId: personOf(contact).id }, deviceId)
  }
  // Uses `find`, so the ticket survives both the request for a code and a wrong code; the verify
  // route takes it at the end.
  const bindingOf = ({ body }: RequestContext) => {
    const ticket = bindings.find(body.bindTicket)
    const contact = normalizeContact(textField(body, 'contact', 254))
    if (!ticket) throw tooLate()
    if (!isEmail(contact) && !isPhone(contact)) throw invalidParams('This is no contact')
    return { ticket, contact }
  }
  // Ties the second check to the device that began it, for sending the code as well as for
  // checking it.
  const checkOf = ({ body }: RequestContext) => {
    const ticket = checks.find(body.verificationTicket)
    if (!ticket || ticket.deviceId !== body.deviceId) throw tooLate()
    return ticket
  }

  const methods: LoginMethod[] = [
    { type: 'email_code' },
    { type: 'phone_code' },
    { type: 'password' },
    ...SOCIAL_PROVIDERS.map((provider) => ({ type: 'social' as const, provider })),
  ]

  const routes: Routes = {
    'GET /api/auth/providers': (): AuthProviders => ({ region: 'cn', methods }),

    'POST /api/auth/password/login': ({ body }) => {
      const person = accounts.findPerson(textField(body, 'username', 254))
      const deviceId = textField(body, 'deviceId', 128)
      // Comes before the comparison, so a refusal from here is given whatever the password was.
      identity.admit(person)
      const given = Buffer.from(typeof body.password === 'string' ? body.password : '')
      const expected = Buffer.from(password)
      // `timingSafeEqual` throws on buffers of different length, hence the comparison of lengths
      // before it. An unknown name and a wrong password get the same answer.
      if (!person || given.length !== expected.length || !timingSafeEqual(given, expected))
        throw new Refusal(401, 'INVALID_CREDENTIALS', 'The name or the password is not right')
      return complete({ personId: person.id }, deviceId)
    },

    'POST /api/auth/discovery': (request) => {
      // Looks up what follows the @. Without an organisation, or with one that has no connections,
      // only code and password are offered.
      const organisation = findOrganisation(contactOf(request, 'email').split('@')[1] ?? '')
      const sso = (organisation?.connections ?? []).map(({ id, displayName }) => ({
        type: 'sso' as const,
        connectionId: id,
        label: displayName,
      }))
      return { methods: [...sso, { type: 'email_code' }, { type: 'password' }] satisfies LoginMethod[] }
    },
    'POST /api/auth/sso/discovery': ({ body }) => {
      // Here an unknown organisation is an error, unlike in the discovery by e-mail, which has
      // other methods to fall back on.
      const organisation = findOrganisation(textField(body, 'org', 253))
      if (!organisation) throw new Refusal(404, 'ORG_SSO_NOT_FOUND', 'This organisation is not known')
      return { region: 'cn', connections: organisation.connections }
    },

    'POST /api/auth/email/request-code': requestCode('email'),
    'POST /api/auth/phone/request-code': requestCode('phone'),
    'POST /api/auth/email/verify-code': verifyCode('email'),
    'POST /api/auth/phone/verify-code': verifyCode('phone'),

    'POST /api/auth/social/:provider': ({ body, params }) => {
      const provider = params.provider ?? ''
      if (!SOCIAL_PROVIDERS.includes(provider))
        throw new Refusal(404, 'SOCIAL_PROVIDER_UNAVAILABLE', 'This provider is not known')
      // Spent at once, even when it turns out to be for another provider.
      const credential = socialCredentials.take(body.idToken ?? body.code)
      // A missing credential gives undefined, which equals no provider's name, so this one test
      // covers both cases and the credential is certain to exist below.
      if (credential?.provider !== provider)
        throw new Refusal(401, 'INVALID_CREDENTIALS', `${provider} does not vouch for this`)
      return complete(credential.vouched, textField(body, 'deviceId', 128))
    },

    'POST /api/auth/select-account': ({ body }) => {
      const login = logins.find(body.loginTicket)
      const account = accounts.membership(textField(body, 'accountId', 128))
      if (!login || login.deviceId !== body.deviceId) throw tooLate()
      // An unknown account has no `passportId` to match, so it gets the same answer as an account
      // of someone else.
      if (account?.passportId !== login.personId) throw notFound('This account is not yours')
      // Taken only after both checks, so a wrong choice can be followed by a right one.
      logins.take(body.loginTicket)
      return opened(account, login.deviceId, login.common)
    },

    'POST /api/auth/binding/request-code': (request) => {
      codes.send('binding', bindingOf(request).contact)
      return { status: 'sent' }
    },
    'POST /api/auth/binding/verify': (request) => {
      const { ticket, contact } = bindingOf(request)
      if (ticket.deviceId !== request.body.deviceId) throw tooLate()
      codes.check('binding', contact, request.body.code)
      bindings.take(request.body.bindTicket)
      // The provider's name for the newcomer counts only if the contact is new; a person who
      // already has this contact keeps their own.
      return complete({ personId: personOf(contact, ticket.name).id }, ticket.deviceId)
    },

    'POST /api/auth/sso/verification/request-code': (request) => {
      codes.send('second-check', checkOf(request).contact)
      return { status: 'sent' }
    },
    'POST /api/auth/sso/verification/verify': (request) => {
      const { person, contact, deviceId, orgId } = checkOf(request)
      codes.check('second-check', contact, request.body.code)
      checks.take(request.body.verificationTicket)
      // Goes to `admitted` directly, because `complete` would ask for the second check again.
      return admitted(person, deviceId, orgId)
    },
  }
  return { routes, complete, captchas, socialCredentials }
}
