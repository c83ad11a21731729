/*
 * Pins how a wished effort is fitted to what a model offers, how defaults are picked from lists or
 * per-agent records, and which wish wins when several are present. Many cases use empty lists or
 * unknown words, since each function has its own answer for those.
 */
import { expect, test } from 'vitest'
import {
  clampEffortToSupported,
  defaultEffortForCapabilities,
  modelDefaultEffort,
  nearestSupportedEffort,
  reconcileInvocationEffort,
  resolveEffort,
  resolveProviderSwitchEffort,
} from './efforts.ts'

test('a wish that a model does not know becomes the nearest that it does', () => {
  expect(clampEffortToSupported('xhigh', ['low', 'high'])).toBe('high')
  expect(clampEffortToSupported('minimal', ['medium', 'high'])).toBe('medium')
  // An unknown word ranks above all known ones, so the strongest effort on offer is taken.
  expect(clampEffortToSupported('turbo', ['low', 'ultra'])).toBe('ultra')
  expect(clampEffortToSupported('high', [])).toBe('high')
  expect(nearestSupportedEffort('ultra', ['xhigh', 'high'])).toBe('xhigh')
  // The neighbour of "minimal" is "low" alone and "high" has none, so neither settles for
  // "medium".
  expect([nearestSupportedEffort('minimal', ['medium']), nearestSupportedEffort('high', ['medium'])]).toEqual([
    null,
    null,
  ])
})

test('a default is found for every list, and several agents agree on the least', () => {
  const lists = [['low', 'high'], ['minimal', 'xhigh'], ['turbo'], []]
  expect(lists.map(defaultEffortForCapabilities)).toEqual(['high', 'xhigh', 'turbo', null])
  const perAgent = (...efforts: (string | null)[]) => ({
    perAgent: Object.fromEntries(efforts.map((defaultEffort, at) => [at, { defaultEffort }])),
  })
  // A single stated null stays null, while no statement at all gives undefined.
  expect([perAgent('high', 'low'), perAgent(null, 'high'), perAgent(null), {}].map(modelDefaultEffort)).toEqual([
    ...['low', 'high', null, undefined],
  ])
})

test('the present effort goes along to another model, but not to another provider of the same', () => {
  const efforts = ['low', 'medium', 'high']
  expect(resolveEffort({ efforts, preferred: 'max', activeEffort: 'high', defaultEffort: 'low' })).toBe('high')
  // With nothing on offer even the default is refused, and the fixed "low" is returned.
  expect(resolveEffort({ efforts: [], defaultEffort: 'high' })).toBe('low')
  expect(resolveProviderSwitchEffort({ efforts, defaultEffort: 'medium', fallbackEffort: 'high' })).toBe('medium')
  expect(resolveProviderSwitchEffort({ efforts: [], fallbackEffort: '' })).toBe('')
  const model = { efforts: ['low', 'high'] }
  const wish = { requested: 'medium', modelId: 'm', noEffortFallback: 'none' }
  expect(reconcileInvocationEffort({ ...wish, model, overrides: { m: 'high' } })).toBe('high')
  // An inherited property name such as "toString" must not pass for an override.
  expect(
    reconcileInvocationEffort({ ...wish, modelId: 'toString', overrides: {}, noEffortsBehavior: 'override-first' }),
  ).toBe('none')
})
