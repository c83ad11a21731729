/*
 * Checks which credential `apiFetchRaw` sends to which address, and how refusals, unreadable
 * answers and network failures become coded errors. The HTTP layer is mocked, so the headers can
 * be read from its recorded calls.
 */
import { expect, test, vi } from 'vitest'
import { apiFetchRaw } from './api-fetch'
import { setActiveSelfHostedRelay } from './self-hosted-relay'

const httpRequest = vi.hoisted(() => vi.fn())
vi.mock('@/platform/network/http', () => ({ httpRequest }))
const relay = (baseUrl: string) => ({ relayId: baseUrl, name: 'Relay', baseUrl, credential: 'mine', signing: null })

test('a relay of the user gets its own credential or none, never the token of the account', async () => {
  // Builds a new response per call, because a body can be read only once.
  httpRequest.mockImplementation(async () => new Response('{}'))
  setActiveSelfHostedRelay(relay('https://left.example'))
  // Replaces the first relay, whose address must then get neither a relay credential nor the
  // account's token.
  setActiveSelfHostedRelay(relay('https://relay.example'))
  for (const baseUrl of ['https://service.example', 'https://relay.example', 'https://left.example'])
    await apiFetchRaw('/x', { baseUrl, token: 'account' })
  expect(httpRequest.mock.calls.map(([, { headers }]) => headers.Authorization)).toEqual([
    'Bearer account',
    'ZephynRelay mine',
    undefined,
  ])
})

// Without a readable error code the status supplies one, as in 'HTTP_502'; status 0 means no
// answer came.
test.each([
  [new Response('{"error":{"code":"TAKEN","message":"m","details":{"id":1}}}', { status: 409 }), ['TAKEN', 409]],
  [new Response('<html>', { status: 502 }), ['HTTP_502', 502]],
  [new Response('<html>'), ['INVALID_RESPONSE', 200]],
  [new TypeError('Failed to fetch'), ['NETWORK_ERROR', 0]],
])('%o fails with %j', async (answer, [code, status]) => {
  if (answer instanceof Error) httpRequest.mockRejectedValueOnce(answer)
  else httpRequest.mockResolvedValueOnce(answer)
  await expect(apiFetchRaw('/x', { baseUrl: 'https://service.example' })).rejects.toMatchObject({ code, status })
})
