/*
 * Pins the answers that the registry's lookups give to callers, mostly against the registry that
 * ships with the package, so the expected figures follow its content and change with it. Small
 * made-up inputs stand in where a rule is checked by itself, such as the layering of metadata or
 * the choice of an effort. Nothing here changes the registry; variants are made by spreading it
 * into new objects.
 */
import { expect, test } from 'vitest'
import { BUILT_IN_REGISTRY } from './built-in-registry.ts'
import { expandedRegistryEntries } from './expand-entries.ts'
import { projectRegistryV5 } from './interface-profiles.ts'
import { previousModelGenerations } from './model-generations.ts'
import { mergeModelMetadata, pickModelMetadata } from './model-metadata.ts'
import { resolveBaseModelReferencePrice, resolveModelReferencePrice } from './reference-prices.ts'
import { findModelRegistryRoute, resolveModelNativeApi, resolveRecommendedAgent } from './registry-lookup.ts'
import type { ModelRegistry } from './registry-record.ts'
import { compareModelRegistryRevisions } from './registry-revisions.ts'
import { resolveModelMetadata } from './resolve-metadata.ts'

const registry = BUILT_IN_REGISTRY

test.each([
  ['gpt-5.4', ['gpt-5.5', 'openai/gpt-5.2', 'gpt-5'], ['gpt-5', 'openai/gpt-5.2']],
  ['qwen-72b', ['qwen-7b'], []],
  ['claude-sonnet-4-5', ['claude-sonnet-4', 'claude-sonnet-4-20250514'], ['claude-sonnet-4']],
])('older generations of %s', (id, candidates, expected) => {
  // The results run from oldest to newest, whatever order the candidates had: gpt-5 comes before
  // openai/gpt-5.2, and the newer gpt-5.5 is left out. The 7b in a name is a size and no
  // generation, so qwen-7b isn't older than qwen-72b.
  expect(previousModelGenerations(id, candidates, (name) => name)).toEqual(expected)
})

test('metadata: invalid fields drop, no pictures takes them out of what a lower layer named', () => {
  expect(pickModelMetadata({ name: '', contextWindow: 0, efforts: ['low', 'low'], supportsToolCalls: true })).toEqual({
    supportsToolCalls: true,
  })
  const seeing = { modalities: { input: ['text', 'image'], output: ['text'] } }
  expect(mergeModelMetadata(seeing, { supportsImageInput: false }).modalities?.input).toEqual(['text'])
})

test('a window that nobody stated is marked, and a maximum of the provider caps the registry', () => {
  expect(resolveModelMetadata(registry, 'anthropic', 'sonnet-6', { agent: 'claude-code' })).toMatchObject({
    contextWindow: 200_000,
    inheritedContextWindow: true,
  })
  // The provider gives a maximum but no window, so its 100_000 becomes the window and is marked as
  // inherited.
  const capped = resolveModelMetadata(registry, 'anthropic', 'opus-5', { own: { contextWindowMax: 100_000 } })
  expect(capped).toMatchObject({ contextWindow: 100_000, inheritedContextWindow: true })
})

test('a wanted default that the model lacks gives way to the next lower effort', () => {
  // Without a registry only these efforts and the wanted default count.
  const resolve = (efforts: string[]) =>
    resolveModelMetadata(null, 'acme', 'x', { own: { efforts }, defaultEffort: 'medium' }).defaultEffort
  // Medium falls to low in the first list. Nothing in the second is as low as medium, so its
  // lowest, high, is taken. An empty list means no effort at all, hence null.
  expect([['low', 'high'], ['high', 'max'], []].map(resolve)).toEqual(['low', 'high', null])
})

test('routes that say different things of a model become entries of their own', () => {
  const entries = expandedRegistryEntries(registry).filter(
    (entry) => entry.id.startsWith('gpt-6::') || entry.id === 'gpt-6',
  )
  expect(entries.map((entry) => [entry.id, entry.contextWindow])).toEqual([
    ['gpt-6', 400_000],
    ['gpt-6::route-2', 256_000],
  ])
  expect(entries[0]?.perAgent?.['claude-code']?.defaultEffort).toBeUndefined()
  expect(entries[0]?.perAgent?.codex?.defaultEffort).toBe('medium')
})

test('lookups know the ids that each provider uses for a model', () => {
  expect(findModelRegistryRoute(registry, 'anthropic', 'sonnet-5[1m]', 'claude-code')?.entry.id).toBe('claude-sonnet-5')
  expect(resolveModelNativeApi(registry, 'anthropic', 'claude-instant')).toBeNull()
  expect(resolveModelNativeApi(registry, 'zq', 'openai/gpt-7')).toBe('openai-responses')
  expect(resolveRecommendedAgent(registry, 'zq', 'deepseek/deepseek-v5')).toBe('pi')
})

test('a price holds for a day, a size and a currency', () => {
  const at = '2026-06-01'
  const priceOf = (inputTokens: number) =>
    resolveModelReferencePrice(registry, 'anthropic', 'sonnet-5', { at, inputTokens })?.price.inputPerMtok
  expect([199_999, 200_000].map(priceOf)).toEqual([3, 6])
  // Whoever names no currency gets no CNY price, rather than a figure that could be read as
  // dollars.
  expect(resolveBaseModelReferencePrice(registry, 'deepseek-v5', { at })).toBeUndefined()
  expect(resolveBaseModelReferencePrice(registry, 'deepseek-v5', { at, currency: 'CNY' })?.price.inputPerMtok).toBe(2)
})

test('revisions: time decides, then content; what only the newest form knows wins over its absence', () => {
  const older: ModelRegistry = projectRegistryV5(registry)
  const renamed = { ...registry, models: registry.models.slice(1) }
  const compare = compareModelRegistryRevisions
  // The first pair differs only in how one moment is written. The fourth has equal times and
  // schema versions but one model less, which nothing can order. An unreadable time of the
  // incoming side is checked first, so it loses even against another unreadable one.
  expect([
    compare({ ...registry, updatedAt: '2026-12-01T08:00:00Z' }, registry),
    compare(registry, older),
    compare(older, registry),
    compare(renamed, registry),
    compare({ ...registry, updatedAt: 'never' }, { ...registry, updatedAt: 'never' }),
    compare(registry, { ...registry, updatedAt: 'never' }),
  ]).toEqual(['same', 'newer', 'older', 'conflict', 'invalid-incoming', 'newer'])
})
