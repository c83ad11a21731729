/*
 * Pins down how a chain is stored and read: the round trip through text, the chains that must not
 * be overwritten, the place packed into a provider's id, and putting a model at a position.
 */
import { expect, test } from 'vitest'
import { isModelChainUnreadable, readCompanionModelChain, withRouteAt } from './model-chain'
import { type CompanionModelRoute, normalizeModelRoute, serializeModelRoutes } from './model-routes'

/**
 * A complete, valid route, so that each test names only what matters to it.
 */
const route = (model: string, more: object = {}): CompanionModelRoute => ({
  ...{ harness: 'pi', model, providerId: null, effort: '', fastMode: false },
  ...more,
})

test('a chain comes back as it went, also what runs on other computers', () => {
  // The second route travels with its computer inside `providerId` and must come back with it in
  // `agentDeviceId` and a null provider.
  const routes = [route('a', { providerId: 'x' }), route('b', { agentDeviceId: 'desk-2' })]
  expect(readCompanionModelChain(serializeModelRoutes(routes))).toEqual(routes)
})

test.each([
  ['an agent that nobody here knows', JSON.stringify([route('a'), { ...route('b'), harness: 'gemini' }]), true],
  ['more than fit', JSON.stringify(Array.from({ length: 6 }, () => route('a'))), true],
  ['no list', 'anything', true],
  ['an empty list', '[]', false],
  ['nothing', '', false],
])('a chain with %s is left alone: %s', (_, text, isLeftAlone) => {
  // All five read as an empty chain; only the second check tells an unreadable one from one that
  // is really empty.
  expect(readCompanionModelChain(text)).toEqual([])
  expect(isModelChainUnreadable(text)).toBe(isLeftAlone)
})

test('a place that contradicts itself is no place', () => {
  // Packs `place` into the provider's id; `more` can add a computer that disagrees with it.
  const at = (place: unknown, more: object = {}) =>
    normalizeModelRoute({ ...route('a', { providerId: `model-route:${JSON.stringify(place)}` }), ...more })
  expect(at(['desk-2', null])).toEqual(route('a', { agentDeviceId: 'desk-2' }))
  expect(at(['desk-2', null], { agentDeviceId: 'desk-3' })).toBeNull()
  // A place has exactly two parts, and the computer's id can't be empty.
  expect(at(['desk-2', null, 1])).toBeNull()
  expect(at(['', null])).toBeNull()
})

test('a chosen model takes its place or the one behind the last', () => {
  const values = { modelChain: serializeModelRoutes([route('a'), route('b')]) }
  const models = (at: number) => readCompanionModelChain(withRouteAt(values, at, route('c')).modelChain)
  // Place 0 replaces a; place 2, one past the end of two routes, appends.
  expect(models(0).map(({ model }) => model)).toEqual(['c', 'b'])
  expect(models(2).map(({ model }) => model)).toEqual(['a', 'b', 'c'])
})
