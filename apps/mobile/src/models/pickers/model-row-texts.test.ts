import type { ProviderRecord } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { budgetRowDisabled, formatContextWindow, presentPickerPrice } from './model-row-texts'

const gateway = (cost?: object) =>
  ({ id: 'zq', name: 'Gateway', models: { codex: [{ id: 'm', cost }] } }) as unknown as ProviderRecord
const priced = (entry: object, provider: ProviderRecord | null) =>
  presentPickerPrice({ pricing: { m: entry } as never, provider, modelId: 'm', agentKind: 'codex' })
const usual = { inputUsdPerMtok: 3, outputUsdPerMtok: 15 }

test.each([
  ['the usual price', usual, gateway(), '$3', '$15', null],
  ['a discount on both', usual, gateway({ input: 2.4, output: 12 }), '$2.4', '$12', '20%'],
  ['a cheaper input alone, which is no discount', usual, gateway({ input: 2.4, output: 15 }), '$3', '$15', null],
  ['a stated discount', { inputUsdPerMtok: 4, outputUsdPerMtok: 8, costDiscount: 0.25 }, null, '$3', '$6', '25%'],
  ['nothing to pay', { inputUsdPerMtok: 0, outputUsdPerMtok: 0 }, gateway({ input: 0, output: 0 }), '$0', '$0', null],
  ['very small prices', { inputUsdPerMtok: 0.004, outputUsdPerMtok: 0.00012 }, null, '$0.004', '$0.0001', null],
])('a price line tells %s', (_, entry, provider, input, output, discount) => {
  const price = priced(entry, provider)
  expect(price?.amountsLine).toContain(input)
  expect(price?.amountsLine).toContain(output)
  if (discount) expect(price?.discountLabel).toContain(discount)
  else expect(price?.discountLabel).toBeNull()
})

test('no price where the model comes with an account, or where the computer names none', () => {
  expect(priced(usual, { ...gateway(), id: 'anthropic' })).toBeNull()
  expect(priced({ inputUsdPerMtok: -1, outputUsdPerMtok: 2 }, null)).toBeNull()
})

test.each([
  [999, '999'],
  [1_500, '2K'],
  [200_000, '200K'],
  [1_048_576, '1M'],
  [1_500_000, '1.5M'],
])('a context of %i tokens reads %s', (tokens, text) => expect(formatContextWindow(tokens)).toBe(text))

test('only a known lack of the key keeps a budget model from being chosen', () => {
  const own = { source: 'user' } as unknown as ProviderRecord
  expect(budgetRowDisabled('openai-codex/m', 'absent', null)).toBe(true)
  for (const [id, status, provider] of [
    ['openai-codex/m', 'unknown', null],
    ['codex/', 'absent', null],
    ['codex/m', 'absent', own],
  ] as const)
    expect(budgetRowDisabled(id, status, provider)).toBe(false)
})
