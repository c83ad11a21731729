/*
 * These tests check which models are listed under which provider, who counts as the present
 * source, and what picking a row brings. Providers are built from short descriptions, and `listed`
 * boils the sections down to lines such as `a: x,y` next to the active source id. The later cases
 * feed rows from real sections into the selection, so listing and picking are tested together.
 */
import type { RegistryProvider } from 'model-providers/provider-registry'
import { expect, test } from 'vitest'
import {
  buildMobileModelSections,
  flattenProviderSections,
  isSelectedSourceDisconnected,
  modelNeedsReselection,
  resolveRowSelection,
} from './model-sections'

/**
 * A model may be a bare id or an object. Whatever `more` or the object sets replaces the defaults
 * before it.
 */
const provider = (id: string, models: (string | object)[], more: object = {}) =>
  ({
    ...{ id, name: id, agents: ['codex'], routing: { codex: {} }, connected: true, ...more },
    models: {
      codex: models.map((model) => ({
        ...{ name: 'M', contextWindow: 1, efforts: [], mode: 'chat' },
        ...(typeof model === 'string' ? { id: model } : model),
      })),
    },
  }) as unknown as RegistryProvider

type Input = Partial<Parameters<typeof buildMobileModelSections>[0]>
function listed(providers: RegistryProvider[], input: Input = {}) {
  const { sections, activeSourceId } = buildMobileModelSections({ providers, agentKind: 'codex', ...input })
  return [sections.map(({ provider: { id }, models }) => `${id}: ${models.map((model) => model.id)}`), activeSourceId]
}

test('models stand with who delivers them, as far as they can be used', () => {
  // What falls out, in order: a disabled model, one that makes pictures, a provider that isn't
  // connected, and one that serves another agent.
  const all = [
    provider('a', ['x', { id: 'off', disabled: true }, { id: 'picture', mode: 'image_generation' }]),
    provider('b', ['x', 'y']),
    provider('away', ['z'], { connected: false }),
    provider('other', ['z'], { agents: ['pi'] }),
  ]
  expect(listed(all)).toEqual([['a: x', 'b: x,y'], 'a'])
})

test('what a task works with stays listed, though no new one could have it', () => {
  const all = [provider('a', ['x', 'y']), provider('zq', ['x', 'rare'], { suspended: true })]
  // Hides `x` at `a` only, so the cases show when being selected outweighs that.
  const visibilityOverrides = { 'codex:a:x': false }
  const chosen = (selectedProviderId: string) => ({ selectedModelId: 'x', selectedProviderId, visibilityOverrides })
  expect(listed(all, chosen('a'))).toEqual([['a: x,y'], 'a'])
  // The suspended provider returns for a running task, but with `x` alone: `rare` stays out. At
  // `a`, `x` is hidden again because the selection is with `zq`.
  expect(listed(all, { ...chosen('zq'), existingSessionRoute: true })).toEqual([['a: y', 'zq: x'], 'zq'])
  // Without a running task the suspended provider can't be the source, so there is none.
  expect(listed(all, chosen('zq'))).toEqual([['a: y'], null])
})

test('a model that is hidden by default shows once its owner wants it, or where nobody can say so', () => {
  const all = [provider('a', [{ id: 'x', defaultEnabled: false }])]
  // An empty set of overrides leaves the default in charge, and a provider left without models has
  // no section. With no set at all, as in the last case, everything shows.
  expect(listed(all, { visibilityOverrides: {} })[0]).toEqual([])
  expect(listed(all, { visibilityOverrides: { 'codex:a:x': true } })[0]).toEqual(['a: x'])
  expect(listed(all)[0]).toEqual(['a: x'])
  // Asked about `a`, the model is hidden. Asked without a provider, `b` still shows it.
  const hidden = { 'codex:a:x': false, 'codex:b:x': true }
  expect([modelNeedsReselection(hidden, 'codex', 'x', 'a'), modelNeedsReselection(hidden, 'codex', 'x')]).toEqual([
    true,
    false,
  ])
})

test('picking a row brings what is remembered of it; only another model keeps the present effort', () => {
  const model = { efforts: ['low', 'medium', 'high'], defaultEffort: 'medium', supportsFastMode: true }
  const all = [provider('a', [{ id: 'x', ...model }]), provider('b', [{ id: 'x', ...model }])]
  const rows = flattenProviderSections(buildMobileModelSections({ providers: all, agentKind: 'codex' }).sections)
  const pick = (currentModelId: string, remembered?: string) => {
    const memory = { getEffort: () => remembered, getFast: () => 'ultrafast' as const }
    const current = { currentModelId, currentProviderId: 'a', currentEffort: 'low', hasFastModeCap: true }
    // `rows[1]` is `x` at `b`, while the present provider is `a`. A current model `x` thus means
    // that only the provider changes, and `y` that the model does.
    const { effort, fastMode } = resolveRowSelection({ row: rows[1] as never, agentKind: 'codex', memory, ...current })
    return [effort, fastMode]
  }
  // The speed is false throughout: `ultrafast` is remembered, but the model doesn't state support
  // for it.
  expect([pick('x'), pick('y'), pick('x', 'high')]).toEqual([
    ['medium', false],
    ['low', false],
    ['high', false],
  ])
  const source = { providerId: 'a', loading: false, error: null, modelId: 'x', agentKind: 'codex' } as const
  const away = [provider('a', ['x'], { connected: false })]
  expect([all, away].map((providers) => isSelectedSourceDisconnected({ ...source, providers }))).toEqual([false, true])
  // While providers load, a missing one proves nothing yet.
  expect(isSelectedSourceDisconnected({ ...source, providers: away, loading: true })).toBe(false)
})
