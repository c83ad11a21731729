/*
 * Pins down what parseModelRegistry refuses and accepts. Small builders make a minimal registry,
 * and each case changes just the part it is about. One table expects an exact message for each
 * fault, a second expects no fault, and a last test feeds in many damaged copies of the built-in
 * registry to show that parsing gives a result instead of throwing.
 */
import { describe, expect, test } from 'vitest'
import { damaged } from '../testing/damage.ts'
import { BUILT_IN_REGISTRY } from './built-in-registry.ts'
import { parseModelRegistry } from './registry-check.ts'

/**
 * The overrides are spread last and so win over the defaults. Left as it is, a price holds from
 * token 0 and 2026-01-01 without an end, so two plain ones in a list would overlap.
 */
const price = (more: object = {}) => ({
  currency: 'USD',
  variant: 'standard',
  inputPerMtok: 1,
  outputPerMtok: 2,
  effectiveFrom: '2026-01-01',
  source: { kind: 'provider-official', url: 'https://example.com/prices', verifiedAt: '2026-01-01' },
  ...more,
})
const route = (more: object = {}) => ({ providerId: 'acme', modelId: 'one', agents: ['codex'], ...more })
const entry = (more: object = {}) => ({ id: 'one', name: 'One', routes: [route()], ...more })
const registry = (schemaVersion: number, more: object = {}) => ({
  schemaVersion,
  updatedAt: '2026-12-01T00:00:00Z',
  models: [entry()],
  ...more,
})
/**
 * The first set of overrides goes into the single entry, the second beside it at the top level,
 * where base models belong.
 */
const withEntry = (schemaVersion: number, more: object, rest: object = {}) =>
  registry(schemaVersion, { models: [entry(more)], ...rest })
/**
 * Turns the result into the message or null, so that both tables can compare a single value.
 */
const errorOf = (value: unknown) => {
  const parsed = parseModelRegistry(value)
  return parsed.ok ? null : parsed.error
}

const at = 'modelRegistry.models[0]'
const prices = `${at}.routes[0].referencePrices`
/**
 * Uses schema 2, where entries are checked as written and not expanded, so a fault comes straight
 * from the price check.
 */
const withPrices = (...list: unknown[]) => withEntry(2, { routes: [route({ referencePrices: list })] })
const base = (more: object = {}) => ({ id: 'base', aliases: ['b'], defaults: {}, ...more })

