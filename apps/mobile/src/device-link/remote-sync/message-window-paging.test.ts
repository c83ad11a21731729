import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import { createPageSizes, listMessagesWithPayloadRetry } from './message-window-paging'

test('a page size that did not fit is not asked for again with the next page', async () => {
  const asked: number[] = []
  const read = async (limit: number) => {
    asked.push(limit)
    if (limit > 10) throw new CodedError('PAYLOAD_TOO_LARGE')
    return []
  }
  const sizes = createPageSizes()
  await listMessagesWithPayloadRetry(read, sizes)
  const first = asked.splice(0)
  await listMessagesWithPayloadRetry(read, sizes)
  expect(first.length).toBeGreaterThan(1)
  expect(asked).toEqual([first.at(-1)])
})
