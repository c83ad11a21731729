/*
 * Checks when two DeepSeek IDs in a user's provider receive a common alias key, and which
 * circumstances keep them apart. `build` makes the provider from the bundled catalog, and `keysOf`
 * reads the keys that the projection leaves on the `pi` models, where undefined means unmarked.
 */
import { expect, test } from 'vitest'
import { BUNDLED_CATALOG } from '../catalog/built-in-catalog.ts'
import type { CatalogProvider } from '../catalog-record.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { projectSelectionAliases } from './selection-alias-evidence.ts'
import { buildUserProvider, type UserProviderRuntime } from './user-providers.ts'

const registry = BUNDLED_CATALOG.modelRegistry as ModelRegistry
const models = [
  { id: 'deepseek-flash', name: 'Flash' },
  { id: 'deepseek-v4-flash', name: 'V4 Flash' },
]
/**
 * The slash at the end of the default address is deliberate work for the comparison, which must
 * ignore it. Overrides replace whole fields of the runtime.
 */
const build = (runtime: Partial<UserProviderRuntime> = {}): CatalogProvider =>
  buildUserProvider(
    {
      id: 'mine',
      name: 'Mine',
      runtimes: { pi: { baseUrl: 'https://api.deepseek.com/', wireProtocol: 'openai-chat', models, ...runtime } },
    },
    BUNDLED_CATALOG,
  )
const keysOf = (provider: CatalogProvider) =>
  projectSelectionAliases(provider, registry).models.pi?.map((model) => model.selectionAliasKey)

test('two ids that the vendor says are one model are marked with what is known of it', () => {
  const [first, second] = projectSelectionAliases(build(), registry).models.pi ?? []
  const known = { selectionAliasKey: 'deepseek-flash', supportsImageInput: true, maxOutput: 393_216 }
  expect([first, second]).toMatchObject([known, known])
})

// A context window stated for just one of the two must unmark both, since a single ID can't form a
// group.
test.each<[string, CatalogProvider]>([
  ['somewhere else', build({ baseUrl: 'https://gateway.example.com' })],
  ['behind a path of its own', build({ requestPath: '/chat' })],
  [
    'of which the user says something else',
    build({ models: [{ ...models[0], contextWindow: 9 }, models[1]] as never }),
  ],
  ['in a provider that is nobody’s own', { ...build(), source: 'builtin' }],
])('no ids are marked %s', (_, provider) => {
  expect(keysOf(provider)).toEqual([undefined, undefined])
})

// The address and the evidence still fit here, so it is the final comparison of the two models
// that must take the keys away. The check on `first` makes sure that the change reached only one
// of them.
test('ids that differ in a fact stay two models', () => {
  const provider = build()
  const [first, second] = provider.models.pi ?? []
  if (second) second.efforts = ['high']
  expect(first?.efforts).not.toEqual(['high'])
  expect(keysOf(provider)).toEqual([undefined, undefined])
})
