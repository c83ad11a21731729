/*
 * Checks where a teammate's row leads, how many screens can be dismissed, and how the list of
 * teammates is searched and ordered. Rows are built through the real normalizing functions, so the
 * routes and the search see the shape that they get in the app.
 */
import { expect, test } from 'vitest'
import { type RemoteCollectionRow, toRemoteCollectionRow } from '@/resources/remote-collection-rows'
import { normalizeRemoteResource } from '@/resources/remote-resource'
import { homeDismissCount, orderedTeammates, staleCompanionChatCount, teammateResourceRoute } from './teammate-routes'

const host = { deviceId: 'mini', deviceName: 'Mini' }
/**
 * A row that normalizing rejects throws at once, so a bad fixture can't pass for an empty result.
 */
function teammate(id: string, title: string, timestamp = 0, links: object[] = [], kind = 'bot'): RemoteCollectionRow {
  const ref = { collectionId: 'teammates', kind, id }
  const item = normalizeRemoteResource({ ref, revision: '1', display: { title, timestamp }, links }, 'teammates')
  if (!item) throw new Error('no row')
  return toRemoteCollectionRow(host, item)
}
const talk = [{ rel: 'conversation', target: { kind: 'session', sessionId: 's1' } }]

test('a companion opens in its conversation, anything else on the page that looks for it', () => {
  const pathOf = (row: RemoteCollectionRow) => teammateResourceRoute(row, 'en').pathname
  expect(pathOf(teammate('fern', 'Fern', 0, talk))).toBe('/sessions/[sessionId]')
  expect(pathOf(teammate('fern', 'Fern'))).toBe('/resources/[collectionId]/[resourceId]')
  // The same link to a conversation doesn't help here, as the kind is not bot.
  expect(pathOf(teammate('list', 'List', 0, talk, 'list'))).toBe('/resources/[collectionId]/[resourceId]')
  expect(teammateResourceRoute(teammate('fern', 'Fern', 0, talk), 'en', 'memory').params?.companionSettings).toBe(
    'memory',
  )
})

test('only unbroken screens of the same companion on the same computer are stale', () => {
  const chat = (deviceId: string) => ({ name: 'sessions/[sessionId]', params: { resourceId: 'a', deviceId } })
  const home = { name: 'index' }
  // The last route is the present screen and isn't counted. Below it lie one chat and then the
  // home, which ends the run at 1.
  expect(staleCompanionChatCount([home, chat('1'), chat('1')], 'a', '1')).toBe(1)
  // The home directly below breaks the run, so the older chat under it doesn't count.
  expect(staleCompanionChatCount([chat('1'), home, chat('1')], 'a', '1')).toBe(0)
  expect(staleCompanionChatCount([home, chat('2'), chat('1')], 'a', '1')).toBe(0)
  // Three routes with the home at index 0 give 3 - 1 - 0 = 2; no routes give null, not 0.
  expect([[home, chat('1'), chat('1')], [home], []].map(homeDismissCount)).toEqual([2, 0, null])
})

test('teammates are found in any width and case, each once, the latest first', () => {
  const rows = [
    teammate('fern', 'Fern', 1),
    teammate('moss', 'Moss', 3),
    teammate('fern', 'Fern', 5),
    teammate('list', 'List', 9, [], 'list'),
  ]
  const namesOf = (query: string) => orderedTeammates(rows, query, 'en').map(({ item }) => item.ref.id)
  // The later row for fern replaces the earlier one, so its 5 comes before the 3 of moss. The list
  // has 9 but is no companion.
  expect(namesOf('')).toEqual(['fern', 'moss'])
  expect(namesOf(' ｍＯｓ ')).toEqual(['moss'])
})
