/*
 * Checks the figures shown for a session: money, token counts, the measured token rate and the
 * cache of rate histories. The rate test passes each returned history on to the next call, as
 * later samples depend on the baseline and position left by earlier ones.
 */
import { normalizeRemoteMoney } from 'tamber-shared/remote-money'
import { beforeEach, expect, test } from 'vitest'
import { formatCompactTokens, formatRemoteMoney, resolveSessionTotalMoney } from '@/labels/tasks/remote-money'
import { emptyRateHistory, recordRunningTokenRate, recordTokenSpeed } from './token-rate'
import { clearRateHistoryCache, loadCachedRateHistory, saveCachedRateHistory } from './token-rate-cache'

// Whole dollars start at 10, judged before rounding, so 9.999 still reads `$10.00`. 1.005 is
// stored slightly below its written value, and a plain `toFixed(2)` would give 1.00.
test.each([
  [9.994, '$9.99'],
  [9.999, '$10.00'],
  [1.005, '$1.01'],
  [10, '$10'],
  [10.5, '$11'],
  [0.004, '<$0.01'],
])('%d dollars read %s', (amount, text) => {
  expect(formatRemoteMoney({ amount, currency: 'USD' })).toBe(text)
})

// 999,950 would round to 1000.0k and so moves up to 1.0M; billions are the last unit, so 1e12
// stays in them.
test.each([
  [999, '999'],
  [1_050, '1.1k'],
  [999_949, '999.9k'],
  [999_950, '1.0M'],
  [1e12, '1000.0B'],
])('%d tokens read %s', (count, text) => {
  expect(formatCompactTokens(count)).toBe(text)
})

test('a total of nothing gives way to the older figure', () => {
  const totalMoney = { amount: 0, currency: 'CNY', approximate: false, kind: 'actual-cost' }
  expect(resolveSessionTotalMoney({ totalMoney, totalCostUsd: 0.5 })).toMatchObject({ amount: 0.5, currency: 'USD' })
  expect(resolveSessionTotalMoney({ totalMoney, totalCostUsd: 0 })).toBeNull()
  for (const wrong of [{ amount: -1 }, { currency: 'EUR' }, { approximate: 1 }, { kind: 'constructor' }])
    expect(normalizeRemoteMoney({ ...totalMoney, ...wrong })).toBeNull()
})

const report = (generationDurationMs: number, outputTokens: number, more = {}) => ({
  ...{ startedAt: 1, generationDurationMs, outputTokens, generationReliable: true, now: 5 },
  ...more,
})

test('a rate is measured over at least a second and starts anew when a report goes back', () => {
  let history = emptyRateHistory(1)
  for (const [time, tokens] of [
    [0, 0],
    [500, 40],
    [1_200, 100],
  ] as const)
    history = recordRunningTokenRate(history, report(time, tokens))
  // The report at 500 ms is too close to the baseline at 0, so the one sample spans 1,200 ms: 100
  // tokens, about 83.3 a second.
  expect(history.samples).toEqual([{ durationMs: 1_200, outputTokens: 100, rate: 100_000 / 1_200 }])
  const back = recordRunningTokenRate(history, report(1_300, 50))
  expect(back).toMatchObject({ baseline: { outputTokens: 50 }, latestRate: null, samples: history.samples })
  const unreliable = recordRunningTokenRate(history, report(1_300, 200, { generationReliable: false }))
  expect(unreliable).toMatchObject({ baseline: null, latestRate: null, peak: history.peak, samples: history.samples })
  const speed = { rate: 50, average: 40, tokens: 90, elapsedMs: 2_000, streaming: true }
  const measured = recordTokenSpeed(history, { speed, now: 9 })
  // The snapshot's 2,000 ms are laid behind the last sample: 1,200 + 2,000 = 3,200.
  expect(measured.samples.map(({ durationMs }) => durationMs)).toEqual([1_200, 3_200])
  // 1,200 + 2,500 = 3,700 lies only 500 ms after the last sample, so none is added.
  expect(recordTokenSpeed(measured, { speed: { ...speed, elapsedMs: 2_500 }, now: 9 }).samples).toHaveLength(2)
})

beforeEach(clearRateHistoryCache)
test('the twenty histories used last stay', () => {
  const history = { ...emptyRateHistory(1), samples: [{ durationMs: 1, outputTokens: 1, rate: 1 }] }
  for (let key = 0; key < 20; key += 1) saveCachedRateHistory(`${key}`, history)
  // A history without samples is not saved, so the earlier one for this key remains.
  saveCachedRateHistory('0', emptyRateHistory(2))
  // This read also makes `0` the most recently used key, so the next new entry pushes out `1`.
  expect(loadCachedRateHistory('0')).toBe(history)
  saveCachedRateHistory('new', history)
  expect([loadCachedRateHistory('0'), loadCachedRateHistory('1')]).toEqual([history, null])
})
