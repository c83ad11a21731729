/*
 * Checks buildUserProvider from the outside, with the bundled catalog behind it. Each test
 * describes a small provider through build and looks at one outcome: routing, the address of the
 * model list, model metadata, image models or a subscription of the user's own. The last one also
 * covers the translation of ids.
 */
import { expect, test } from 'vitest'
import { BUNDLED_CATALOG } from '../catalog/built-in-catalog.ts'
import type { UserProviderConfig, UserProviderRuntime } from './user-providers.ts'
import { buildUserProvider, runtimeCustomProviderId, storedCustomProviderId } from './user-providers.ts'

/**
 * Fills in an address and an empty model list for each agent, so a test names only what it is
 * about. Values in runtimes and more come last and win.
 */
const build = (runtimes: Record<string, Partial<UserProviderRuntime>>, more: Partial<UserProviderConfig> = {}) =>
  buildUserProvider(
    {
      id: 'desk',
      name: 'Under the desk',
      runtimes: Object.fromEntries(
        Object.entries(runtimes).map(([agent, runtime]) => [
          agent,
          { baseUrl: 'https://desk.example.com/v1', models: [], ...runtime },
        ]),
      ),
      ...more,
    },
    BUNDLED_CATALOG,
  )

// Without a key, both the address and the list must be loopback. The second row fails through its
// list alone, and the third shows that a private network address is not loopback.
test.each([
  ['http://127.0.0.1:1234/v1', undefined, undefined],
  ['http://127.0.0.1:1234/v1', 'https://models.example.com', true],
  ['http://10.0.0.2/v1', undefined, true],
])('without a key %s with a list at %s is switched off: %s', (baseUrl, modelsUrl, disabled) => {
  const provider = build({ codex: { baseUrl, ...(modelsUrl ? { modelsUrl } : {}) } }, { auth: { method: 'none' } })
  expect(provider.routing.codex?.disabled).toBe(disabled)
})

// No modelsUrl is typed here, so the one found in the first case can come only from the preset. At
// the other address the preset does not bind, and nothing is left to report.
test('the key goes to the address that the user typed, not to the vendor whose preset it began with', () => {
  const modelsUrlAt = (baseUrl: string) =>
    build({ codex: { baseUrl, catalogPresetId: 'deepseek', wireProtocol: 'openai-chat' } }).routing.codex?.modelsUrl
  expect(modelsUrlAt('https://api.deepseek.com')).toBe('https://api.deepseek.com/models')
  expect(modelsUrlAt('https://gateway.example.com/v1')).toBeUndefined()
})

test('a model takes over what is known of it, and only what the user typed counts as stated', () => {
  const models = [
    { id: 'deepseek-v5', name: 'Mine' },
    { id: 'nobody-knows', name: 'Secret' },
    { id: 'deepseek-v5.1', name: 'Next', contextWindow: 50_000 },
  ]
  // The second model has no known metadata and shows the fallbacks: a window of 500,000 and no
  // efforts. The third keeps its typed 50,000 and is marked explicit.
  const [known, unknown, typed] = build({ pi: { wireProtocol: 'openai-chat', models } }).models.pi ?? []
  expect(known).toMatchObject({ name: 'Mine', efforts: ['low', 'medium', 'high'], contextWindow: 200_000 })
  expect(unknown).toMatchObject({ contextWindow: 500_000, group: 'custom:desk', efforts: [] })
  expect(typed).toMatchObject({ contextWindow: 50_000, contextWindowExplicit: true })
})

test('pictures are made by the agents whose route can', () => {
  const models = [{ id: 'painter', name: 'Painter', mode: 'image_generation' }]
  const imagesWith = (codex?: string, pi?: string) =>
    build({
      codex: { models, ...(codex ? { imageApi: codex } : {}) },
      pi: { models, wireProtocol: 'openai-chat', ...(pi ? { imageApi: pi } : {}) },
    }).imageModels?.map((model) => model.sourceAgent)
  // With one serving agent, pi's copy is skipped and the model names codex as its source. With
  // two, the copies merge and the source is removed, hence undefined.
  expect(imagesWith('openai-images')).toEqual(['codex'])
  expect(imagesWith('openai-images', 'openai-images')).toEqual([undefined])
})

test('a subscription of the user’s own serves what the vendor’s provider serves', () => {
  const claude = build({}, { auth: { method: 'oauth', native: 'claude' } })
  expect(claude).toMatchObject({ agents: [], source: 'user', name: 'Under the desk' })
  expect(claude.routing['claude-code']).toMatchObject({
    authStrategy: 'provider-oauth-header',
    headerDelete: ['x-api-key'],
  })
  // The id xai goes to custom:xai and back, while custom:x passes through both functions
  // untouched.
  expect(['xai', 'custom:x'].map(runtimeCustomProviderId).map(storedCustomProviderId)).toEqual(['xai', 'custom:x'])
})
