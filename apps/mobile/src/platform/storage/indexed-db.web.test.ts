/*
 * Checks, against a hand-made `indexedDB`, that one failed read rejects alone while another in the
 * same transaction still succeeds.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openRecordStore } from './indexed-db.web'

afterEach(() => void vi.unstubAllGlobals())

/** As browsers do it: a failed request that nobody has seen to takes the later ones of its transaction along. */
function startTransaction() {
  let isAborted = false
  const get = (key: string) => {
    const request = { result: key, error: new Error(key) } as unknown as IDBRequest
    // Answers a task later, when the handlers have been set; 'lost' is asked for first and so
    // fails first.
    setTimeout(() => {
      if (key !== 'lost' && !isAborted) return request.onsuccess?.(new Event('success'))
      const failure = new Event('error', { cancelable: true })
      request.onerror?.(failure)
      // Unless the handler called `preventDefault`, the transaction is aborted, and 'whole' would
      // then fail too.
      isAborted ||= !failure.defaultPrevented
    })
    return request
  }
  return { objectStore: () => ({ get }) }
}

test('a record that can’t be read leaves those that were asked for with it', async () => {
  const opening = { result: { transaction: startTransaction } } as unknown as IDBOpenDBRequest
  vi.stubGlobal('indexedDB', { open: () => opening })
  const records = openRecordStore('any')
  const reads = Promise.allSettled(['lost', 'whole'].map((key) => records.get(key)))
  // The first `get` has already set this handler, before it waited for anything.
  opening.onsuccess?.(new Event('success'))
  expect(await reads).toMatchObject([{ status: 'rejected' }, { status: 'fulfilled', value: 'whole' }])
})
