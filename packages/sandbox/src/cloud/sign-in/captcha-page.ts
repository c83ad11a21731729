/*
 * Serves a small captcha page and, at the same path, the POST that issues its token. The first
 * button fetches a token and posts it as JSON to whatever shows the page: a hostPage object, a
 * React Native web view, or the parent window. A failed fetch is reported as network and the
 * second button as rejected, so an app can be shown either failure.
 */
import { randomBytes } from 'node:crypto'
import { CAPTCHA_CHALLENGE_PAGE_PATH } from 'tamber-shared/auth'
import { html } from '../../server/reply.ts'
import type { Routes } from '../../server/router.ts'
import type { Tickets } from './tickets.ts'

/** A captcha that anyone passes by ticking it. The page hands its token to the app that shows it. */
export function captchaRoutes(captchas: Tickets<true>): Routes {
  return {
    // The token is a ticket in the store passed in, so whoever shares that store can look it up.
    [`POST ${CAPTCHA_CHALLENGE_PAGE_PATH}`]: () => ({ token: captchas.issue(true) }),
    [`GET ${CAPTCHA_CHALLENGE_PAGE_PATH}`]: ({ url }) => {
      // Anything but dark, a missing theme included, gives the light page.
      const dark = url.searchParams.get('theme') === 'dark'
      // Fresh for each answer. The same value has to stand in the script tag and in the policy
      // below, or the browser won't run the script.
      const nonce = randomBytes(16).toString('base64')
      return html(
        `<!doctype html><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>Captcha</title>
<style>
  html { color-scheme: ${dark ? 'dark' : 'light'}; font: 16px/1.4 system-ui, sans-serif }
  body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 12px; background: transparent;
    color: ${dark ? '#eee' : '#222'} }
  button { font: inherit; color: inherit; background: transparent; min-height: 48px; min-width: 220px; padding: 0 16px;
    border: 1px solid ${dark ? '#666' : '#bbb'}; border-radius: 10px; cursor: pointer }
  button + button { border-color: transparent; font-size: 13px; opacity: .7 }
</style>
<button id="pass">✓ I am a person</button>
<button id="fail">Fail on purpose</button>
<script nonce="${nonce}">
  const post = (result) => {
    const text = JSON.stringify({ type: 'zephyn-captcha', ...result })
    if (window.hostPage) window.hostPage.post(text)
    else if (window.ReactNativeWebView) window.ReactNativeWebView.postMessage(text)
    else window.parent.postMessage(text, '*')
  }
  document.getElementById('pass').onclick = async () => {
    try {
      const answer = await fetch(location.pathname, { method: 'POST' })
      post({ ok: true, token: (await answer.json()).token })
    } catch {
      post({ ok: false, code: 'network' })
    }
  }
  document.getElementById('fail').onclick = () => post({ ok: false, code: 'rejected' })
</script>`,
        200,
        [
          "default-src 'none'",
          "style-src 'unsafe-inline'",
          `script-src 'nonce-${nonce}'`,
          "connect-src 'self'",
          // The app shows this page in a frame, from whichever loopback port it is served.
          'frame-ancestors http://localhost:* http://127.0.0.1:*',
        ].join('; '),
      )
    },
  }
}
