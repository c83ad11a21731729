import type { ProviderRecord } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { buildMobileModelSections } from './model-sections'

const provider = (id: string, models: (string | object)[], more: object = {}) =>
  ({
    ...{ id, name: id, agents: ['codex'], connected: true, ...more },
    models: {
      codex: models.map((model) => ({
        ...{ name: 'M', contextWindow: 1, efforts: [] },
        ...(typeof model === 'string' ? { id: model } : model),
      })),
    },
  }) as unknown as ProviderRecord

function listed(
  providers: ProviderRecord[],
  selected: [modelId: string, providerId: string | null] = ['', null],
  visibilityOverrides?: Record<string, boolean>,
) {
  const [selectedModelId, selectedProviderId] = selected
  const { sections, activeSourceId } = buildMobileModelSections({
    ...{ providers, agentKind: 'codex', selectedModelId, selectedProviderId, visibilityOverrides },
  })
  return [sections.map(({ provider: { id }, models }) => `${id}: ${models.map((model) => model.id)}`), activeSourceId]
}

test('models stand with who delivers them, as far as they can be used', () => {
  const all = [
    provider('a', ['x', { id: 'off', disabled: true }, { id: 'picture', mode: 'image_generation' }]),
    provider('b', ['x', 'y']),
    provider('away', ['z'], { connected: false }),
    provider('other', ['z'], { agents: ['pi'] }),
  ]
  expect(listed(all)).toEqual([['a: x', 'b: x,y'], null])
})

test('what the task works with stays in the list, hidden or not, and its source is found without its name', () => {
  const all = [provider('a', ['x', 'y']), provider('zq', ['x', 'rare'], { suspended: true })]
  const hidden = { 'codex:a:x': false, 'codex:zq:x': false }
  expect(listed(all, ['x', 'a'], hidden)).toEqual([['a: x,y'], 'a'])
  expect(listed(all, ['x', null], hidden)).toEqual([['a: y', 'zq: x'], 'zq'])
  expect(listed(all, ['x', 'gone'], hidden)).toEqual([['a: y'], null])
})

test('a model that is hidden by default shows once its owner wants it, or where nobody can say so', () => {
  const all = [provider('a', [{ id: 'x', defaultEnabled: false }])]
  expect(listed(all, undefined, {})).toEqual([[], null])
  expect(listed(all, undefined, { 'codex:a:x': true })).toEqual([['a: x'], null])
  expect(listed(all)).toEqual([['a: x'], null])
})
