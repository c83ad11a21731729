/*
 * Checks what the app accepts from the challenge page: the messages it posts and the addresses it
 * may load. Messages are built as JSON text, the form in which the page sends them.
 */
import { expect, test } from 'vitest'
import { isAllowedLoginCaptchaNavigation, parseCaptchaWebViewMessage } from './login-captcha'

const message = (fields: object) => JSON.stringify({ type: 'zephyn-captcha', ...fields })

// The first two rows sit on either side of the token limit, 2048 characters passing and 2049 not.
// The text "null" is valid JSON but holds no record.
test.each([
  [message({ ok: true, token: 'a'.repeat(2048) }), { ok: true, token: 'a'.repeat(2048) }],
  [message({ ok: true, token: 'a'.repeat(2049) }), null],
  [message({ ok: true, token: '' }), null],
  [message({ ok: false }), { ok: false, code: 'unknown' }],
  ['null', null],
  ['{"type":"other","ok":true,"token":"x"}', null],
])('the page says %.40s', (text, parsed) => {
  expect(parseCaptchaWebViewMessage(text)).toEqual(parsed)
})

const page = 'https://auth.example/api/auth/captcha?theme=dark'
// The query may differ, but another port makes another origin.
test.each([
  ['https://auth.example/api/auth/captcha?again=1', true, true],
  ['https://auth.example:444/api/auth/captcha', true, false],
  ['https://auth.example/elsewhere', true, false],
  ['about:srcdoc', false, true],
  ['https://tracker.example/', false, false],
])('%s in the top frame (%s) may load: %s', (url, isTopFrame, allowed) => {
  expect(isAllowedLoginCaptchaNavigation({ url, isTopFrame }, page)).toBe(allowed)
})

// Each address is compared with itself, so only the protocol and the host can decide.
test('plain http passes on this machine only', () => {
  const local = 'http://127.0.0.1:4000/api/auth/captcha'
  const remote = 'http://auth.example/api/auth/captcha'
  expect(isAllowedLoginCaptchaNavigation({ url: local, isTopFrame: true }, local)).toBe(true)
  expect(isAllowedLoginCaptchaNavigation({ url: remote, isTopFrame: true }, remote)).toBe(false)
})
