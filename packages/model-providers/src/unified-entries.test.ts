/*
 * Checks how the providers' model lists become unified entries, and how stored ids, sources and
 * switched-off flags are resolved against them. The helpers turn short lists of ids into full
 * registry providers, so each test spells out just what matters to it. Entries are compared in a
 * brief form of model id and "agent wireId" pairs, whose order counts as well.
 */
import { expect, test } from 'vitest'
import type { CatalogModel, PerAgent } from './catalog-record.ts'
import {
  actualSourceIdForModel,
  buildRegistry,
  effectiveSourceIdForModel,
  movedZephynAutoSourceId,
  type RegistryProvider,
} from './provider-registry.ts'
import { resolveStoredModelEntry } from './stored-model.ts'
import { type UnifiedEntryOptions, unifiedModelEntries } from './unified-entries.ts'

/**
 * A bare string is enough for a model; a partial record can override any of the defaults, the name
 * included.
 */
const model = (given: string | Partial<CatalogModel>): CatalogModel => {
  const { id = '', ...more } = typeof given === 'string' ? { id: given } : given
  return { id, name: id, contextWindow: 1, efforts: [], ...more }
}
/**
 * The agents and their routing are read off the keys of the model lists, so a provider offers
 * itself to just the agents that have a list here.
 */
const provider = (
  id: string,
  models: PerAgent<(string | Partial<CatalogModel>)[]>,
  more: Partial<RegistryProvider> = {},
): RegistryProvider => ({
  ...{ id, name: id, source: 'builtin', connected: true, auth: { method: 'apiKey' } },
  agents: Object.keys(models),
  routing: Object.fromEntries(Object.keys(models).map((agent) => [agent, {}])),
  models: Object.fromEntries(Object.entries(models).map(([agent, list]) => [agent, list?.map(model)])),
  ...more,
})
const entries = (providers: RegistryProvider[], more: Partial<UnifiedEntryOptions> = {}) =>
  unifiedModelEntries({ providers, ...more })
/**
 * Reading the capabilities here also runs the lazy getter of the entries.
 */
const shown = (...given: Parameters<typeof entries>) =>
  entries(...given).map(({ modelId, capabilities }) => [
    modelId,
    Object.values(capabilities).map(({ agent, wireModelId }) => `${agent} ${wireModelId}`),
  ])

test('a model that agents name differently is one, and each agent keeps its name for it', () => {
  const xai = provider('xai', { pi: ['grok-4'], codex: ['xai/grok-4'] })
  // Both ids share the key "grok-4", and codex stands before pi because agents are gathered by
  // priority, not in the order given.
  expect(shown([xai])).toEqual([['grok-4', ['codex xai/grok-4', 'pi grok-4']]])
  const list = entries([xai])
  // Either agent's name must lead to the very same object, hence toBe and not toEqual.
  for (const stored of ['grok-4', 'xai/grok-4']) expect(resolveStoredModelEntry(list, 'xai', stored)).toBe(list[0])
  expect(resolveStoredModelEntry(list, 'zq', 'grok-4')).toBeUndefined()
  // One opaque id, at a single agent, is enough to keep all ids of the provider apart, so the same
  // two names now make two entries.
  const plover = provider('xai', { pi: [{ id: 'grok-4', opaqueModelId: true }], codex: ['xai/grok-4'] })
  expect(shown([plover])).toHaveLength(2)
})

test('whoever speaks the language of a model is recommended for it', () => {
  const recommended = (id: string, more: Partial<CatalogModel> = {}) =>
    entries([
      provider('zq', { 'claude-code': [{ id, ...more }], codex: [{ id, ...more }], pi: [{ id, ...more }] }),
    ]).map((entry) => entry.recommended)[0]
  // The four ids differ in nothing but their names, so here the name alone decides; "qwen" points
  // to no agent of its own and goes to pi.
  expect([recommended('claude-x'), recommended('gpt-x'), recommended('grok-x'), recommended('qwen')]).toEqual([
    ...['claude-code', 'codex', 'pi', 'pi'],
  ])
  expect(recommended('qwen', { recommendedAgent: 'codex' })).toBe('codex')
  // A native api that the model is also served by outweighs the recommendedAgent of the record.
  const rewritten = { recommendedAgent: 'codex', api: 'anthropic-messages', nativeApi: 'anthropic-messages' }
  expect(recommended('qwen', rewritten)).toBe('claude-code')
})

