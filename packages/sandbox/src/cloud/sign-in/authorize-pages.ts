/*
 * Signs people in through a browser page, in three steps tied together by two kinds of tickets. An
 * authorize route checks the query, stores it under a ticket and shows the people to choose from;
 * the form posts that ticket back and is redirected to the app with a code or an error. The token
 * route then swaps the code for a completed sign-in, if the verifier and the device match what the
 * first step stored. Social and organisation logins share this path and differ in the orgId they
 * carry.
 */
import { createHash } from 'node:crypto'
import { PENDING_OAUTH_MAX_AGE_MS } from 'tamber-shared/auth'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { escapeHtml, html, notFound, Refusal, redirect } from '../../server/reply.ts'
import { type RequestContext, type Routes, textField } from '../../server/router.ts'
import { PAGE_STYLE } from '../page-style.ts'
import type { Identity } from './identity.ts'
import { ORGANISATIONS } from './seeds.ts'
import { type SignIn, SOCIAL_PROVIDERS, type Vouched } from './sign-in.ts'
import { createTickets } from './tickets.ts'

/**
 * With the colon, as URL.protocol gives them.
 */
const APP_SCHEMES = ['zephyn:', 'zirarivo:', 'rorazazev:']

interface Authorization {
  deviceId: string
  redirectUri: string
  codeChallenge: string
  state: string
  /** Set when the person comes through an organisation. */
  orgId?: string
}

const TEXTS = {
  en: {
    title: (name: string) => `Continue with ${name}`,
    who: 'This is the sandbox: choose who you are.',
    newcomer: 'Someone new',
    newcomerHint: 'has to name an e-mail address first',
    cancel: 'Refuse',
  },
  zh: {
    title: (name: string) => `使用 ${name} 继续`,
    who: '这是沙盒环境：请选择您的身份。',
    newcomer: '新用户',
    newcomerHint: '需要先绑定邮箱地址',
    cancel: '拒绝',
  },
}

/** A code may go only to the app itself: its own schemes, or a page of this machine. */
function isRedirectTarget(text: string): boolean {
  // URL.parse gives null for text that is no address, where new URL would throw.
  const url = URL.parse(text)
  return url !== null && (APP_SCHEMES.includes(url.protocol) || isLoopbackUrl(text))
}

/** Sign-in in the system browser: a page to choose a person on, and the exchange of the code that it gives. */
export function authorizeRoutes(identity: Identity, signIn: SignIn): Routes {
  const { accounts, clock } = identity
  const authorizations = createTickets<Authorization>(clock, PENDING_OAUTH_MAX_AGE_MS)
  // Keyed by the code the app receives. A grant carries the whole authorization on, so that the
  // exchange can compare against it.
  const grants = createTickets<Authorization & { vouched: Vouched }>(clock, PENDING_OAUTH_MAX_AGE_MS)

  function begin({ url }: RequestContext, orgId?: string): string {
    const query = (name: string) => url.searchParams.get(name) ?? ''
    const authorization = {
      deviceId: query('device_id'),
      redirectUri: query('redirect_uri'),
      codeChallenge: query('code_challenge'),
      state: query('client_state'),
      ...(orgId && { orgId }),
    }
    // All of this is checked before a ticket exists, so the later redirect can parse redirectUri
    // without a test. A SHA-256 digest has 32 bytes, which base64url without padding writes as 43
    // characters.
    const sound =
      isRedirectTarget(authorization.redirectUri) &&
      authorization.deviceId !== '' &&
      authorization.state !== '' &&
      query('code_challenge_method') === 'S256' &&
      /^[\w-]{43}$/.test(authorization.codeChallenge)
    if (!sound) throw new Refusal(400, 'INVALID_PARAMS', 'This sign-in address is incomplete')
    return authorizations.issue(authorization)
  }

  function page(request: RequestContext, name: string, orgId?: string) {
    const ticket = begin(request, orgId)
    // zh-CN gives zh; a missing or other locale falls back to en.
    const locale = request.url.searchParams.get('ui_locale')?.startsWith('zh') ? 'zh' : 'en'
    const texts = TEXTS[locale]
    // Through an organisation, only its members are offered, and no newcomer.
    const people = accounts
      .people()
      .filter((person) => !orgId || accounts.memberships(person.id).some((account) => account.orgId === orgId))
    const choice = (value: string, label: string, hint: string) =>
      `<button name="person" value="${escapeHtml(value)}">${escapeHtml(label)}<small>${escapeHtml(hint)}</small></button>`
    return html(`<!doctype html><html lang="${locale}"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>${escapeHtml(texts.title(name))}</title><style>${PAGE_STYLE}</style>
<form method="post" action="/api/auth/authorize">
<h1>${escapeHtml(texts.title(name))}</h1><p>${texts.who}</p>
<input type="hidden" name="ticket" value="${ticket}">
${people.map((person) => choice(`id:${person.id}`, person.name, person.email ?? person.phone ?? '')).join('\n')}
${orgId ? '' : choice('new', texts.newcomer, texts.newcomerHint)}
<button class="plain" name="person" value="">${texts.cancel}</button></form>`)
  }

  return {
    'GET /api/auth/social/:provider/authorize': (request) => {
      const provider = request.params.provider ?? ''
      if (!SOCIAL_PROVIDERS.includes(provider)) throw notFound('This provider is not known')
      return page(request, provider[0]?.toUpperCase() + provider.slice(1))
    },
    'GET /api/auth/sso/:connection/authorize': (request) => {
      for (const organisation of ORGANISATIONS) {
        const connection = organisation.connections.find(({ id }) => id === request.params.connection)
        if (connection) return page(request, connection.displayName, organisation.id)
      }
      throw notFound('This organisation login is not known')
    },

    'POST /api/auth/authorize': ({ body }) => {
      // Taken, not just found: a page can be submitted once.
      const authorization = authorizations.take(body.ticket)
      if (!authorization) throw new Refusal(400, 'INVALID_PARAMS', 'This page is too old; go back to the app')
      const target = new URL(authorization.redirectUri)
      const choice = typeof body.person === 'string' ? body.person : ''
      // The refusing button posts an empty value and so ends in access_denied.
      if (choice) {
        // The prefix keeps person ids apart from the newcomer button: id:new would name a person
        // whose id is new, while plain new means somebody unknown.
        const vouched: Vouched =
          choice === 'new' ? { newcomer: 'New Person' } : { personId: choice.replace(/^id:/, '') }
        target.searchParams.set('code', grants.issue({ ...authorization, vouched }))
      } else target.searchParams.set('error', 'access_denied')
      // Goes back with a code and with an error alike, so the app can match the answer to its
      // request.
      target.searchParams.set('state', authorization.state)
      return redirect(target.href)
    },

    'POST /api/auth/token': ({ body }) => {
      // Taken before the checks, so a code is spent even when the verifier or the device turns out
      // wrong.
      const grant = grants.take(body.code)
      const challenge = createHash('sha256')
        .update(textField(body, 'codeVerifier', 256))
        .digest('base64url')
      if (!grant || grant.codeChallenge !== challenge || grant.deviceId !== body.deviceId)
        throw new Refusal(400, 'INVALID_AUTH_CODE', 'The authorization code is not valid')
      return signIn.complete(grant.vouched, grant.deviceId, grant.orgId)
    },
  }
}