// Several cases hang on the order of the checks. Version 7 is unknown, yet its extra field is
// named first, because field names are checked before the version is refused. In the case of
// overlapping sizes the CNY price at 0 is in another group, while 0 to 11 and 10 upward share
// token 10, so position 2 is reported against position 1.
test.each<[string, unknown, string]>([
  ['no object', [], 'modelRegistry must be an object'],
  ['version after fields', registry(7, { extra: 1 }), 'modelRegistry.extra is not allowed'],
  ['version', registry(7), 'modelRegistry.schemaVersion must be 1, 2, 3, 4, 5 or 6'],
  ['a field too new', registry(3, { baseModels: [] }), 'modelRegistry.baseModels is not allowed'],
  ['time', registry(1, { updatedAt: 'today' }), 'modelRegistry.updatedAt must be an ISO timestamp'],
  ['local models', registry(4, { localModels: {} }), 'modelRegistry.localModels is invalid'],
  ['interfaces', registry(6, { interfaceProfiles: {} }), 'interfaceProfiles must be an array'],
  [
    'groups too new',
    registry(4, { baseModels: [base({ referencePriceGroups: [] })] }),
    'modelRegistry.baseModels contains invalid data',
  ],
  [
    'an alias like its id',
    registry(4, { baseModels: [base({ aliases: ['base'] })] }),
    'modelRegistry.baseModels identity is ambiguous',
  ],
  [
    'a reference by alias',
    withEntry(4, { modelRef: 'b' }, { baseModels: [base()] }),
    'modelRegistry.modelRef is unresolved',
  ],
  ['a second id', registry(1, { models: [entry(), entry()] }), 'modelRegistry.models[1].id must be unique'],
  [
    'no default among the efforts',
    withEntry(1, { efforts: ['low'], defaultEffort: 'high' }),
    `${at}.defaultEffort must be included in ${at}.efforts`,
  ],
  [
    'the same after expansion',
    withEntry(4, { efforts: ['low'], defaultEffort: 'high' }),
    `${at}.defaultEffort must be included in ${at}.efforts`,
  ],
  [
    'null before its time',
    withEntry(3, { perAgent: { codex: { defaultEffort: null } } }),
    `${at}.perAgent.codex.defaultEffort must be a supported effort value when present`,
  ],
  [
    'Pi as a route agent',
    withEntry(2, { routes: [route({ agents: ['pi'] })] }),
    `${at}.routes[0].agents must be a unique non-empty array of supported agents`,
  ],
  [
    'no agents before media',
    withEntry(3, { routes: [route({ agents: [] })] }),
    `${at}.routes[0].agents must be a unique non-empty array of supported agents`,
  ],
  [
    'agents of a media model',
    withEntry(4, { modelRef: 'base' }, { baseModels: [base({ defaults: { mode: 'image_generation' } })] }),
    `${at}.routes[0].agents must be empty for a media model`,
  ],
  [
    'a blank reason',
    withEntry(4, { routes: [route({ forceOverrides: {}, overrideReason: ' ' })] }),
    `${at}.routes[0].overrideReason is invalid`,
  ],
  [
    'a default of a retired model',
    withEntry(2, { status: 'retired', newSessionDefault: ['codex'] }),
    `${at}.newSessionDefault is not allowed when ${at}.status is retired`,
  ],
  [
    'a default for nobody',
    withEntry(2, { newSessionDefault: ['pi'] }),
    `${at}.newSessionDefault agents must be supported by the model entry`,
  ],
  [
    'a group that is missing',
    withEntry(5, { routes: [route({ referencePriceGroup: 'list' })] }),
    'modelRegistry.route.referencePriceGroup is unresolved',
  ],
  [
    'an end before the start',
    withPrices(price({ effectiveUntil: '2026-01-01' })),
    `${prices}[0].effectiveUntil must be after effectiveFrom`,
  ],
  [
    'a day that never was',
    withPrices(price({ effectiveFrom: '2026-02-30' })),
    `${prices}[0].effectiveFrom must be an ISO calendar date`,
  ],
  [
    'overlapping sizes',
    withPrices(price({ currency: 'CNY' }), price({ maxInputTokens: 11 }), price({ minInputTokens: 10 })),
    `${prices}[2] overlaps referencePrices[1] for the same currency and variant`,
  ],
])('names the fault: %s', (_, value, message) => {
  // The whole text is compared, so a changed path, wording or order of checks shows up here.
  expect(errorOf(value)).toBe(message)
})

// In the touching case the first price ends on 2026-06-01, the day the third begins with the same
// band, and the second starts at token 10, where both others stop. In the last case the entry's
// own efforts lack its default; that is let through because the route's defaults list both
// efforts.
test.each<[string, unknown]>([
  ['no models at all', registry(1, { models: [] })],
  [
    'sizes and times that touch',
    withPrices(
      price({ maxInputTokens: 10, effectiveUntil: '2026-06-01' }),
      price({ minInputTokens: 10 }),
      price({ maxInputTokens: 10, effectiveFrom: '2026-06-01' }),
    ),
  ],
  [
    'a route that widens the efforts',
    withEntry(4, {
      efforts: ['low'],
      defaultEffort: 'high',
      routes: [route({ defaults: { efforts: ['low', 'high'] } })],
    }),
  ],
])('accepts %s', (_, value) => {
  expect(errorOf(value)).toBeNull()
})

describe('a damaged registry', () => {
  test('gives a value or one sentence, never a crash', () => {
    // The seed is part of the failure message, so a failing case can be run again by its number.
    for (let seed = 1; seed <= 1_500; seed++) {
      const value = damaged(BUILT_IN_REGISTRY as never, seed)
      const parsed = parseModelRegistry(value)
      // On success the very same object has to come back, not an equal copy; on failure the
      // message must not be empty.
      expect(parsed.ok ? parsed.value === value : parsed.error.length > 0, `seed ${seed}`).toBe(true)
    }
  })
})
