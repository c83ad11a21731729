import { expect, test } from 'vitest'
import type { CatalogProvider } from './catalog-record.ts'
import {
  alignModelApiRoute,
  type ModelsByAgent,
  modelProtocolComparison,
  providerBaseUrlForApi,
  providerProtocolCandidates,
} from './wire-protocols.ts'

const GOOGLE = 'https://generativelanguage.googleapis.com'
const found = (url: string) =>
  providerProtocolCandidates(url).map(
    ({ baseUrl, wireProtocol }) => `${wireProtocol} ${baseUrl.slice('https://a.example'.length)}`,
  )

test('an address tells what it may speak', () => {
  const cases: Record<string, string[]> = {
    '': ['openai-chat /v1', 'openai-responses /v1', 'anthropic-messages ', 'google-generative-ai /v1beta'],
    '/api/v1/messages': [
      'anthropic-messages /api',
      'openai-chat /api/v1',
      'openai-responses /api/v1',
      'google-generative-ai /api/v1',
    ],
    '/chat/completions': ['openai-chat ', 'openai-responses ', 'anthropic-messages ', 'google-generative-ai '],
    '/v1beta/chat/completions': [
      'google-generative-ai /v1beta',
      'openai-chat /v1beta',
      'openai-responses /v1beta',
      'anthropic-messages /v1beta',
    ],
  }
  for (const [path, candidates] of Object.entries(cases)) expect(found(`https://a.example${path}`)).toEqual(candidates)
  expect(() => found('https://a.example/gateway/messages')).toThrow('cannot be represented')
  expect(() => found('https://a.example?k=1')).toThrow('plain HTTP API base URL')
})

test("Google's two APIs each have their address", () => {
  expect(providerBaseUrlForApi(`${GOOGLE}/v1beta/`, 'openai-completions')).toBe(`${GOOGLE}/v1beta/openai`)
  expect(providerBaseUrlForApi(`${GOOGLE}/v1/openai`, 'google-generative-ai')).toBe(`${GOOGLE}/v1`)
  expect(providerBaseUrlForApi(`${GOOGLE}/v1/models`, 'google-generative-ai')).toBe(`${GOOGLE}/v1/models`)
  const model = { api: 'openai-completions' }
  expect(alignModelApiRoute(model, `${GOOGLE}/v1beta/openai`, 'openai-chat')).toBe(model)
  expect(alignModelApiRoute(model, `${GOOGLE}/v1beta`, 'openai-chat')).toMatchObject({
    route: { baseUrl: `${GOOGLE}/v1beta/openai` },
  })
})

test('an agent reaches a model in its own words, or through a translation', () => {
  const provider = (more: Partial<CatalogProvider> = {}) =>
    ({ id: 'own', source: 'user', routing: {}, ...more }) as CatalogProvider
  const modes = (of: CatalogProvider, models: ModelsByAgent) => {
    const { forAgent, reference } = modelProtocolComparison(of, models)
    return [reference, ...Object.keys(models).map((agent) => forAgent(agent)?.mode)]
  }
  const api = 'openai-completions'
  expect(modes(provider(), { codex: { api }, pi: { api } })).toEqual([null, 'compatibility', 'matching'])
  const routed = provider({ routing: { codex: { authStrategy: 'key' } } })
  expect(modes(routed, { codex: {}, 'claude-code': {} })).toEqual([null, 'matching', 'unknown'])
  expect(modes(provider({ id: 'anthropic', source: 'builtin' }), { 'claude-code': {} })).toEqual([
    'anthropic-messages',
    'matching',
  ])
  expect(modes(provider(), { codex: { nativeApi: api }, pi: { nativeApi: null } })[0]).toBeNull()
  const upstream = modelProtocolComparison(provider(), {
    codex: { api },
    pi: { api: 'openai-chat' },
    x: { api: 'anthropic' },
  })
  expect(upstream.upstreamApis).toEqual(['anthropic', 'openai-chat'])
})
