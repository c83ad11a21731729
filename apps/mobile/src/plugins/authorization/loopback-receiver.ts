/*
 * Carries one sign-in through a native listener: it starts the listener, opens the page, and turns
 * the answer sent to the local address into a code or an error. Three things race once the page is
 * open: the answer, the outcome of the browser, and a promise that rejects when the sign-in is
 * closed. An abort, the expiry, a failed `assertCurrent` or a return to the app without an answer
 * leads to that closing. The listener has to be up before the page opens, and it is closed on the
 * way out whatever happened.
 */
import { parsePluginAuthorizationResult } from 'tamber-shared/plugin-channel/authorization'
import { every } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { appState } from '@/platform/device/app-state'
import { openBrowserPage } from '@/platform/device/browser-page'
import { randomUuid } from '@/platform/device/crypto'
import { findNativeModule } from '@/platform/device/native-module'
import type { LoopbackRequest, LoopbackResult } from './plugin-authorization'

/** Listens on this phone for the answer that a sign-in page sends to its own machine. */
export interface LoopbackReceiver {
  start(options: { id: string; callbackUrl: string; state: string; expiresAt: number }): Promise<void>
  wait(id: string): Promise<unknown>
  status(id: string): Promise<string>
  close(id: string): Promise<void>
}
interface ReceiveOptions {
  request: LoopbackRequest
  expiresAt: number
  signal?: AbortSignal
  assertCurrent(): void
  id: string
  native: LoopbackReceiver | null
  openBrowser(url: string): Promise<string>
  onAppState(listener: () => void): () => void
  isForeground(): boolean
  now?: () => number
}

const CHECK_MS = 200
const RETURN_MS = 500
const RECEIVED = 'received'
const closedError = () => new CodedError('PLUGIN_OAUTH_CLOSED')

function isOwnAddress(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : null
  // `URL` leaves out a scheme's default port, so an address on port 80 gives '' and thus 0, which
  // is refused like other ports below 1024.
  const isPlain = url?.protocol === 'http:' && url.hostname === '127.0.0.1' && Number(url.port) >= 1024
  // Looks for ? and # in the raw text, because a bare one at the end leaves `search` or `hash`
  // empty.
  return isPlain && !url.username && !url.password && !/[?#]/.test(text) && /^\/[A-Za-z0-9._~/-]*$/.test(url.pathname)
}

export async function receivePluginOauthLoopback(options: ReceiveOptions): Promise<LoopbackResult> {
  const { request, expiresAt, signal, id, native, now = Date.now } = options
  if (!native) throw new CodedError('PLUGIN_OAUTH_UPDATE_REQUIRED')
  if (!isOwnAddress(request.callbackUrl)) throw new CodedError('PLUGIN_OAUTH_CALLBACK_UNSUPPORTED')
  let isClosed = false
  let hasLeft = false
  let isOpened = false
  let returning: ReturnType<typeof setTimeout> | undefined
  let refuse: (error: Error) => void = () => undefined
  const closing = new Promise<never>((_, reject) => {
    refuse = reject
  })
  // `closing` can reject while no race is waiting on it; this handler keeps that from being an
  // unhandled rejection, and the races still see the error.
  closing.catch(() => undefined)
  const close = () => {
    if (isClosed) return
    isClosed = true
    native.close(id).catch(() => undefined)
    refuse(closedError())
  }
  const check = () => {
    options.assertCurrent()
    if (isClosed || signal?.aborted || now() >= expiresAt) throw closedError()
  }
  /** Whoever comes back without having signed in has given it up. */
  const closeUnlessReceived = async () => {
    const status = await native.status(id).catch(() => '')
    if (status !== RECEIVED) close()
  }
  const stops = [
    options.onAppState(() => {
      // Changes before the page was opened say nothing about the user's return. After that, the
      // app must have been away once before becoming active counts as coming back.
      if (!isOpened) return
      if (!options.isForeground()) hasLeft = true
      else if (hasLeft) {
        clearTimeout(returning)
        // The status gets half a second to become 'received'; a further return starts the wait
        // anew.
        returning = setTimeout(() => void closeUnlessReceived(), RETURN_MS)
      }
    }),
    every(CHECK_MS, () => {
      try {
        check()
      } catch {
        close()
      }
    }),
  ]
  signal?.addEventListener('abort', close)
  try {
    check()
    const { callbackUrl, state } = request
    const started = native.start({ id, callbackUrl, state, expiresAt })
    // If the sign-in ends while `start` is still running, the earlier close may have come too
    // soon, so the listener is closed again once it is up.
    started.then(() => (isClosed ? native.close(id) : undefined)).catch(() => undefined)
    await Promise.race([started, closing])
    check()
    const received = native.wait(id)
    isOpened = true
    const browser = options.openBrowser(request.url).then(async (type) => {
      if (type !== 'opened') await closeUnlessReceived()
      // Passing on `closing` keeps the browser's own end from settling the race: after 'opened',
      // or when the answer is already received, `received` can still win.
      return closing
    })
    const answer = await Promise.race([received, browser, closing])
    check()
    // `Object` makes an empty record of null or undefined, and `kind` comes last so that the
    // answer can't set its own.
    const result = parsePluginAuthorizationResult({ ...Object(answer), kind: 'callback' })
    if (result.kind !== 'callback' || result.state !== state) throw closedError()
    return 'code' in result ? { state, code: result.code } : { state, error: result.error }
  } finally {
    // Set before the clean-up, so that a late `close` does nothing and a late `start` shuts its
    // listener.
    isClosed = true
    clearTimeout(returning)
    for (const stop of stops) stop()
    signal?.removeEventListener('abort', close)
    await native.close(id).catch(() => undefined)
  }
}

export const receiveMobilePluginOauthLoopback = (
  request: LoopbackRequest,
  expiresAt: number,
  assertCurrent: () => void,
  signal: AbortSignal,
): Promise<LoopbackResult> =>
  receivePluginOauthLoopback({
    ...{ request, expiresAt, assertCurrent, signal, id: randomUuid(), openBrowser: openBrowserPage },
    native: findNativeModule<LoopbackReceiver>('ZephynPluginOauth'),
    onAppState: appState.subscribe,
    // Any state other than 'active' counts as away.
    isForeground: () => appState.get() === 'active',
  })
