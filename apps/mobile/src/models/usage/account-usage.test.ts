/*
 * Checks which account a task draws on, how the reports of each source are read, and how the
 * figures end up as text and levels. Each test starts with fresh mocks that answer with almost
 * empty reports, so it overrides just the calls it is about. The clock stands still at `NOW`,
 * against which `soon` and `past` are set. The last two tests need no reader and call the
 * formatting functions directly.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import type { SessionMenuAccountUsage } from './account-usage'
import { accountUsageRows } from './account-usage-rows'
import { type AccountUsageReader, readSessionMenuAccountUsage } from './read-account-usage'
import { formatSessionUsageMoney, sessionUsageAmounts } from './usage-money'

const NOW = 1_000_000_000
/**
 * Reset times are in seconds, `NOW` in milliseconds: this is 1,003,600, an hour ahead, and `past`
 * is 999,999, one second ago.
 */
const soon = NOW / 1_000 + 3_600
const past = NOW / 1_000 - 1
/**
 * Each method of the reader becomes a mock with that method's own signature, so the answers given
 * in the tests are type-checked.
 */
let reader: { [Call in keyof AccountUsageReader]: ReturnType<typeof vi.fn<AccountUsageReader[Call]>> }
beforeEach(() => {
  // `read` hands over no time, so `soon` and `past` keep their meaning only while the clock itself
  // is held.
  vi.useFakeTimers({ now: NOW })
  reader = {
    getClaudeSessionRoute: vi.fn(async () => 'subscription'),
    getCodexRateLimits: vi.fn(async () => ({})),
    getAccountUsage: vi.fn(async () => ({})),
    getSubscriptionUsage: vi.fn(async () => ({})),
  }
  // Vitest runs a function returned from `beforeEach` as cleanup after the test, which brings the
  // real clock back.
  return () => vi.useRealTimers()
})
const read = (session: object, provider?: Parameters<typeof readSessionMenuAccountUsage>[2]) =>
  readSessionMenuAccountUsage({ id: 's', ...session }, reader, provider)

// Neighboring cases differ in one respect to show what takes precedence. A remote host makes usage
// unavailable even for `anthropic`. The model `chatgpt/gpt-6` leads to `chatgpt` when no provider
// is named, but to `unavailable` when `anthropic` is. Bare `cc` gives `claude` here because the
// mocked route answers `subscription`.
test.each([
  [{ agentKind: 'cc', remoteHostId: 'ssh', providerId: 'anthropic' }, 'unavailable'],
  [{ agentKind: 'cc', providerId: 'anthropic', model: 'opus' }, 'claude'],
  [{ agentKind: 'cc', providerId: 'anthropic', model: 'chatgpt/gpt-6' }, 'unavailable'],
  [{ agentKind: 'cc', model: 'chatgpt/gpt-6' }, 'chatgpt'],
  [{ agentKind: 'cc' }, 'claude'],
  [{ agentKind: 'pi', model: 'xai/grok-4' }, 'xai'],
  [{ agentKind: 'codex', model: 'openai-codex/gpt-6' }, 'gateway'],
  [{ agentKind: 'pi', providerId: 'zq' }, 'gateway'],
  [{ agentKind: 'pi', providerId: 'mine' }, 'api'],
  [{ agentKind: 'pi' }, 'unavailable'],
])('a task %j draws on: %s', async (session, source) => expect((await read(session)).source).toBe(source))

test('an older computer can not say how Claude Code is paid for', async () => {
  // This one code is read as a computer that doesn't know the call, and becomes an answer. The
  // timeout below must reject instead, or a passing failure would look like a lasting state.
  reader.getClaudeSessionRoute.mockRejectedValue(new CodedError('CHANNEL_NOT_ALLOWED'))
  expect((await read({ agentKind: 'cc' })).source).toBe('unavailable')
  reader.getClaudeSessionRoute.mockRejectedValue(new CodedError('INVOKE_TIMEOUT'))
  await expect(read({ agentKind: 'cc' })).rejects.toThrow()
})

test('Claude: windows that have not begun anew, and the one of the model’s own family', async () => {
  // Each value probes one rule: 130 percent used is held at 0 left, the window with a past reset
  // disappears, and the padded plan name is trimmed. Of the scoped windows only `Opus` fits the
  // task's model, despite the `[1m]` suffix, and 60 used leaves 40.
  reader.getSubscriptionUsage.mockResolvedValue({
    subscriptionType: ' max ',
    fiveHour: { utilization: 130, resetsAt: soon },
    sevenDay: { utilization: 10, resetsAt: past },
    scoped: [
      { modelDisplayName: 'Sonnet 5', utilization: 1 },
      { modelDisplayName: 'Opus', utilization: 60, resetsAt: soon },
    ],
  })
  const { plan, windows } = await read({ agentKind: 'cc', providerId: 'anthropic', model: 'claude-opus-4-1[1m]' })
  expect([plan, ...windows.map(({ id, remainingPercent }) => `${id} ${remainingPercent}`)]).toEqual([
    ...['max', 'five-hour 0', 'model:seven-day 40'],
  ])
})

