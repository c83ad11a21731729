import type { AuthHttpRequest } from './auth-api'
import type { AuthHttpResponse } from './auth-response'
import type { Membership } from './auth-schemas'

interface Refresh {
  accountId: string
  /** Issued for this token; from its first use on, this one is refused. */
  successor?: string
  isSpent?: boolean
}

/** Tokens differ between tests too: what one left unfinished must not answer for the next. */
let issued = 0

/** For tests: the auth service and one protected call, with refresh tokens that rotate as the real ones do. */
export class FakeAuthService {
  readonly calls: string[] = []
  readonly refreshTokens = new Map<string, Refresh>()
  readonly accessTokens = new Map<string, string>()
  readonly accounts = new Map<string, Membership>()
  /** Held answers are given when the test releases them. */
  hold: ((path: string) => Promise<void> | undefined) | null = null
  isOffline = false
  /** Fixed answers by path; a body that is a text is no JSON. */
  readonly script = new Map<string, [status: number, body: unknown]>()

  addAccount(id: string, fields: Partial<Membership> = {}): Membership {
    const account: Membership = {
      id,
      displayName: id.toUpperCase(),
      email: null,
      kind: 'personal',
      role: 'owner',
      orgId: null,
      orgName: null,
      passportId: `passport-${id}`,
      ...fields,
    }
    this.accounts.set(id, account)
    return account
  }

  issue(accountId: string) {
    const accessToken = `access-${accountId}-${++issued}`
    const refreshToken = `refresh-${accountId}-${issued}`
    this.accessTokens.set(accessToken, accountId)
    this.refreshTokens.set(refreshToken, { accountId })
    return { accessToken, refreshToken, membership: this.accounts.get(accountId) as Membership }
  }

  /** No access token given so far is accepted any more. */
  expireAccessTokens(): void {
    this.accessTokens.clear()
  }

  countCalls(path: string): number {
    return this.calls.filter((call) => call === path).length
  }

  fetch = async (url: string, request: AuthHttpRequest): Promise<AuthHttpResponse & Response> => {
    const { pathname } = new URL(url)
    this.calls.push(pathname)
    await this.hold?.(pathname)
    if (this.isOffline) throw new TypeError('Network request failed')
    const [status, body] = this.script.get(pathname) ?? this.answer(pathname, request)
    const text = JSON.stringify(body)
    const json = async () => {
      if (typeof body === 'string') throw new SyntaxError(body)
      return body
    }
    const response = { status, ok: status < 300, headers: new Headers(), text: async () => text, json }
    return response as unknown as AuthHttpResponse & Response
  }

  private answer(path: string, request: AuthHttpRequest): [number, unknown] {
    const body = JSON.parse(request.body ?? '{}')
    switch (path) {
      case '/api/auth/providers':
        return [200, { region: 'cn', methods: [{ type: 'password' }, { type: 'social', provider: 'apple' }] }]
      case '/api/auth/password/login':
        return [200, { status: 'ok', ...this.issue(body.username) }]
      case '/api/auth/token':
        return [200, { status: 'ok', ...this.issue(body.code) }]
      case '/api/auth/sso/discovery':
        return refuse(404, 'ORG_SSO_NOT_FOUND')
      case '/api/auth/refresh':
        return this.refresh(body.refreshToken)
      case '/api/auth/logout':
        return [200, { status: 'ok' }]
      case '/api/thing': {
        const accountId = this.accessTokens.get(request.headers.Authorization?.replace('Bearer ', '') ?? '')
        return accountId ? [200, { accountId }] : refuse(401, 'TOKEN_EXPIRED')
      }
      default:
        return refuse(404, 'NOT_FOUND')
    }
  }

  private refresh(token: string): [number, unknown] {
    const used = this.refreshTokens.get(token)
    if (!used || used.isSpent) return refuse(401, 'INVALID_REFRESH_TOKEN')
    for (const earlier of this.refreshTokens.values()) if (earlier.successor === token) earlier.isSpent = true
    const pair = this.issue(used.accountId)
    // Whoever lost an answer gets the same successor again.
    used.successor ??= pair.refreshToken
    return [200, { ...pair, refreshToken: used.successor }]
  }
}

function refuse(status: number, code: string): [number, unknown] {
  return [status, { error: { code, message: code } }]
}
