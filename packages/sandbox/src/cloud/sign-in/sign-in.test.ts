/*
 * Drives one sandbox over HTTP through the sign-in flows and checks the answers by status and
 * error code. All tests share that sandbox, so sessions and people from one are still there in the
 * next. The control client supplies what a person would otherwise read or wait for, such as a code
 * that was sent or the expiry of access tokens.
 */
import { createHash } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { startTestSandbox, type TestSandbox } from '../../testing/test-sandbox.ts'

let sandbox: TestSandbox
beforeAll(async () => {
  sandbox = await startTestSandbox()
})
afterAll(() => sandbox.close())

/**
 * Returns the body alone: a refusal shows in `error.code`, a success in the new tokens.
 */
const refresh = async (refreshToken: string, deviceId: string) =>
  (await sandbox.call('POST', '/api/auth/refresh', { body: { refreshToken, deviceId } })).body

test('a refresh token stays good until its successor is used', async () => {
  const { refreshToken, deviceId } = await sandbox.signIn('ada@example.com')
  // Treated as an answer that never arrived, so the old token is sent once more.
  const lost = await refresh(refreshToken, deviceId)
  const repeated = await refresh(refreshToken, deviceId)
  expect(repeated.refreshToken).toBe(lost.refreshToken)
  // This refusal comes before the session is written, so the accepted pair stays as it was and the
  // next line can still use the same token.
  expect((await refresh(repeated.refreshToken, 'another-device')).error.code).toBe('DEVICE_MISMATCH')
  // The first use of the successor by its own device; it pushes the original token out of the
  // accepted pair.
  expect((await refresh(repeated.refreshToken, deviceId)).membership.id).toBe('ada')
  expect((await refresh(refreshToken, deviceId)).error.code).toBe('REFRESH_TOKEN_REVOKED')
})

test('an expired access token is refused, its refresh goes on; after the sign-out neither holds', async () => {
  const { accessToken, refreshToken, deviceId } = await sandbox.signIn('ada@example.com')
  await sandbox.control.expireAccessTokens()
  const late = await sandbox.call('GET', '/api/me', { token: accessToken })
  expect([late.status, late.body.error.code]).toEqual([401, 'TOKEN_EXPIRED'])
  // Expiry touches access tokens only; the session behind the refresh token goes on.
  const renewed = await refresh(refreshToken, deviceId)
  // Signs out with the renewed token, since the first one has expired by now.
  await sandbox.call('POST', '/api/auth/logout', { token: renewed.accessToken, body: {} })
  expect((await sandbox.call('GET', '/api/me', { token: renewed.accessToken })).body.error.code).toBe('INVALID_TOKEN')
  expect((await refresh(renewed.refreshToken, deviceId)).error.code).toBe('SESSION_REVOKED')
})

test('a code signs in once, after the captcha where one is asked for', async () => {
  const email = 'captcha@example.com'
  const ask = (captchaToken?: string) =>
    sandbox.call('POST', '/api/auth/email/request-code', { body: { email, captchaToken } })
  const first = await ask()
  expect([first.status, first.body.error.code]).toEqual([403, 'CAPTCHA_REQUIRED'])
  const { token } = (await sandbox.call('POST', '/api/auth/captcha', { body: {} })).body
  expect((await ask(token)).body).toEqual({ status: 'sent' })

  const code = await sandbox.control.codeFor(email)
  const verify = () => sandbox.call('POST', '/api/auth/email/verify-code', { body: { email, code, deviceId: 'phone' } })
  expect((await verify()).body.status).toBe('ok')
  expect((await verify()).body.error.code).toBe('INVALID_CODE')
})

test('a browser sign-in gives its code only to the app that began it', async () => {
  // PKCE asks for at least 43 characters. The authorization carries only the SHA-256 of this; the
  // verifier itself follows with the exchange.
  const verifier = 'v'.repeat(43)
  const authorize = (redirectUri: string) => {
    const query = new URLSearchParams({
      client_type: 'mobile',
      device_id: 'phone',
      redirect_uri: redirectUri,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      client_state: 'state-1',
    })
    return sandbox.call('GET', `/api/auth/sso/aurora-staff/authorize?${query}`)
  }
  expect((await authorize('https://elsewhere.example/auth')).status).toBe(400)

  // Plays the browser: loads the page, takes the ticket out of its form, picks a person and reads
  // the code off the redirect. Each call begins a new authorization, so each exchange below has a
  // code of its own.
  const choose = async (person: string) => {
    const page = await authorize('zephyn://auth')
    const ticket = /name="ticket" value="([^"]+)"/.exec(page.body)?.[1]
    const answer = await sandbox.call('POST', '/api/auth/authorize', { body: { ticket, person } })
    const target = new URL(answer.headers.get('location') ?? '')
    expect([target.protocol, target.searchParams.get('state')]).toEqual(['zephyn:', 'state-1'])
    return target.searchParams.get('code')
  }
  const exchange = async (code: string | null, codeVerifier: string) =>
    (await sandbox.call('POST', '/api/auth/token', { body: { code, codeVerifier, deviceId: 'phone' } })).body
  expect((await exchange(await choose('id:grace'), 'guessed')).error.code).toBe('INVALID_AUTH_CODE')
  // Grace has two accounts but isn't asked which: the connection belongs to Aurora, and that
  // settles it.
  expect((await exchange(await choose('id:grace'), verifier)).membership).toMatchObject({
    kind: 'org',
    orgId: 'org-aurora',
  })
  expect((await exchange(await choose('id:vera'), verifier)).status).toBe('sso_verification_required')
  // Ada proves who she is, but has no membership at Aurora.
  expect((await exchange(await choose('id:ada'), verifier)).error.code).toBe('FORBIDDEN')
})

test('a confirmed deletion signs every device out, and a new sign-in takes it back', async () => {
  const email = 'mortal@example.com'
  await sandbox.control.addPerson({ name: 'Mortal', email })
  const { accessToken: token } = await sandbox.signIn(email)
  const call = async (step: string, body: object) =>
    (await sandbox.call('POST', `/api/auth/account/deletion/${step}`, { token, body })).body
  const { receiptToken } = await call('challenge', { locale: 'en' })
  // Nothing is confirmed yet, and that reads as `cancelled`, just as a deletion taken back does at
  // the end.
  expect(await call('status', { receiptToken })).toEqual({ status: 'cancelled' })
  const code = await sandbox.control.codeFor(email)
  // A wrong code doesn't use up the challenge: the same receipt goes through with the right one
  // below.
  expect((await call('confirm', { receiptToken, code: 'wrong', acknowledged: true })).error.code).toBe(
    'ACCOUNT_DELETION_CHALLENGE_INVALID',
  )
  expect((await call('confirm', { receiptToken, code, acknowledged: true })).status).toBe('pending')
  expect((await sandbox.call('GET', '/api/me', { token })).status).toBe(401)

  const body = { username: email, password: 'test', deviceId: 'phone' }
  expect((await sandbox.call('POST', '/api/auth/password/login', { body })).body.accountDeletionRestored).toBe(true)
  // The token sent along ended with the confirmation, so this answer has to rest on the receipt.
  expect(await call('status', { receiptToken })).toEqual({ status: 'cancelled' })
})
