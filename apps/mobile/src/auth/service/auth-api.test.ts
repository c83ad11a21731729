/*
 * Checks how ZephynAuthClient turns answers, delays and names from its caller into errors and
 * addresses. A hand-written fetch takes the place of the network: clientOf builds a client around
 * it, and answering does so for one fixed response. The tests then look at the error that comes
 * out or at the requests that went in.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { type AuthClientOptions, ZephynAuthClient } from './auth-api'

/**
 * The two slashes at the end of the address have to disappear, as the expected addresses in the
 * path test show. The options come last, so a test can replace a default.
 */
function clientOf(fetch: AuthClientOptions['fetch'], options: Partial<AuthClientOptions> = {}) {
  return new ZephynAuthClient({
    baseUrl: 'https://auth.example//',
    region: 'cn',
    deviceId: 'phone',
    clientType: 'mobile',
    fetch,
    ...options,
  })
}
const answering = (status: number, body: string, headers: Record<string, string> = {}) =>
  clientOf(async () => new Response(body, { status, headers }))

afterEach(() => void vi.useRealTimers())

// A code may stand at the top level or inside error, but one without the expected form, such as a
// row of digits, gives way to AUTH_REQUEST_FAILED. With 429 the status decides, even over an HTML
// body, and the service's own code moves to serverCode.
test.each([
  [
    { status: 400, body: '{"code":"DEVICE_MISMATCH"}' },
    { code: 'DEVICE_MISMATCH', statusCode: 400 },
  ],
  [{ status: 400, body: '{"error":{"code":"13800138000"}}' }, { code: 'AUTH_REQUEST_FAILED' }],
  [{ status: 400, body: '{"error":{"code":"sk-live-123"}}' }, { code: 'AUTH_REQUEST_FAILED' }],
  [
    { status: 503, body: '<html>' },
    { code: 'INVALID_RESPONSE', statusCode: 503 },
  ],
  [
    { status: 200, body: '{"accessToken":1}' },
    { code: 'INVALID_RESPONSE', statusCode: 200 },
  ],
  [
    { status: 429, body: '<html>' },
    { code: 'RATE_LIMITED', message: 'Too many requests', serverCode: undefined },
  ],
  [
    { status: 429, body: '{"error":{"code":"SLOW","message":"m"}}' },
    { code: 'RATE_LIMITED', serverCode: 'SLOW' },
  ],
])('%j is reported as %j', async ({ status, body }, expected) => {
  await expect(answering(status, body).refresh('token')).rejects.toMatchObject(expected)
})

// A date is measured against the server's own date header: 10:00:30 less 10:00:00 leaves 30,000
// ms, counted from the phone's time. A date already past gives 0, and unreadable text gives no
// time at all.
test.each([
  ['120', undefined, 120_000],
  ['Tue, 01 Jul 2025 10:00:30 GMT', 'Tue, 01 Jul 2025 10:00:00 GMT', 30_000],
  ['Tue, 01 Jul 2025 09:00:00 GMT', 'Tue, 01 Jul 2025 10:00:00 GMT', 0],
  ['soon', undefined, undefined],
])('after "retry-after: %s" with date %s the next try waits %s ms', async (retryAfter, date, wait) => {
  // Only Date is faked: the sum needs a fixed present, while timers go on as usual.
  vi.useFakeTimers({ now: 1_000_000_000_000, toFake: ['Date'] })
  const client = answering(429, '{}', { 'retry-after': retryAfter, ...(date && { date }) })
  const retryAt = wait === undefined ? undefined : 1_000_000_000_000 + wait
  await expect(client.getProviders()).rejects.toMatchObject({ retryAt })
})

test('only a refresh waits for its answer without limit', async () => {
  const clock = new ManualClock()
  const requests: { signal?: AbortSignal }[] = []
  const client = clientOf(
    (_url, request) => {
      requests.push(request)
      // This request ends only by being aborted, so the code that comes out tells who ended it.
      return new Promise((_resolve, reject) => request.signal?.addEventListener('abort', () => reject(new Error())))
    },
    { clock },
  )
  const providers = client.getProviders().catch((error) => error.code)
  const cancelled = new AbortController()
  const poll = client.pollDesktopAuthorization('secret', { signal: cancelled.signal }).catch((error) => error.code)
  void client.refresh('token')
  cancelled.abort()
  // This reaches the default limit and ends getProviders. No timer may be left afterwards: the
  // cancelled poll gives its own back, and the refresh starts none.
  await clock.advance(15_000)
  expect([await providers, await poll]).toEqual(['REQUEST_TIMEOUT', 'USER_CANCELLED'])
  expect(requests.at(-1)?.signal).toBeUndefined()
  expect(clock.pending).toBe(0)
})

test('names from outside stay within their part of the path', async () => {
  const urls: string[] = []
  const client = clientOf(async (url) => {
    urls.push(url)
    return new Response('{}', { status: 400 })
  })
  // The slash is encoded, so the name stays one segment and cannot climb to the refresh path. The
  // 400 only ends the call; its error does not matter here.
  await client.exchangeNativeSocial('../refresh', {}).catch(() => undefined)
  urls.push(
    client.buildAuthorizeUrl({
      kind: 'sso',
      providerOrConnectionId: 'a/b',
      redirectUri: 'zephyn://auth',
      codeChallenge: 'c',
      state: 's',
    }),
  )
  expect(urls).toEqual([
    'https://auth.example/api/auth/social/..%2Frefresh',
    'https://auth.example/api/auth/sso/a%2Fb/authorize?client_type=mobile&device_id=phone&redirect_uri=zephyn%3A%2F%2Fauth&code_challenge=c&code_challenge_method=S256&client_state=s',
  ])
})
