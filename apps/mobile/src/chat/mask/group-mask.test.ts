/*
 * Runs GroupMask against a scripted host. maskWith hands out the given pages one by one, throws a
 * page that is an Error, and notes the cursor and read ids of each call. The tests compare those
 * calls with the visible message ids and the error flag.
 */
import { expect, test } from 'vitest'
import { GroupMask, type MaskHost } from './group-mask'

const person = { id: 'fern', name: 'Fern', avatarUrl: null }
const STATE = { status: 'enabled', self: person, companions: [person], settings: { companionId: 'fern' }, revision: 1 }
const mention = (sequence: string) => ({ messageId: `m${sequence}`, sequence, authorName: 'Ada', text: 'Key?' })

function maskWith(pages: unknown[], more: Partial<MaskHost> = {}) {
  const asked: unknown[] = []
  const host: MaskHost = {
    state: async () => STATE,
    act: async () => STATE,
    mentions: async (before, readIds) => {
      asked.push([before, readIds])
      const page = pages.shift()
      if (page instanceof Error) throw page
      return page
    },
    isCurrent: () => true,
    ...more,
  }
  const mask = new GroupMask(host)
  const seen = () => [mask.view.get().mentions.map(({ messageId }) => messageId), mask.view.get().error]
  return { mask, asked, seen }
}

test('reads on until there is no more, by numbers larger than a double', async () => {
  // As doubles both would round to the same number; kept as strings, the cursor sent for the
  // second page is exact.
  const [late, early] = ['90071992547409930', '90071992547409929']
  const { mask, asked, seen } = maskWith([
    { mentions: [mention(late)], hasMore: true },
    { mentions: [mention(early)], hasMore: false },
  ])
  await mask.load()
  expect(seen()).toEqual([[`m${late}`, `m${early}`], false])
  expect(asked).toEqual([
    [undefined, []],
    [late, []],
  ])
})

test('a host that repeats its pages for ever is given up', async () => {
  const page = { mentions: [mention('5')], hasMore: true }
  // The first page has no cursor to be measured against. The second ends at 5 again, which is not
  // older than 5, so the load fails after two calls and shows none of what it found.
  const { mask, asked, seen } = maskWith([page, page, page, page])
  await mask.load()
  expect([asked.length, seen()]).toEqual([2, [[], true]])
})

test('what the user has seen stays away, and the host learns of it once it answers', async () => {
  const page = { mentions: [mention('5')], hasMore: false }
  // In order: the first load, the failing one inside markRead, one that delivers m5, and one where
  // the host still lists it. By then no id is left to send, and only the mask's own memory hides
  // m5.
  const { mask, asked, seen } = maskWith([page, new Error('offline'), { mentions: [], hasMore: false }, page])
  await mask.load()
  await mask.markRead(['m5'])
  expect(seen()).toEqual([[], true])
  await mask.load()
  await mask.load()
  expect(seen()).toEqual([[], false])
  expect(asked.map((call) => (call as unknown[])[1])).toEqual([[], ['m5'], ['m5'], []])
})

test('without a companion nothing is asked, and asked for meanwhile it reads once more', async () => {
  let reads = 0
  const { mask, asked } = maskWith([], {
    state: async () => {
      reads++
      return null
    },
  })
  // The first call reads; the other two only ask for one more run, so three calls make two reads.
  await Promise.all([mask.load(), mask.load(), mask.load()])
  expect([reads, asked, mask.view.get().state]).toEqual([2, [], null])
})
