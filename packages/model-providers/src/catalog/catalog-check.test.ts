/*
 * Feeds the catalogue check small records with one thing changed, and compares the exact message
 * that comes back. The builders nest: a model sits in a provider, a provider in a catalogue, and
 * each takes fields that replace its defaults. A last test damages the built-in providers in many
 * ways, to show that the check ends in a value or in its own kind of error.
 */
import { expect, test } from 'vitest'
import { damaged } from '../testing/damage.ts'
import { BUILTIN_PROVIDERS } from './built-in-catalog.ts'
import { parseCatalog } from './catalog-check.ts'

/**
 * Later fields win, even when undefined: `model({ defaultEffort: undefined })` removes the default
 * from the check's point of view, which is how the missing case is tested.
 */
const model = (more: object = {}) => ({
  id: 'one',
  name: 'One',
  contextWindow: 1,
  efforts: ['low'],
  defaultEffort: 'low',
  ...more,
})
const provider = (more: object = {}) => ({
  id: 'acme',
  name: 'Acme',
  source: 'builtin',
  auth: { method: 'apiKey' },
  agents: ['codex'],
  routing: { codex: { upstream: 'https://api.example.com/v1' } },
  models: { codex: [model()] },
  ...more,
})
const catalog = (...providers: object[]) => ({ version: '4', providers })
/**
 * Replaces fields of the single Codex model; `withRouting` instead replaces the whole Codex
 * routing, so its upstream is gone unless given again.
 */
const withModel = (more: object) => catalog(provider({ models: { codex: [model(more)] } }))
const withRouting = (more: object) => catalog(provider({ routing: { codex: more } }))
/**
 * A sound authorization-code sign-in without a stated flow, so these cases also cover the default
 * flow.
 */
const oauth = (more: object) =>
  catalog(
    provider({
      auth: {
        method: 'oauth',
        oauth: {
          tokenUrl: 'https://a.example.com/t',
          clientId: 'c',
          scopes: '',
          authorizeUrl: 'https://a.example.com/a',
          ...more,
        },
      },
    }),
  )

// The order of the checks is part of what is tested. In the case with an empty id and an image
// model without a name, the name is reported though it belongs to the second provider, because the
// media lists of all providers are checked before any provider's id. The text 'null' shows that a
// string is parsed as JSON first.
test.each<[unknown, string]>([
  ['null', 'root is not an object'],
  [{ ...catalog(provider()), extra: 1 }, 'catalog.extra is not allowed'],
  [{ version: 4, providers: [provider()] }, 'catalog.version missing'],
  [catalog(), 'catalog.providers missing/empty'],
  [
    { ...catalog(provider()), modelRegistry: { schemaVersion: 9 } },
    'modelRegistry.schemaVersion must be 1, 2, 3, 4, 5 or 6',
  ],
  [
    catalog(provider({ id: '' }), provider({ imageModels: [{ id: 'i' }] })),
    "provider 'acme' imageModels 'i' missing name",
  ],
  [catalog(provider({ id: 'a b' })), "provider.id has illegal characters: 'a b'"],
  [
    catalog(provider({ auth: { method: 'apiKey', oauth: {} } })),
    "provider 'acme' auth.oauth not allowed for apiKey method",
  ],
  [catalog(provider({ agents: [] })), "provider.agents missing for 'acme'"],
  [catalog(provider({ routing: {} })), "provider 'acme' declares agent 'codex' but no routing[codex]"],
  [withRouting({ upstream: 'https://me:pw@example.com' }), "provider 'acme' routing[codex].upstream invalid"],
  [withRouting({ requestPath: '/a/%2e./b' }), "provider 'acme' routing[codex].requestPath invalid"],
  [
    withRouting({ modelPrefixes: ['a'] }),
    "provider 'acme' routing[codex].modelPrefixes entry 'a' must be a namespace prefix ending with '/'",
  ],
  [catalog(provider({ titleModel: 'two' })), "provider 'acme' titleModel 'two' not found in any agent's models"],
  [
    withModel({ route: { baseUrl: 'https://other.example.com', wireProtocol: 'openai-chat' } }),
    "model.route invalid for 'one' in provider 'acme'",
  ],
  [withModel({ defaultEffort: undefined }), "model.defaultEffort invalid for 'one'"],
  [withModel({ defaultEffort: 'high' }), "model.defaultEffort not listed in efforts for 'one'"],
  [catalog(provider({ imageDefaults: { standard: 'i' } })), "provider 'acme' imageDefaults requires imageModels"],
  [catalog(provider({ access: { kind: 'subscription' } })), "provider 'acme' subscription access.product missing"],
  [oauth({ authorizeUrl: 'http://a.example.com/a' }), "provider 'acme' auth.oauth.authorizeUrl must be https"],
  [
    oauth({ extraAuthParams: { Redirect_URI: 'x' } }),
    "provider 'acme' auth.oauth.extraAuthParams cannot override 'Redirect_URI'",
  ],
  [
    oauth({ deviceAuthorizationUrl: 'https://a.example.com' }),
    "provider 'acme' auth.oauth device-code fields not allowed for authorization-code",
  ],
  [
    catalog(provider(), provider({ id: 'b', models: { codex: [model({ name: 'Uno' })] } })),
    "model 'one' has inconsistent metadata across providers for agent 'codex'",
  ],
])('names the fault %#', (value, detail) => {
  // Given an error object, `toThrow` compares the message as a whole, so rewording a fault breaks
  // its case here.
  expect(() => parseCatalog(value)).toThrow(new Error(`[model-providers] invalid catalog: ${detail}`))
})

// An unusable preset costs only itself, unlike a fault in a provider, which refuses the whole
// catalogue.
test('a bad preset is left out and windows are marked as stated', () => {
  const parsed = parseCatalog({ ...catalog(provider()), presets: [{ id: 'bad' }] })
  expect(parsed.presets).toBeUndefined()
  expect(parsed.providers[0]?.models.codex?.[0]?.contextWindowVerified).toBe(true)
})

test('a damaged catalogue gives a value or one sentence, never a crash', () => {
  const sound = { version: '4', providers: BUILTIN_PROVIDERS, presets: [] }
  for (let seed = 1; seed <= 1_500; seed++)
    try {
      // If this expectation fails, its error lands in the catch below and fails there too, as it
      // lacks the prefix.
      expect(parseCatalog(damaged(sound as never, seed)).providers.length).toBeGreaterThan(0)
    } catch (error) {
      // The seed is in the failure message so that the same damage can be made again.
      expect(String(error), `seed ${seed}`).toContain('[model-providers] invalid catalog: ')
    }
})