test('the model in use stays, though its provider is away or its owner has hidden it', () => {
  const away = provider('away', { pi: ['old', 'other'] }, { connected: false })
  expect(shown([away])).toEqual([])
  // Keeping "old" brings back that one model of the provider that is away; "other" must stay out.
  const keepModel = { agent: 'pi', providerId: 'away', modelId: 'old' } as const
  expect(shown([away], { keepModel })).toEqual([['old', ['pi old']]])
  const here = provider('here', { pi: ['old', 'other'] })
  // With a null provider the model is kept wherever it is offered, even though isVisible refuses
  // everything.
  const hidden = { isVisible: () => false, keepModel: { ...keepModel, providerId: null } }
  expect(shown([here], hidden)).toEqual([['old', ['pi old']]])
})

test('two names that the computer marks as one model are one, until their owner treats them differently', () => {
  const marked = (id: string) => ({ id, selectionAliasKey: 'flash', efforts: ['low', 'high'] })
  const own = provider('own', { pi: [marked('flash'), marked('flash-v4')] }, { source: 'user' })
  const joined = entries([own], { aliasPreferences: () => ({}) })
  // The merged entry goes by the key "flash" and holds both names in aliasEntries.
  expect(joined.map(({ modelId, aliasEntries }) => [modelId, aliasEntries?.length])).toEqual([['flash', 2]])
  // "flash-v4" is no key of the joined list; it is found through aliasEntries, and the answer is
  // the merged entry, not the name inside it.
  expect(resolveStoredModelEntry(joined, 'own', 'flash-v4')).toBe(joined[0])
  // Unequal preferences keep the names apart, and so does leaving out aliasPreferences altogether.
  const differing = {
    aliasPreferences: (_: string, __: string, id: string) => ({ effort: id === 'flash' ? 'low' : 'high' }),
  }
  expect(entries([own], differing)).toHaveLength(2)
  expect(entries([own])).toHaveLength(2)
})

test('a source that was chosen is never exchanged, but an automatic model is followed within its house', () => {
  const off = { disabled: true }
  const all = [
    provider('other', { codex: ['x'] }),
    provider('zq', { codex: ['x'] }),
    provider('openai', { codex: ['x'] }),
  ]
  // With no source chosen, "openai" wins though it stands last in the list.
  expect(effectiveSourceIdForModel(all, null, 'x', 'codex')).toBe('openai')
  expect(effectiveSourceIdForModel(all, 'other', 'x', 'codex')).toBe('other')
  const switchedOff = [provider('zq', { codex: [{ id: 'x', ...off }] }), provider('b', { codex: ['x'] })]
  // Source "b" could serve "x", yet the chosen "zq" gives null; actualSourceIdForModel still tells
  // which source was meant.
  expect(effectiveSourceIdForModel(switchedOff, 'zq', 'x', 'codex')).toBeNull()
  expect(actualSourceIdForModel(switchedOff, 'zq', 'x', 'codex')).toBe('zq')
  // The model has moved from "zq" to the organization's source, which offers it to pi and not to
  // codex, hence the null below.
  const house = [provider('zq', { pi: ['y'] }), provider('org', { pi: ['auto/best'] }, { source: 'organization' })]
  expect(movedZephynAutoSourceId(house, { model: 'auto/best', agent: 'pi' })).toBe('org')
  expect(movedZephynAutoSourceId(house, { model: 'auto/best', agent: 'codex' })).toBeNull()
})

test('the registry marks what its owner has switched off, and tells no details of failures', () => {
  const catalog = { version: '1', providers: [provider('a', { pi: ['x', 'y'] }), provider('b', { pi: ['x'] })] }
  const overrides = { disabledProviders: { a: true }, disabledModels: { 'a:x': true, 'a:gone': true } }
  const [a, b] = buildRegistry(catalog, { a: true }, { a: { code: 'TIMEOUT', detail: 'secret' } }, overrides)
  // The count of 3 is the provider itself, "a:x" and "a:gone", so an override counts even when no
  // listed model matches it. Being suspended leaves connected true.
  expect(a).toMatchObject({ connected: true, suspended: true, disableOverrideCount: 3 })
  expect(a?.models.pi?.map(({ disabled }) => disabled)).toEqual([true, undefined])
  // The failure keeps its code and loses its detail, and the models of "b" stay as they were,
  // since "a:x" names the provider too.
  expect([a?.modelDiscoveryFailure, b?.connected, b?.models]).toEqual([
    { code: 'TIMEOUT' },
    false,
    catalog.providers[1]?.models,
  ])
})
