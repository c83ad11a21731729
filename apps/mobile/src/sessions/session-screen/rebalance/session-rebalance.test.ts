/*
 * Runs the whole course of a suggestion, from fetching it ahead through the offer to the decision
 * sent back, against a fake computer and a clock moved by hand. Most cases first prefetch and then
 * offer, since an offer uses just what is already stored. The tables at the end check the parser
 * and the wording by themselves.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { describeMobileRebalance, parseMobileRebalanceSuggestion } from './rebalance-suggestion'
import {
  applyMobileSessionRebalancePreferencePatch,
  offerMobileSessionRebalance,
  prefetchedRebalances,
  prefetchMobileSessionRebalance,
  type RebalanceDecision,
} from './session-rebalance'

/**
 * vi.mock is moved above the imports, so the function its factory uses has to exist by then;
 * vi.hoisted sees to that.
 */
const showAlert = vi.hoisted(() => vi.fn())
vi.mock('@/platform/device/alerts', () => ({ showAlert }))

const quota = { usedPercent: 12, resetAtMs: null, windowMs: 604_800_000 }
const suggested = { kind: 'ask', memberKey: 'account:studio', label: ' Studio ', quota }

let clock: ManualClock
let invoke: ReturnType<typeof vi.fn<(deviceId: string, channel: string, args: unknown[]) => Promise<unknown>>>
beforeEach(() => {
  clock = new ManualClock()
  // The map belongs to the module, so without this a suggestion would carry over into the next
  // test.
  prefetchedRebalances.clear()
  showAlert.mockClear()
  invoke = vi.fn(async () => suggested)
})
const prefetch = () => prefetchMobileSessionRebalance(invoke, 'mac', 'task', clock)
const offer = (decision: RebalanceDecision, ask = vi.fn(async () => decision)) =>
  offerMobileSessionRebalance({ invoke, hostDeviceId: 'mac', sessionId: 'task', clientId: 'c1', ask, clock }).then(
    () => ask,
  )
/**
 * The first request is the one the prefetch sent, so a decision is found at index 1.
 */
const sent = () => invoke.mock.calls.map(([, , [request]]) => request)

test('a suggestion is offered before one message, and the computer hears what was decided', async () => {
  await prefetch()
  await offer('switch')
  expect(sent()[1]).toEqual({
    ...{ action: 'rebalance-decision', sessionId: 'task', clientId: 'c1' },
    ...{ memberKey: 'account:studio', remember: false },
  })
  // The first offer took the suggestion out of the map, so the second has nothing to ask about.
  expect(await offer('switch')).not.toHaveBeenCalled()
})

test('what is wanted without a question is not asked', async () => {
  invoke.mockResolvedValueOnce({ ...suggested, kind: 'auto' })
  await prefetch()
  // The answer "cancel" would have ended the offer; that a decision is sent all the same shows
  // that the question was skipped.
  expect(await offer('cancel')).not.toHaveBeenCalled()
  expect(sent()[1]).toMatchObject({ action: 'rebalance-decision', remember: false })
})

test('old and late suggestions, and those of before a change of mind, are not offered', async () => {
  await prefetch()
  // One millisecond beyond the limit; at exactly 600,000 the suggestion would still count.
  await clock.advance(600_001)
  expect(await offer('switch')).not.toHaveBeenCalled()

  // A computer that never answers: after 5,000 ms the prefetch ends by itself and stores that
  // there is no suggestion.
  invoke.mockReturnValueOnce(new Promise(() => {}))
  const silent = prefetch()
  await clock.advance(5_000)
  await silent
  expect(await offer('switch')).not.toHaveBeenCalled()

  let answer = (_: unknown) => {}
  invoke.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  const pending = prefetch()
  // Comes while the answer is still under way, so there is no stored entry to delete and the
  // running read has to be marked instead. The map stays empty, as the offer before took out the
  // last entry.
  applyMobileSessionRebalancePreferencePatch('mac', 'task', { providerGroupRebalanceEnabled: false })
  answer(suggested)
  await pending
  expect(prefetchedRebalances.size).toBe(0)
})

test('a computer that goes on suggesting says so in a sentence', async () => {
  await prefetch()
  // The prefetch has had its answer, so this one goes to the request to turn suggestions off.
  invoke.mockResolvedValueOnce({ ok: false })
  await offer('disable')
  await settle()
  expect(showAlert).toHaveBeenCalledTimes(1)
})

test.each([
  ['another kind', { kind: 'maybe' }],
  ['a member key with a slash', { memberKey: 'a/b' }],
  ['a label in two lines', { label: 'a\nb' }],
  ['a reset that is missing', { quota: { usedPercent: 1, windowMs: 1 } }],
  ['a window of more than a month', { quota: { ...quota, windowMs: 2_678_400_001 } }],
])('a suggestion with %s is none', (_, wrong) => {
  expect(parseMobileRebalanceSuggestion({ ...suggested, ...wrong })).toBeNull()
})

test.each([
  [130, null, '0'],
  [87.5, null, '13'],
  [-20, 30_000, '100'],
])('with %d percent used, the question tells what is left', (usedPercent, resetAtMs, left) => {
  // With now at 0, usage of 130 leaves 0 and -20 leaves 100. The third row also passes through the
  // sentence that names a reset.
  const suggestion = parseMobileRebalanceSuggestion({ ...suggested, quota: { ...quota, usedPercent, resetAtMs } })
  expect(suggestion && describeMobileRebalance(suggestion, 0)).toContain(`${left}%`)
})
