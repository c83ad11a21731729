/*
 * Pins down the texts and flags that the usage summaries give for small hand-made reports: short
 * figures, the cost of a task, the context and the rate limits. Some expected labels are Chinese,
 * so the tests depend on that language being the one in use.
 */
import { expect, test } from 'vitest'
import { rateLimitWindowLabel, summarizeAccountRateLimits, summarizeCodexRateLimitReset } from './codex-limits'
import { summarizeContextUsage } from './context-usage'
import { formatCompactNumber } from './number-texts'
import { summarizeSessionSpend } from './session-spend'

test('figures are short, and never rounded into the wrong unit', () => {
  // The unit follows the rounded figure: 999949 is 999.9k, but 999950 would round to 1000.0k and
  // so becomes 1M.
  const cases = { 999: '999', 1049: '1k', 1050: '1.1k', 999949: '999.9k', 999950: '1M', 1e13: '10000B' }
  for (const [value, text] of Object.entries(cases)) expect(formatCompactNumber(Number(value))).toBe(text)
})

test('the cost of a task tells small sums apart', () => {
  // The number of decimals follows the sum before rounding: 9.999 is below 10 and keeps its cents
  // as $10.00, while 12.3 loses them.
  const costs: [number, string][] = [
    [12.3, '$12'],
    [9.999, '$10.00'],
    [0.005, '$0.005'],
    [0.0004, '<$0.001'],
  ]
  for (const [totalCostUsd, text] of costs)
    expect(summarizeSessionSpend({ totalCostUsd }).detail).toBe(`本任务 ${text}`)
  // 9,960 of 100,000 is 9.96%, shown as a whole 10%.
  expect(summarizeSessionSpend({ contextTokens: 9_960, contextWindow: 100_000 }).detail).toMatch(/· 10%$/)
  expect(summarizeSessionSpend({ totalCostUsd: 0, totalTokenUsage: -1 }).available).toBe(false)
})

test('a report of the context is read in each of its forms', () => {
  const detail = (report: object) => summarizeContextUsage(report).detail
  expect(detail({ totalTokens: null, contextTokens: 1_200, maxTokens: 10_000 })).toBe('1,200 / 10,000 tokens · 12%')
  // A percent of up to 1 is a fraction, so 1 means 100% and not 1%.
  expect([detail({ percent: 0.42 }), detail({ percent: 42 }), detail({ percent: 1 })]).toEqual(['42%', '42%', '100%'])
  const { rows } = summarizeContextUsage({
    maxTokens: 1_000,
    categories: [{ name: 'Messages', tokens: 250, isDeferred: true }, { name: 'Skills', tokens: 0 }, 'noise'],
    mcpTools: [
      { serverName: 'a', name: 'x', tokens: 5 },
      { serverName: 'a', name: 'y', tokens: 5, isLoaded: false },
    ],
  })
  // 250 of 1,000 tokens make 25.0%. The category with 0 tokens and the bare string drop out, and
  // the two tools add up to 10.
  expect(rows).toEqual([
    { label: 'Messages', value: '250 tokens · 25.0% · deferred' },
    { label: 'MCP tools', value: '10 tokens · 2 items · a/x, a/y deferred' },
  ])
})

test('a reset is offered for a limit that it can lift', () => {
  // 90 minutes are no whole number of hours and stay minutes; 20,160 are two weeks, yet carry the
  // plain week label.
  const minutes: [number, string][] = [
    [300, '5h'],
    [90, '90m'],
    [1_440, '1天'],
    [20_160, '周'],
    [0, '限额'],
  ]
  for (const [given, label] of minutes) expect(rateLimitWindowLabel(given)).toBe(label)
  expect(summarizeAccountRateLimits({ rateLimitReachedType: 'workspace_credits_depleted' }, 0)).toEqual([])
  const summarize = (rateLimits: object, more: object = {}) => summarizeCodexRateLimitReset({ rateLimits, ...more }, 0)
  expect(summarize({ secondary: { usedPercent: 100 } })?.shouldPrompt).toBe(true)
  // The same full window that prompts above no longer does once depleted credits are the reason.
  expect(summarize({ rateLimitReachedType: 'credits_depleted', primary: { usedPercent: 100 } })?.shouldPrompt).toBe(
    false,
  )
  const offer = { resetOffer: { expiresAt: 5 } }
  expect(summarize({}, offer)?.canReset).toBe(false)
  // Without credits the offer alone allows no reset; 2.7 credits count as 2.
  expect(summarize({}, { ...offer, rateLimitResetCredits: { availableCount: 2.7 } })).toMatchObject({
    ...{ availableCount: 2, canReset: true },
  })
})
