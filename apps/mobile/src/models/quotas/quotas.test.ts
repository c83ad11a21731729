/*
 * Pins down the rules by which quotas are read, rated and worded, with plain values in and out: no
 * rendering, no connection, no real clock. Where time matters, the moment is passed in as
 * milliseconds while resets are given in seconds, so many figures differ by a factor of 1,000.
 * Most cases sit right on a limit or one step past it, so that a changed comparison or rounding
 * shows up here. The cases share nothing but the two time constants and a small converter.
 */
import { expect, test } from 'vitest'
import {
  isCodexBucketStale,
  matchCodexBucketForModel,
  nextCodexBucketStaleAtMs,
  selectCodexUsageForModel,
} from './codex-buckets'
import {
  quotaCountdown,
  quotaLevelFromRemaining,
  quotaLevelFromSeverity,
  resetTimeLevel,
  willLeaveQuotaUnused,
} from './quota-levels'
import {
  readSubscriptionAccounts,
  selectableSubscriptionAccount,
  subscriptionQuotaOverview,
} from './subscription-accounts'
import { mobileQuotaSource, mobileWeeklyQuota } from './weekly-quota'

const HOUR = 3_600_000
const DAY = 24 * HOUR
/** A moment some hours away, as computers tell it. */
const inHours = (hours: number) => (hours * HOUR) / 1_000

// A limit belongs to the graver level: exactly 10 is still critical and exactly 30 still warns.
// What is no number raises no alarm.
test.each([
  [10, 'crit'],
  [10.5, 'warn'],
  [30, 'warn'],
  [30.01, 'normal'],
  [Number.NaN, 'normal'],
])('with %d percent left, a quota is %s', (left, level) => expect(quotaLevelFromRemaining(left)).toBe(level))

test.each([
  [' NORMAL ', 'normal'],
  ['usage_limit_reached', 'crit'],
  ['approaching', 'warn'],
])('the severity %j is %s', (severity, level) => expect(quotaLevelFromSeverity(severity)).toBe(level))

test('a near reset warns only of quota that it would waste', () => {
  // Six hours and one day still count as near. Zero is normal because the overview passes 0 for a
  // quota without a known reset.
  expect([6 * HOUR, 6 * HOUR + 1, DAY, DAY + 1, 0].map((left) => resetTimeLevel(left, true))).toEqual([
    ...['crit', 'warn', 'warn', 'normal', 'normal'],
  ])
  expect(resetTimeLevel(HOUR, false)).toBe('normal')
  const half = { windowMs: 7 * DAY, leftMs: 3.5 * DAY }
  // With half the window left, 50 percent used is just on pace and leaves nothing over; 40 percent
  // is behind it.
  expect([50, 40].map((usedPercent) => willLeaveQuotaUnused({ usedPercent, ...half }))).toEqual([false, true])
  expect(willLeaveQuotaUnused({ usedPercent: 0, windowMs: DAY, leftMs: HOUR })).toBe(false)
})

test.each([
  [DAY, undefined, '1d'],
  [DAY + 1, undefined, '2d'],
  [59_999, undefined, '60s'],
  [500, undefined, '1s'],
  [10 * DAY, 10_080, '7d'],
  [-1, undefined, null],
  [Number.POSITIVE_INFINITY, 10_080, null],
])('%d ms before the reset of a window of %s minutes the countdown reads %s', (left, minutes, text) => {
  // The present is 1,000 ms, hence the added second. Started units count in full, so a day and 1
  // ms reads 2d, and the window caps ten days at 7d.
  expect(quotaCountdown(left / 1_000 + 1, 1_000, undefined, minutes)).toBe(text)
})

test('several accounts count alike, as long as all of them are known', () => {
  const known = subscriptionQuotaOverview([{ remaining: 80 }, { remaining: 50 }], 0)
  expect([known.average, known.reset, known.resetSoonCount]).toEqual([65, null, 0])
  // At hour 10 the first quota's reset has passed, so its 70 is unknown and so is the average. The
  // other two reset together in 2.99 hours: the earlier one wins the tie, and only full hours are
  // told.
  const soon = { remaining: 90, resetsAt: inHours(12.99) }
  const { average, nextResetIndex, reset } = subscriptionQuotaOverview(
    [{ remaining: 70, resetsAt: inHours(9) }, soon, { ...soon, remaining: 95 }],
    10 * HOUR,
  )
  expect([average, nextResetIndex, reset]).toEqual([null, 1, { remaining: 90, level: 'crit', time: '2h' }])
})

