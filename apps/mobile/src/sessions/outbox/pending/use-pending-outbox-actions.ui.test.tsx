/*
 * Renders the actions hook against a mocked outbox holding a failed record marked as created, and
 * checks that a retry requeues that record without any navigation.
 */
import { renderHook } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { type PendingOutboxActionsOptions, usePendingOutboxActions } from './use-pending-outbox-actions'

/**
 * The spy and the record list are hoisted because vi.mock is lifted above ordinary declarations
 * and its factory refers to both.
 */
const update = vi.hoisted(() => vi.fn(async () => undefined))
const records = vi.hoisted(() => [] as object[])
vi.mock('../records/mobile-outbox', () => ({
  getCurrentMobileOutboxRecords: () => records,
  mobileDurableOutbox: { update },
}))

test('the first message of a task that has begun is sent again there, not begun anew', async () => {
  const record = {
    ...{ deviceId: 'desk', item: { sessionId: 's', clientId: 'first' }, state: 'failed' },
    creation: { made: true },
  }
  records.push(record)
  const router = { push: vi.fn() }
  const options = { deviceId: 'desk', sessionId: 's', router, setQueueSelectedClientId: vi.fn() }
  const { result } = renderHook(() => usePendingOutboxActions(options as unknown as PendingOutboxActionsOptions))
  await result.current.retryOutboxItem('first')
  expect(update).toHaveBeenCalledWith(record, { state: 'queued', error: undefined })
  expect(router.push).not.toHaveBeenCalled()
})
