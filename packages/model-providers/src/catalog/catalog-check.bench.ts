/*
 * Measures how the time of the catalogue check grows with the length of one price list, by
 * checking a text with 20,000 prices and one with 40,000 in turn and comparing medians. Reading
 * the larger text as JSON gives a second yardstick that moves with the speed of the machine.
 */
import { test } from 'vitest'
import { median, reportFigure } from '../../../../apps/mobile/testing/figures'
import { BUILTIN_PROVIDERS } from './built-in-catalog.ts'
import { parseCatalog } from './catalog-check.ts'

const PRICES = 20_000
const ROUNDS = 9

/** Bands of one model's price list, side by side. */
const priceBand = (at: number) => ({
  ...{ currency: 'USD', variant: 'standard', inputPerMtok: 1, outputPerMtok: 2, effectiveFrom: '2026-01-01' },
  ...{ minInputTokens: at * 10, maxInputTokens: at * 10 + 10 },
  source: { kind: 'provider-official', url: 'https://prices.example.com/models', verifiedAt: '2026-11-20' },
})
/**
 * Everything but the price list is the same at both sizes. The bands meet without overlapping:
 * band 0 runs from 0 to 10 and band 1 from 10 to 20.
 */
function catalogText(prices: number): string {
  const referencePrices = Array.from({ length: prices }, (_, at) => priceBand(at))
  const route = { providerId: 'openai', modelId: 'one', agents: ['codex'], referencePrices }
  const models = [{ id: 'one', name: 'One', routes: [route] }]
  const modelRegistry = { schemaVersion: 2, updatedAt: '2026-12-01T00:00:00Z', models }
  return JSON.stringify({ version: '7', providers: BUILTIN_PROVIDERS, modelRegistry })
}
function timed(work: () => void): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

test('a large catalogue is checked in a time that grows as it does', () => {
  const texts = [catalogText(PRICES), catalogText(2 * PRICES)]
  const checks: number[][] = [[], []]
  const reads: number[] = []
  for (let round = 0; round < ROUNDS; round++)
    for (const [at, text] of texts.entries()) {
      // Parsed anew each round and outside the timer, because `parseCatalog` writes to the object
      // it is given.
      const parsed = JSON.parse(text)
      checks[at]?.push(timed(() => parseCatalog(parsed)))
      // Only the larger text is timed, as its check is what the reading is compared with.
      if (at === 1) reads.push(timed(() => JSON.parse(text)))
    }
  const [once, twice] = checks.map(median) as [number, number]
  const json = median(reads)
  console.log(`${2 * PRICES} prices are checked in ${twice.toFixed(0)} ms, and read as JSON in ${json.toFixed(0)} ms`)
  reportFigure({ name: 'checking twice the catalogue, against once', value: twice / once, unit: '×', goal: '≤ 2.5' })
  reportFigure({ name: 'checking 40,000 prices, against reading them', value: twice / json, unit: '×', goal: '≤ 10' })
})