test('a task has one account only when that is certain', () => {
  const account = { id: 'a', identity: 'ada', paused: false, status: 'ready', running: 0, limit: 1 }
  // Gives the account's id, the reason why there is none, or null when the reply itself was
  // refused.
  const choose = (accounts: unknown[], more: object = {}, isOfTask = false) => {
    const reply = readSubscriptionAccounts({ providerId: 'openai', configured: true, accounts, ...more }, 'openai')
    const selected = reply && selectableSubscriptionAccount(reply, isOfTask)
    return typeof selected === 'object' ? (selected?.id ?? null) : selected
  }
  expect(choose([account, 'odd'])).toBe('a')
  expect(choose([account, { ...account, id: 'b' }])).toBe('no single account')
  expect(choose([{ ...account, identity: ' ' }])).toBe('no single account')
  // Without a bound account in the reply a task's account is uncertain; an explicit null lets the
  // one free account count.
  expect(choose([account], {}, true)).toBe('no single account')
  expect(choose([account], { boundAccountId: null }, true)).toBe('a')
  // A bound account that isn't listed is not replaced by the free one.
  expect(choose([account], { boundAccountId: 'gone' })).toBe('no single account')
  expect(choose([], { configured: false })).toBe('not configured')
  expect(choose([], { providerId: 'xai' })).toBeNull()
})

test('a provider has a quota only while its own subscription is in use', () => {
  const provider = { id: 'work', connected: true, source: 'user', auth: { method: 'oauth', native: 'codex' } }
  expect(mobileQuotaSource(provider)).toBe('codex')
  expect(mobileQuotaSource({ ...provider, id: 'anthropic', source: 'builtin', auth: { method: 'oauth' } })).toBe(
    'claude',
  )
  // Each change alone costs the quota. In the last, neither a native kind nor a builtin source
  // says whose subscription it is.
  for (const change of [
    { suspended: true },
    { auth: { method: 'apiKey', native: 'codex' } },
    { access: { kind: 'managed' } },
    { openAiAccount: { reconnectRequired: true } },
    { auth: { method: 'oauth' } },
  ])
    expect(mobileQuotaSource({ ...provider, ...change })).toBeNull()
})

test('what is left of a week, and nothing where the report is too old to say', () => {
  const xai = { creditUsagePercent: 120, updatedAt: 1 }
  // 120 percent used is clamped to 0 left, and the report holds for exactly 30 minutes after its
  // date.
  expect(mobileWeeklyQuota('xai', xai, 1_800_001)).toEqual({ remaining: 0, resetsAt: null, windowMinutes: null })
  expect(mobileWeeklyQuota('xai', xai, 1_800_002)).toBeNull()
  expect(mobileWeeklyQuota('claude', { sevenDay: { utilization: 5, resetsAt: 1 } }, 1_001)).toBeNull()
  const week = { usedPercent: 37.6, windowMinutes: 10_080 }
  // The five-hour window comes first but is passed over for the weekly one: 100 - 37.6 rounds to
  // 62.
  const rateLimits = { primary: { usedPercent: 99, windowMinutes: 300 }, secondary: week }
  expect(mobileWeeklyQuota('codex', { rateLimits }, 0)).toMatchObject({ remaining: 62 })
  expect(mobileWeeklyQuota('codex', { rateLimits: null }, 0)).toBeNull()
})

test('a limit speaks for the model that it names best, never for others', () => {
  const table = {
    codex: { limitId: 'codex' },
    short: { limitName: 'GPT' },
    plain: { limitName: 'GPT-5.4' },
    exact: { limitName: 'GPT 5.4 Mini' },
  }
  // Taking entries away shows the order: the fullest name, then a shorter one, then the general
  // limit, then nothing.
  const { exact, plain, codex, ...others } = table
  expect(matchCodexBucketForModel(table, 'gpt-5.4-mini', 0)).toBe(exact)
  expect(matchCodexBucketForModel({ ...others, plain }, 'gpt-5.4-mini', 0)).toBe(plain)
  expect(matchCodexBucketForModel({ ...others, codex }, 'o9', 0)).toBe(codex)
  expect(matchCodexBucketForModel(others, undefined, 0)).toBeNull()
  // Parsed JSON makes this an own key, which a literal would not. Neither entry serves as a limit,
  // so the fallback is used.
  const unsafe = JSON.parse('{"__proto__":{"limitName":"gpt"},"list":[]}')
  expect(selectCodexUsageForModel({ byLimitId: unsafe, fallback: 'older' })).toBe('older')
})

test('a limit is shown until a day after its last reset', () => {
  // Takes how many hours ago each window was reset, counted back from hour 100.
  const bucket = (...resets: number[]) => ({
    primary: { resetsAt: inHours(100 - (resets[0] ?? 0)) },
    ...(resets[1] !== undefined && { secondary: { resetsAt: inHours(100 - resets[1]) } }),
  })
  const now = 100 * HOUR
  expect([bucket(30, 20), bucket(26, 25), bucket(24)].map((one) => isCodexBucketStale(one, now))).toEqual([
    ...[false, true, false],
  ])
  expect(isCodexBucketStale({ ...bucket(90), secondary: {} }, now)).toBe(false)
  // Their days end in 22 and 19 hours; the third is stale already and doesn't count.
  expect(nextCodexBucketStaleAtMs({ a: bucket(2), b: bucket(5), c: bucket(90) }, now)).toBe(now + 19 * HOUR)
})
