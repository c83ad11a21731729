/*
 * These tests pin down what a model row tells about price, availability, effort and speed, and how
 * sources of other computers are grouped. The price cases run through two small builders, so a
 * case only names the price entry and the provider that matter to it. The effort and speed cases
 * share one row and change whether it is selected, which decides between the live value and the
 * remembered one.
 */
import { expect, test } from 'vitest'
import {
  budgetRowDisabled,
  groupSourceFilters,
  presentPickerPrice,
  type RowMemory,
  rowEffortOf,
  rowFastEditable,
  rowFastOn,
} from './model-row-texts'

/**
 * The id must equal `GATEWAY_PROVIDER_ID`, or `presentPickerPrice` returns null before it reads a
 * price. A missing currency counts as USD.
 */
const gateway = (cost?: object, currency?: string) => ({ id: 'zq', models: { codex: [{ id: 'm', cost, currency }] } })
const priced = (entry: object, provider: { id: string; models: object } | null) =>
  presentPickerPrice({ pricing: { m: entry } as never, provider, modelId: 'm', agentKind: 'codex' })
const usual = { inputUsdPerMtok: 3, outputUsdPerMtok: 15 }

// In the second case both shares agree, 1 - 2.4 / 3 and 1 - 12 / 15 being 0.2, so the lower prices
// show with 20%. In the third they are 0.2 and 0, so the usual price stays.
test.each([
  ['the usual price', usual, gateway(), '$3', '$15', null],
  ['a discount on both', usual, gateway({ input: 2.4, output: 12 }), '$2.4', '$12', '20%'],
  ['a cheaper input alone, which is no discount', usual, gateway({ input: 2.4, output: 15 }), '$3', '$15', null],
  ['a price in other money, which tells nothing', usual, gateway({ input: 2.4, output: 12 }, 'CNY'), '$3', '$15', null],
  ['a stated discount', { inputUsdPerMtok: 4, outputUsdPerMtok: 8, costDiscount: 0.25 }, null, '$3', '$6', '25%'],
  ['a third off', { inputUsdPerMtok: 3, outputUsdPerMtok: 6, costDiscount: 1 / 3 }, null, '$2', '$4', '33.33%'],
  ['nothing to pay', { inputUsdPerMtok: 0, outputUsdPerMtok: 0 }, gateway({ input: 0, output: 0 }), '$0', '$0', null],
  ['very small prices', { inputUsdPerMtok: 0.004, outputUsdPerMtok: 0.00012 }, null, '$0.004', '$0.0001', null],
])('a price tells %s', (_, entry, provider, input, output, discount) => {
  const price = priced(entry, provider)
  expect(price?.amountsLine).toContain(input)
  expect(price?.amountsLine).toContain(output)
  if (discount) expect(price?.discountLabel).toContain(discount)
  else expect(price?.discountLabel).toBeNull()
})

test('no price where the model comes with an account, or where the computer names none', () => {
  // The usual price is known here, yet a provider other than the gateway gets none.
  expect(priced(usual, { ...gateway(), id: 'anthropic' })).toBeNull()
  // A negative input is below the floor of 0, and one unreadable half voids the whole price.
  expect(priced({ inputUsdPerMtok: -1, outputUsdPerMtok: 2 }, null)).toBeNull()
})

test('only a known lack of the key keeps a budget model from being chosen', () => {
  expect(budgetRowDisabled('openai-codex/m', 'absent', null)).toBe(true)
  // Each case lifts one condition: the key's state is unknown, no model follows the slash, or the
  // user's own provider delivers it.
  for (const [id, status, provider] of [
    ['openai-codex/m', 'unknown', null],
    ['codex/', 'absent', null],
    ['codex/m', 'absent', { source: 'user' }],
  ] as const)
    expect(budgetRowDisabled(id, status, provider)).toBe(false)
})

test('a row tells the effort and speed that choosing it brings', () => {
  const memory: RowMemory = { getEffort: () => 'max', getFast: () => 'ultrafast' }
  const model = { id: 'm', efforts: ['low', 'high'], defaultEffort: 'high' }
  const row = { model, providerId: 'openai', agentKind: 'codex', memory } as const
  expect(rowEffortOf({ ...row, selected: true, liveEffort: 'low' })).toBe('low')
  // A remembered effort that the model has lost meanwhile.
  expect(rowEffortOf({ ...row, selected: false, liveEffort: 'low' })).toBe('high')
  const provider = { models: { codex: [{ id: 'm', supportsFastMode: true }] } }
  const fastEditable = rowFastEditable({ provider, modelId: 'm', agentKind: 'codex', hasFastModeCap: true })
  expect(rowFastOn({ ...row, selected: false, liveFastMode: false, fastEditable })).toBe('ultrafast')
  // The selected row goes by the live mode, so the remembered one doesn't show.
  expect(rowFastOn({ ...row, selected: true, liveFastMode: false, fastEditable })).toBe(false)
})

test('sources of other computers stand together, whatever lies between them', () => {
  const of = (deviceId: string) => ({ remote: { deviceId, deviceName: deviceId.toUpperCase() } })
  // The source without `remote` is local, and the second `a` joins the first across `b`.
  const grouped = groupSourceFilters([of('a'), {}, of('b'), of('a')])
  expect(grouped.local).toHaveLength(1)
  expect(grouped.devices.map(({ name, filters }) => [name, filters.length])).toEqual([
    ['A', 2],
    ['B', 1],
  ])
})
