import { createServer, type Server } from 'node:http'
import { afterEach, expect, test } from 'vitest'
import { type LoopbackReceiver, receivePluginOauthLoopback } from './loopback-receiver'

const STATE = 'a'.repeat(43)
let server: Server | undefined
afterEach(() => server?.close())

/** Listens where the sign-in page will answer, as the phone's own module does. */
function createReceiver(): LoopbackReceiver & { isClosed: boolean } {
  let received: (answer: unknown) => void
  // The executor runs at once, so `received` is set before the server can take a request.
  const answer = new Promise((resolve) => {
    received = resolve
  })
  let status = 'waiting'
  return {
    isClosed: false,
    // Resolves once the server listens; a fetch from `openBrowser` would otherwise find no one at
    // the port.
    start: ({ callbackUrl }) =>
      new Promise((resolve) => {
        server = createServer((request, response) => {
          const { searchParams } = new URL(request.url ?? '', callbackUrl)
          status = 'received'
          received(Object.fromEntries(searchParams))
          response.end('Back to the app')
        }).listen(Number(new URL(callbackUrl).port), '127.0.0.1', resolve)
      }),
    wait: () => answer,
    status: async () => status,
    async close() {
      this.isClosed = true
      server?.close()
    },
  }
}

function signIn(port: number, openBrowser: (callbackUrl: string) => Promise<string>, more: object = {}) {
  const callbackUrl = `http://127.0.0.1:${port}/signed-in`
  const native = createReceiver()
  const result = receivePluginOauthLoopback({
    request: { kind: 'loopback', url: 'https://garden.example/sign-in', callbackUrl, state: STATE },
    ...{ expiresAt: Date.now() + 60_000, assertCurrent: () => undefined, id: 'one', native },
    // `more` is spread after this, so a test can replace any option, such as `native: null`.
    openBrowser: () => openBrowser(callbackUrl),
    ...{ onAppState: () => () => undefined, isForeground: () => true },
    ...more,
  })
  return { result, native }
}

test('the answer of the sign-in page comes to this phone, and the door is shut behind it', async () => {
  const { result, native } = signIn(47_801, async (callbackUrl) => {
    await fetch(`${callbackUrl}?state=${STATE}&code=leaf`)
    return 'opened'
  })
  expect(await result).toEqual({ state: STATE, code: 'leaf' })
  expect(native.isClosed).toBe(true)
})

test('an answer to another sign-in, and a browser that was closed, end it', async () => {
  const other = signIn(47_802, async (callbackUrl) => {
    await fetch(`${callbackUrl}?state=${'b'.repeat(43)}&code=leaf`)
    return 'opened'
  })
  await expect(other.result).rejects.toThrow('PLUGIN_OAUTH_CLOSED')
  // No request was made, so the status is still 'waiting' and 'cancel' closes the sign-in.
  await expect(signIn(47_803, async () => 'cancel').result).rejects.toThrow('PLUGIN_OAUTH_CLOSED')
})

test('a phone that can’t listen says so', async () => {
  const { result } = signIn(47_804, async () => 'opened', { native: null })
  await expect(result).rejects.toThrow('PLUGIN_OAUTH_UPDATE_REQUIRED')
})
