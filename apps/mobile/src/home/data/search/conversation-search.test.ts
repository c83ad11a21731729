/*
 * Searches fake computers that answer at once, late, damaged or not at all, and compares the ids
 * found. The fake context serves answers by device id, offers the cached sessions and records each
 * progress report, so the tests see the final result as well as the steps on the way to it.
 */
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import { chooser, damaged } from '@/lib/testing/damaged'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { type ConversationSearchContext, searchConversationsAcrossDevices } from './conversation-search'
import { toSearchListItem } from './search-list-item'
import type { ConversationSearchResponse } from './search-types'

const TIME = '2026-03-01T12:00:00.000Z'
const session = (id: string, deviceLinkDeviceId?: string, more: object = {}): RemoteSession => ({
  ...{ id, title: `fix ${id}`, status: 'active', createdAt: TIME, updatedAt: TIME, deviceLinkDeviceId },
  ...{ workspaceKind: 'project', workingDir: '/app', ...more },
})
/**
 * The session names no computer, as the search itself stamps the one that answered.
 */
const hit = (id: string, rankScore: number, more: object = {}) => ({
  session: session(id, undefined, more),
  matchKind: 'title',
  rankScore,
})
const origin = (deviceId: string, reachable = true) => ({
  deviceId,
  deviceName: deviceId,
  reachable,
  workingDirs: null,
})
const ids = ({ results }: ConversationSearchResponse) => results.map((result) => result.session.id)

function contextOf(answers: Record<string, () => unknown>, cached: RemoteSession[] = []) {
  const shown: string[][] = []
  const context: ConversationSearchContext = {
    // A computer without an entry in answers gives undefined instead of failing.
    invoke: async <Result>(deviceId: string) => answers[deviceId]?.() as Result,
    onProgress: (response) => shown.push(ids(response)),
    getCachedSessions: () => cached,
  }
  return { context, shown }
}

test('each answer shows as it comes, and what cannot answer is searched in memory', async () => {
  let answerSlowly = (_: unknown) => {}
  const slow = new Promise((resolve) => (answerSlowly = resolve))
  const refuse = () => Promise.reject(new Error('[CHANNEL_NOT_ALLOWED] no search'))
  // Two of these can be found: 'away' because its computer is unreachable, 'old' because its
  // computer refuses the search. 'unsaid' belongs to the unreachable one too, but lacks the word.
  const cached = [session('away', 'off'), session('old', 'older'), session('unsaid', 'off', { title: 'other' })]
  const { context, shown } = contextOf(
    { slow: () => slow, quick: () => ({ results: [hit('q', 1)] }), older: refuse },
    cached,
  )
  const origins = [origin('slow'), origin('quick'), origin('off', false), origin('older')]
  const search = searchConversationsAcrossDevices(origins, { query: ' fix ' }, context)
  await settle()
  // The slow computer is still silent here. Hits from memory rank near 1,000,000 and so stand
  // before q, whose rank is 1.
  expect(shown.at(-1)).toEqual(['away', 'old', 'q'])
  answerSlowly({ results: [hit('s', 5)] })
  // s came last but has rank 5, so it goes between the remembered hits and q: order follows rank,
  // not arrival.
  expect(ids(await search)).toEqual(['away', 'old', 's', 'q'])
})

test.each([
  ['hits without a session are left out', { results: [null, { session: {} }, hit('good', 1)] }, ['good']],
  ['an answer that searched other folders is not believed', { results: [hit('b', 1, { workingDir: '/b' })] }, ['mine']],
])('%s', async (_, answer, expected) => {
  const { context } = contextOf({ pc: () => answer }, [session('mine', 'pc')])
  // Only the second case limits the folders. Its hit lies in /b, so the answer is dropped and
  // memory is searched; 'mine' in /app must pass although the filter ends in a slash.
  const workingDirs = expected[0] === 'mine' ? ['/app/'] : null
  const response = await searchConversationsAcrossDevices(
    [origin('pc')],
    { query: 'fix', filters: { workingDirs } },
    context,
  )
  expect(ids(response)).toEqual(expected)
})

test('a damaged hit costs no other, whatever is wrong with it', async () => {
  const sound = { ...hit('b', 1), contentHit: { preview: 'fix it', messageClientId: 'm1' } }
  // The seed goes into the failure message, so that the one damage that broke the search can be
  // picked out of the 300.
  for (let seed = 1; seed <= 300; seed += 1) {
    const results = [hit('a', 2), damaged(sound, chooser(seed * 7_919))]
    const { context } = contextOf({ pc: () => ({ results }) })
    const found = await searchConversationsAcrossDevices([origin('pc')], { query: 'fix' }, context)
    // The rows are built too, because a damaged hit that gets through the search must not break
    // the list item either.
    const rows = found.results.map((result) => toSearchListItem(result, 0, 'Unnamed'))
    expect(
      rows.map(({ session }) => session.id),
      `seed ${seed}`,
    ).toContain('a')
  }
})

test('a task is found by the name that the user gave its project', async () => {
  // Neither the title nor the computer's answer has the word, so the task can only come from the
  // alias, 'Shop' matching 'shop'.
  const { context } = contextOf({ pc: () => ({ results: [] }) }, [session('task', 'pc', { title: 'x' })])
  const aliases = [{ projectKey: 'local:/app', alias: 'Shop' }]
  const projectAliases = new Map([['pc', { aliases, platform: 'linux' }]])
  const response = await searchConversationsAcrossDevices(
    [origin('pc')],
    { query: 'shop' },
    { ...context, projectAliases },
  )
  expect(ids(response)).toEqual(['task'])
})
