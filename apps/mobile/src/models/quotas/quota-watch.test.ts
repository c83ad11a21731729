/*
 * Checks when QuotaWatch asks computers for their quota, what becomes of late, failed or unfitting
 * answers, and when its figures move on. setUp records each request as a Call instead of answering
 * it, so a test decides when and in which order answers arrive; the indices of calls follow the
 * order of asking. Time passes only through the manual clock, and settle lets answers already
 * given reach watch.figures.
 */
import { expect, test } from 'vitest'
import { Listeners } from '@/lib/listeners'
import { ManualClock, settle } from '@/lib/manual-clock'
import type { AppStateValue } from '@/platform/device/app-state-types'
import { QuotaWatch } from './quota-watch'
import type { QuotaTarget } from './read-quota'
import { mobileWeeklyQuota } from './weekly-quota'

const HOUR_S = 3_600

interface Call {
  deviceId: string
  channel: string
  args: unknown[]
  answer: (value: unknown) => void
  fail: (error: unknown) => void
}

/**
 * A target's key joins computer and id with a space, as in 'mac home', and figures are looked up
 * by it. A task, if given, belongs to 'mac'.
 */
function setUp(targets: [deviceId: string, id: string][], taskId?: string) {
  const clock = new ManualClock()
  const calls: Call[] = []
  const accounts = new Listeners<[string]>()
  const surroundings = new Listeners()
  let state: AppStateValue = 'active'
  const watch = new QuotaWatch({
    targets: targets.map(([deviceId, id]) => ({ id, deviceId, key: `${deviceId} ${id}`, ...sourceOf(id) })),
    ...(taskId && { task: { id: taskId, deviceId: 'mac' } }),
    invoke: (deviceId, channel, args) =>
      new Promise((answer, fail) => void calls.push({ deviceId, channel, args, answer, fail })),
    appState: { get: () => state, subscribe: (listener) => surroundings.add(listener) },
    onAccountsChanged: (listener) => accounts.add(listener),
    clock,
  })
  const shown = () => Object.keys(watch.figures.get().values)
  // The reset lies 30 hours after the moment of the call, in seconds, while the clock counts
  // milliseconds.
  const claude = (utilization: number) => ({ sevenDay: { utilization, resetsAt: clock.now() / 1_000 + 30 * HOUR_S } })
  const show = (next: AppStateValue) => {
    // Changed before the listeners hear of it, as they may ask get() at once.
    state = next
    surroundings.emit()
  }
  return { watch, clock, calls, shown, claude, show, change: (deviceId: string) => accounts.emit(deviceId) }
}
/**
 * Any id but 'openai' and 'xai' counts as claude, so 'work' and 'home' do.
 */
const sourceOf = (id: string) =>
  ({ source: id === 'openai' ? 'codex' : id === 'xai' ? 'xai' : 'claude', identity: null }) as Pick<
    QuotaTarget,
    'source' | 'identity'
  >

test('a silent computer holds up nobody, neither now nor at the next reading', async () => {
  const { watch, clock, calls, shown, claude } = setUp([
    ['silent', 'work'],
    ['mac', 'home'],
  ])
  const leave = watch.follow()
  calls[1]?.answer({ ...claude(20), providerId: 'home' })
  await settle()
  expect(shown()).toEqual(['mac home'])
  await clock.advance(30_000)
  // After 30 seconds the silent computer's first request is still open and is not repeated, while
  // the mac, which has answered, is asked again.
  expect(calls.map(({ deviceId }) => deviceId)).toEqual(['silent', 'mac', 'mac'])
  leave()
  // The last follower takes the timers along.
  expect(clock.pending).toBe(0)
})

test('answers that were on their way when the accounts changed are never shown; new reads go out', async () => {
  const { watch, calls, shown, claude, change } = setUp([['mac', 'home']])
  watch.follow()
  change('elsewhere')
  expect(calls).toHaveLength(1)
  change('mac')
  expect(calls).toHaveLength(2)
  // This request went out before the change, so its 90 is dropped even though nothing newer has
  // arrived to replace it.
  calls[0]?.answer({ ...claude(90), providerId: 'home' })
  await settle()
  expect(shown()).toEqual([])
  calls[1]?.answer({ ...claude(10), providerId: 'home' })
  await settle()
  expect(watch.figures.get().values['mac home']?.raw).toMatchObject({ sevenDay: { utilization: 10 } })
})

test('in the background nothing is asked; back before the user everything is, at once', async () => {
  const { watch, clock, calls, show } = setUp([['mac', 'home']])
  watch.follow()
  calls[0]?.fail(new Error('no answer'))
  await settle()
  show('background')
  await clock.advance(120_000)
  expect(calls).toHaveLength(1)
  show('active')
  // The request goes out while the listeners are being told, before the clock moves.
  expect(calls).toHaveLength(2)
})

test('the account of the task is asked for on its own computer; older computers are read the older way', async () => {
  const { watch, calls, shown } = setUp(
    [
      ['mac', 'openai'],
      ['attic', 'openai'],
    ],
    'task-1',
  )
  watch.follow()
  expect(calls.map(({ args }) => args)).toEqual([
    [{ action: 'read', providerId: 'openai', taskId: 'task-1' }],
    [{ action: 'read', providerId: 'openai' }],
  ])
  // The refused channel sends the attic's request the older way, as calls[2]. The mac does answer,
  // but names another provider and lists no accounts: it gets no figure and no second request.
  calls[1]?.fail(new Error("channel 'tamber:subscription-accounts' not allowed remotely"))
  calls[0]?.answer({ providerId: 'anthropic', configured: true, accounts: [] })
  await settle()
  expect(calls[2]).toMatchObject({ deviceId: 'attic', channel: 'tamber:usage:codex-rate-limits', args: ['openai'] })
  calls[2]?.answer({ rateLimits: {} })
  await settle()
  expect([shown(), calls.length]).toEqual([['attic openai'], 3])
})

test('time moves on only when that changes what is shown', async () => {
  const { watch, clock, calls, claude } = setUp([['mac', 'home']])
  watch.follow()
  calls[0]?.answer({ ...claude(20), providerId: 'home' })
  await settle()
  const { now } = watch.figures.get()
  // By the rounding of quotaCountdown, 30 hours are 1.25 days and show as 2d; 20 seconds less
  // still round up to 2d, so now stays put. Six hours later 23:59:40 are left, which is under a
  // day and shows as 24h. No later read is answered here, so the step comes from the passing of
  // time alone.
  await clock.advance(20_000)
  expect(watch.figures.get().now).toBe(now)
  // Thirty hours are told as two days, the last twenty-four as one.
  await clock.advance(6 * HOUR_S * 1_000)
  expect(watch.figures.get().now).toBeGreaterThan(now)
})

test('what had become too old to be shown is there again with the next answer, be it the same', async () => {
  const { watch, clock, calls } = setUp([['mac', 'xai']])
  const remaining = () => {
    const { values, now } = watch.figures.get()
    return mobileWeeklyQuota('xai', values['mac xai']?.raw, now)?.remaining
  }
  // The time is taken at each call, so the second report has the same percentage as the first but
  // a newer updatedAt.
  const report = () => ({ updatedAt: clock.now(), creditUsagePercent: 40 })
  watch.follow()
  calls[0]?.answer(report())
  await settle()
  expect(remaining()).toBe(60)
  // After 31 minutes the first report no longer counts. The second request went out in the
  // meantime and is still open, ready to be answered below.
  await clock.advance(1_860_000)
  expect(remaining()).toBeUndefined()
  calls[1]?.answer(report())
  await settle()
  expect(remaining()).toBe(60)
})
