/*
 * Checks that a draft is looked up by the computer chosen while editing, before the one its record
 * was written for.
 */
import { expect, test } from 'vitest'
import { getMobileAuthOwner, setMobileAuthOwner } from '@/auth/auth-owner'
import type { OutboxRecord } from '../../outbox/records/outbox-record'
import { findNewSessionEditDraft } from './creation-records'

test('a text that was given another computer waits there, and no longer at the first', () => {
  // The owner has to be set before the record is built, because only drafts under the current
  // account key are found.
  setMobileAuthOwner('ada')
  const record = {
    ...{
      accountId: getMobileAuthOwner().accountKey,
      deviceId: 'desk',
      state: 'failed',
      suspended: true,
      item: { sessionId: 's' },
    },
    creation: { editReady: true, edited: { device: { deviceId: 'studio', name: 'Studio' } } },
  } as unknown as OutboxRecord
  const outbox = { getSnapshot: () => [record] }
  const isFoundAt = (deviceId: string) => findNewSessionEditDraft(outbox, { deviceId }) !== null
  expect([isFoundAt('studio'), isFoundAt('desk')]).toEqual([true, false])
})
