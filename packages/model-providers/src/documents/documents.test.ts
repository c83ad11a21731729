/*
 * Runs the bundled documents through the library's own parsers and lookups, so that a bad edit to
 * the data fails here. Several checks pin exact ids and their order, so a deliberate change to the
 * data needs a matching change in the expectations.
 */
import { expect, test } from 'vitest'
import { BUILTIN_PROVIDERS, BUNDLED_CATALOG } from '../catalog/built-in-catalog.ts'
import { parseCatalog } from '../catalog/catalog-check.ts'
import { isValidPreset } from '../catalog/presets.ts'
import { PROVIDER_MODEL_CATALOG, providerModelRecord } from '../catalog/provider-models.ts'
import { BUILT_IN_REGISTRY } from '../registry/built-in-registry.ts'
import { parseModelRegistry } from '../registry/registry-check.ts'
import providers from './providers.json' with { type: 'json' }

test('what the library carries passes its own checks', () => {
  expect(parseModelRegistry(structuredClone(BUILT_IN_REGISTRY))).toMatchObject({ ok: true })
  // The parser gets a deep copy, so nothing it does to its input can reach the shared registry.
  const checked = parseCatalog(structuredClone({ ...providers, modelRegistry: BUILT_IN_REGISTRY }))
  // A preset dropped during parsing would show up as a shorter list.
  expect(checked.presets).toHaveLength(providers.presets.length)
  expect(BUNDLED_CATALOG.presets?.every(isValidPreset)).toBe(true)
  expect(BUILTIN_PROVIDERS.map((provider) => provider.id)).toEqual(['anthropic', 'openai', 'xai', 'zq', 'gemini'])
})

test('media models come from the registry, and those of the gateway from its own list', () => {
  const mediaOf = (id: string) => {
    const provider = BUILTIN_PROVIDERS.find((candidate) => candidate.id === id)
    return [provider?.imageModels, provider?.videoModels].map((list) => list?.map((model) => model.id))
  }
  expect(mediaOf('xai')).toEqual([['grok-imagine-2'], ['grok-film-1']])
  expect(mediaOf('gemini')).toEqual([['zephyn-image-2'], undefined])
  // A provider without media models has no list at all, rather than an empty one.
  expect(mediaOf('zq')).toEqual([undefined, undefined])
})

test('every provider record can be found by its address', () => {
  // The lookup must bear a trailing slash on the address and give back the very same object, not
  // an equal one.
  for (const records of Object.values(PROVIDER_MODEL_CATALOG.providers))
    for (const record of records) expect(providerModelRecord(record.id, `${record.upstream}/`)).toBe(record)
})
