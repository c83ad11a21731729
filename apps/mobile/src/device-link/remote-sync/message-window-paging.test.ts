/*
 * Checks how pages of messages are read back when an answer is too large or holds rows that make
 * no sense. The computer is played by small functions that record the limits asked for or return
 * made-up rows.
 */
import { expect, test } from 'vitest'
import { CodedError } from '@/lib/coded-error'
import {
  createPageSizes,
  listMessagesWithPayloadRetry,
  shouldKeepOlderMessagesAffordance,
} from './message-window-paging'

test('a page size that did not fit is not asked for again with the next page', async () => {
  const asked: number[] = []
  const read = async (limit: number) => {
    asked.push(limit)
    if (limit > 10) throw new CodedError('PAYLOAD_TOO_LARGE')
    return []
  }
  const sizes = createPageSizes()
  await listMessagesWithPayloadRetry(read, sizes)
  // Empties the list, so that `asked` then holds the second read alone.
  const first = asked.splice(0)
  await listMessagesWithPayloadRetry(read, sizes)
  expect(first.length).toBeGreaterThan(1)
  expect(asked).toEqual([first.at(-1)])
})

test('a row that can’t be read costs only itself: the others are shown, and earlier ones are still offered', async () => {
  const row = (id: unknown) => ({ id, role: 'user', content: '', createdAt: '2026-01-01T10:00:00.000Z' })
  const rows = Array.from({ length: 17 }, (_, at) => row(`r${at}`))
  // The first two are dropped, having no record or no possible time. The third stays, with its
  // numeric id set to null.
  const odd = [null, { ...row('a'), createdAt: '2026-99-99' }, row(7)]
  const page = await listMessagesWithPayloadRetry(async () => [...odd, ...rows] as never)
  expect(page.messages.map(({ id }) => id)).toEqual([null, ...rows.map(({ id }) => id)])
  // Two of 20 rows are dropped and the limit falls by two with them, so the 18 left still count as
  // a full page.
  expect(shouldKeepOlderMessagesAffordance(page)).toBe(true)
})
