/*
 * Runs made-up sessions through the selection of a companion's recent tasks and compares the ids
 * that come out, in order. Replies of computers pass through the real reader first, so unreadable
 * entries are tested together with the merging.
 */
import { expect, test } from 'vitest'
import { taskTeammateKey } from '@/labels/tasks/teammate-task'
import { readListedSessions, recentCompanionTasks } from './recent-tasks'

const own = {
  taskTeammate: { id: 'moss' },
  status: 'active',
  deviceLinkDeviceId: 'a',
  updatedAt: '2026-03-01T10:00:00Z',
}
const keyOf = (botId: string, deviceId: string) => taskTeammateKey(botId, deviceId, new Set())
const recent = (sessions: object[], answers: Record<string, unknown> = {}) =>
  recentCompanionTasks({
    sessions: sessions as never,
    answers: new Map(Object.entries(answers).map(([id, reply]) => [id, readListedSessions(reply, id)])),
    companion: { key: keyOf('moss', 'a'), keyOf },
    except: 'talk',
  }).map(({ id }) => id)

test('only what the companion itself has worked on is told, the latest first', () => {
  // "new" leads by its activity on 2 March. "old" and "routine" share one time and keep their
  // given order, since sorting is stable.
  const sessions = [
    { ...own, id: 'old' },
    { ...own, id: 'new', lastActivityAt: '2026-03-02T10:00:00Z', status: 'archived' },
    { ...own, id: 'talk' },
    { ...own, id: 'worker', brumeRole: 'worker' },
    { ...own, id: 'deleted', status: 'deleted' },
    { ...own, id: 'of a namesake', deviceLinkDeviceId: 'b' },
    { ...own, id: 'routine', taskTeammate: undefined, source: 'bot', companion: { id: 'moss', role: 'routine' } },
    { ...own, id: 'talk of another', taskTeammate: undefined, source: 'bot', companion: { id: 'moss', role: 'lane' } },
  ]
  expect(recent(sessions)).toEqual(['new', 'old', 'routine'])
  expect(recent(Array.from({ length: 31 }, (_, at) => ({ ...own, id: `${at}` })))).toHaveLength(30)
})

test('what a computer answers takes the place of what was known of it, and may be nonsense', () => {
  expect(recent([{ ...own, id: 'known' }], { a: [null, { id: 7 }, { ...own, id: 'told', title: 3 }] })).toEqual([
    'told',
  ])
  // An empty answer is still an answer: the map has the computer's id, so the session known before
  // is dropped.
  expect(recent([{ ...own, id: 'known' }], { a: [] })).toEqual([])
})
