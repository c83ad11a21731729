/*
 * Tests SkeinSharingClient with httpRequest mocked: the service object records the path of each
 * request and gives whatever answer the running test has set. A counter tells how many identity
 * cards were fetched. The cases cover paths and sizes, the life of a card, and what closing does
 * to requests under way.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { sha256 } from '@/platform/device/crypto'
import { SkeinSharingClient } from './sharing-client'

const TASKS = '/api/device-link/shared-tasks'
/**
 * Vitest moves vi.mock above the imports, so what its factory refers to is created with
 * vi.hoisted.
 */
const service = vi.hoisted(() => ({
  asked: [] as string[],
  answer: async (_signal: AbortSignal): Promise<Response> => Response.json({ fine: true }),
}))
vi.mock('@/platform/network/http', () => ({
  httpRequest(url: string, { signal }: { signal: AbortSignal }) {
    service.asked.push(new URL(url).pathname)
    return service.answer(signal)
  },
}))

let cards = 0
// Counter, paths and answer are shared by the tests, so each starts from fresh ones.
beforeEach(() => {
  cards = 0
  service.asked = []
  service.answer = async () => Response.json({ fine: true })
})

function createClient({ lifetimeMs = 300_000, base = 'https://home.example' } = {}) {
  const identity = { deviceId: 'phone', signingKey: 'k', transportKey: 't' }
  return new SkeinSharingClient({
    ...{ base, networkId: 'home', rootPublicKey: 'root', hash: sha256, assertCurrent() {} },
    signer: { identity, random: async () => 'r'.repeat(24), sign: async () => 's' },
    async getIdentityCard() {
      cards++
      return { card: 'card', expiresAt: new Date(Date.now() + lifetimeMs).toISOString() }
    },
  })
}

it('leads nowhere but to what is shared', async () => {
  const client = createClient()
  await client.request(`${TASKS}/a%3Ab/leave`, { method: 'POST', body: {} })
  // The JSON around the text takes 11 bytes, so 16,373 letters make exactly the 16,384 that are
  // allowed. The 16,374 further down are one too many.
  await client.request('/api/skein/sharing/transport', { method: 'POST', body: { text: 'x'.repeat(16_373) } })
  expect(service.asked).toEqual(['/api/skein/sharing/shared-tasks/a%3Ab/leave', '/api/skein/sharing/transport'])
  // Each fails for its own reason: no slash after the name, a path that resolves elsewhere, a
  // query, something below an exact path, and an unrelated path.
  const refused = [`${TASKS}-x`, `${TASKS}/../devices`, `${TASKS}/a?b`, '/api/skein/sharing/transport/x', '/api/me']
  for (const path of refused)
    await expect(client.request(path, { method: 'GET' })).rejects.toThrow('INVALID_SKEIN_SHARING_RESOURCE')
  await expect(client.request(TASKS, { method: 'DELETE' })).rejects.toThrow('INVALID_SKEIN_SHARING_RESOURCE')
  const tooLong = client.request(TASKS, { method: 'POST', body: { text: 'x'.repeat(16_374) } })
  await expect(tooLong).rejects.toThrow('SHARING_REQUEST_TOO_LARGE')
  // With a base below the root, the parsed pathname starts with '/relay' and no longer equals the
  // path that is signed.
  const below = createClient({ base: 'https://home.example/relay' }).request(TASKS, { method: 'GET' })
  await expect(below).rejects.toThrow('INVALID_SKEIN_SHARING_RESOURCE')
  expect(() => createClient({ base: 'http://10.0.0.2' })).toThrow('SECURE_SKEIN_URL_REQUIRED')
})

it('shows one card for as long as it is good, and a new one after a refusal', async () => {
  const client = createClient()
  const list = () => client.request(TASKS, { method: 'GET' })
  // Both start before a card is there, so they have to share one fetch.
  await Promise.all([list(), list()])
  expect(cards).toBe(1)
  service.answer = async () => Response.json({ error: { code: 'DENIED' } }, { status: 401 })
  await expect(list()).rejects.toMatchObject({ code: 'DENIED', status: 401 })
  service.answer = async () => Response.json({ error: { code: 'no-code' } }, { status: 500 })
  await expect(list()).rejects.toThrow('SKEIN_SHARING_FAILED')
  // The 401 itself used the first card and dropped it; the request answered with 500 fetched the
  // second.
  expect(cards).toBe(2)
  service.answer = async () => new Response('<html>', { status: 502 })
  await expect(list()).rejects.toThrow('INVALID_SHARING_RESPONSE')
  await expect(createClient({ lifetimeMs: 400_000 }).card()).rejects.toThrow('INVALID_SKEIN_IDENTITY_CARD')
})

it('ends what runs when it closes, but says what the service has done', async () => {
  const client = createClient()
  const answers: (() => void)[] = []
  service.answer = (signal) =>
    new Promise((resolve, reject) => {
      answers.push(() => resolve(Response.json({ done: true })))
      signal.addEventListener('abort', () => reject(new Error('aborted')))
    })
  const observed = vi.fn()
  const plain = client.request(TASKS, { method: 'GET' })
  const seen = client.request(TASKS, { method: 'POST', body: {}, observeResponse: observed })
  // Building the headers takes several turns. Closing earlier would stop both requests in the
  // guard, before there is anything to abort.
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  client.close()
  await expect(plain).rejects.toThrow('aborted')
  // The first promise is rejected already, so this settles only the observed one.
  for (const answer of answers) answer()
  await expect(seen).rejects.toThrow('SKEIN_OWNER_CHANGED')
  expect(observed).toHaveBeenCalledWith({ done: true })
})