test('Codex: general windows first, those of the model’s own limit after them, and credits', async () => {
  const window = (usedPercent: number) => ({ usedPercent, windowMinutes: 300, resetsAt: soon })
  // `mini` stands before `codex` on purpose: the general window must still come first in the
  // result. The secondary window of `codex` has a past reset and is dropped, which leaves two.
  reader.getCodexRateLimits.mockResolvedValue({
    account: { planType: 'plus' },
    rateLimits: {},
    rateLimitsByLimitId: {
      mini: { limitName: 'GPT-6 Mini', primary: window(75) },
      codex: { primary: window(20), secondary: { usedPercent: 3, resetsAt: past } },
    },
  })
  // Credits come from this second call, not from the rate limits, and the balance arrives as text
  // with a thousands separator that has to be parsed into 1234.5.
  reader.getAccountUsage.mockResolvedValue({ credits: { hasCredits: true, balance: '1,234.5' } })
  const usage = await read({ agentKind: 'codex', model: 'gpt-6-mini' })
  expect(usage.windows.map(({ id, modelLabel }) => [id, modelLabel])).toEqual([
    ['primary', undefined],
    ['model:primary', 'GPT-6 Mini'],
  ])
  expect([usage.plan, usage.credits]).toEqual(['plus', { balance: 1_234.5, status: null }])
})

test('Codex: the older report stands in, unless another account has signed in', async () => {
  reader.getCodexRateLimits.mockRejectedValue(new CodedError('CHANNEL_NOT_ALLOWED'))
  reader.getAccountUsage.mockResolvedValue({ planType: 'pro', primary: { usedPercent: 40 } })
  expect(await read({ agentKind: 'codex' })).toMatchObject({ plan: 'pro', windows: [{ remainingPercent: 60 }] })
  // The older report is still mocked and would answer, so the rejection proves that this code
  // doesn't fall back to it; otherwise figures of a different account could be shown.
  reader.getCodexRateLimits.mockRejectedValue(new CodedError('PRECONDITION_FAILED'))
  await expect(read({ agentKind: 'codex' })).rejects.toThrow()
})

test('the gateway’s budget is told in its own money only', async () => {
  // A `todaySpend` of 0 still makes a row, but without a limit, as `maxBudget` belongs to the
  // cycle.
  const budget = { fetchedAt: 5, currency: 'CNY', spend: 8, maxBudget: 10, todaySpend: 0 }
  reader.getAccountUsage.mockResolvedValue(budget)
  const { amounts } = await read({ agentKind: 'pi', providerId: 'zq' })
  expect(amounts.map(({ id, limit }) => [id, limit])).toEqual([
    ['cycle', 10],
    ['today', undefined],
  ])
  // In another currency the amounts vanish, while the time of the report is kept.
  reader.getAccountUsage.mockResolvedValue({ ...budget, currency: 'EUR' })
  expect(await read({ agentKind: 'pi', providerId: 'zq' })).toMatchObject({ updatedAt: 5, amounts: [] })
})

test('a figure that ran out of time, or runs out, says so', () => {
  // Returns the last segment of the key followed by the values, so the expected lines show both
  // which text was chosen and what was put into it.
  const t = (key: string, values: object = {}) => [key.split('.').pop(), ...Object.values(values)].join(' ')
  const usage: SessionMenuAccountUsage = {
    ...{ source: 'gateway', plan: null, updatedAt: null },
    windows: [
      { id: 'a', minutes: 300, remainingPercent: 50, resetsAt: null },
      { id: 'b', minutes: 90, remainingPercent: 4.6, resetsAt: null, modelLabel: 'Opus' },
      { id: 'c', minutes: 10_080, remainingPercent: 4, resetsAt: past },
      { id: 'd', minutes: 300, remainingPercent: 30, resetsAt: soon },
    ],
    credits: { balance: null, status: 'depleted' },
    amounts: [
      { id: 'cycle', amount: 8, limit: 10, currency: 'CNY' },
      { id: 'balance', amount: 0, currency: 'USD' },
    ],
  }
  // The third window has just 4 percent left but is past its reset, so it isn't critical. The
  // fourth takes its label from the countdown: 3,600 seconds give `1hour`. For the cycle, 8 of 10
  // spent leaves 20 percent, a warning.
  const rows = accountUsageRows(usage, t, 'en', NOW)
  expect(rows.map(({ label, value, level }) => `${label}: ${value} (${level})`)).toEqual([
    'hours 5: remaining 50 (normal)',
    'Opus · minutes 90: remaining 5 (crit)',
    'week: awaitingRefresh (normal)',
    '1hour: remaining 30 (warn)',
    'credits: creditsDepleted (crit)',
    'cycle: ¥8.00 / ¥10.00 (warn)',
    'balance: $0.00 (crit)',
  ])
})

test('money: estimates look like estimates, two currencies have no sum, and nothing counts twice', () => {
  // Too small for two decimals: it must read as less than a cent, not as nothing.
  const dollars = { amount: 0.004, currency: 'USD', approximate: false, kind: 'actual-cost' } as const
  const worth = { amount: 12.5, currency: 'CNY', approximate: true, kind: 'value-estimate' } as const
  expect([dollars, worth].map(formatSessionUsageMoney)).toEqual(['<$0.01', '≈ ¥12.50'])
  // Dollars and yuan can't be added, so there is no total. A cost of 0 in the next case doesn't
  // count as a second currency, and the estimate alone is the total.
  expect(sessionUsageAmounts({ totalMoney: dollars }, worth)).toMatchObject({ total: null, mixed: true })
  expect(sessionUsageAmounts({ totalCostUsd: 0 }, worth)).toMatchObject({ total: worth, mixed: false })
  // The same estimate comes in as total and as worth; the result stays 12.5 and doesn't become 25.
  expect(sessionUsageAmounts({ totalMoney: worth }, worth).total).toEqual(worth)
})
