/*
 * Runs the usage hook against a fake reader and fake timers to pin down when it reads and which
 * figures outlive a change or a failure. Each test opens its own hook, lets the first reading
 * settle with a pass of zero milliseconds, and then swaps single answers before moving the clock.
 */
import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import type { RemoteSession } from '../../store/remote-session'
import { type UsageReader, useSessionMenuUsage } from './use-session-menu-usage'

/**
 * Given as the share used, while the hook reports what remains: 20 here is read back as 80.
 */
const claude = (utilization: number) => ({ sevenDay: { utilization } })
const worth = { amount: 1.25, currency: 'CNY', approximate: true, kind: 'value-estimate' }
const task = { id: 's', agentKind: 'cc', providerId: 'anthropic', model: 'sonnet' } as unknown as RemoteSession

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function open() {
  const reader = {
    getSubscriptionUsage: vi.fn(async (): Promise<unknown> => claude(20)),
    getSessionEstimatedValue: vi.fn(async (): Promise<unknown> => ({ totalValueMoney: worth })),
  }
  const view = renderHook(
    ({ session, enabled }) => useSessionMenuUsage(session, reader as unknown as UsageReader, enabled),
    { initialProps: { session: task, enabled: true } },
  )
  // The async form also lets promises settle between timers, and act applies the state changes
  // they cause before the next assertion.
  const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
  const left = () => view.result.current.account?.windows[0]?.remainingPercent
  return { reader, ...view, pass, left }
}

test('figures are read together at once, then every half minute, until nobody looks', async () => {
  const { reader, rerender, pass, left } = open()
  await pass(0)
  expect(left()).toBe(80)
  // An answer that never comes keeps the second pass open for the rest of the test.
  reader.getSubscriptionUsage.mockReturnValueOnce(new Promise(() => {}))
  await pass(30_000)
  // It waits for that answer instead of asking once more.
  await pass(60_000)
  // One call at the start and one after 30 seconds; the two ticks in the next minute found the
  // pass still open.
  expect(reader.getSubscriptionUsage).toHaveBeenCalledTimes(2)
  rerender({ session: task, enabled: false })
  await pass(60_000)
  // The estimate answered both times, yet it was not asked a third time either, because the pass
  // waits for the account as well.
  expect(reader.getSessionEstimatedValue).toHaveBeenCalledTimes(2)
})

test('another model is another account, but the task has cost what it has; a new beginning costs nothing yet', async () => {
  const { reader, result, rerender, pass } = open()
  await pass(0)
  // With both answers withheld, what the next renders show can only come from the figures kept,
  // not from a new reading.
  reader.getSubscriptionUsage.mockReturnValue(new Promise(() => {}))
  reader.getSessionEstimatedValue.mockReturnValue(new Promise(() => {}))
  rerender({ session: { ...task, model: 'opus' }, enabled: true })
  expect(result.current).toMatchObject({ account: null, estimate: worth, loading: true })
  rerender({ session: { ...task, clearedAt: 'now' }, enabled: true })
  expect(result.current.estimate).toBeNull()
})

test('the last figures stay when a reading fails, unless another account has signed in', async () => {
  const { reader, result, pass, left } = open()
  await pass(0)
  // Only the account reading fails, and only once, so the estimate must not be marked as failed.
  reader.getSubscriptionUsage.mockRejectedValueOnce(new CodedError('INVOKE_TIMEOUT'))
  await pass(30_000)
  expect([left(), result.current.accountFailed, result.current.estimateFailed]).toEqual([80, true, false])
  // The same kind of rejection with another code: this one must drop the 80 that the timeout left
  // standing.
  reader.getSubscriptionUsage.mockRejectedValueOnce(new CodedError('PRECONDITION_FAILED'))
  await pass(30_000)
  expect(result.current.account).toBeNull()
})
