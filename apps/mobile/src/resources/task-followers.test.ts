/*
 * Checks the lookup of a task's followers against rows put into the cache of teammates. A row
 * counts when it is a bot on the task's computer with a 'following' link to that session, and the
 * answer comes sorted by title.
 */
import { expect, test } from 'vitest'
import type { RemoteCollectionRow } from './remote-collection-rows'
import { cacheRemoteCollectionRows } from './remote-resource-snapshot'
import { cachedTaskFollowers } from './task-followers'

const teammate = (name: string, rel: string, deviceId = 'pc', kind = 'bot'): RemoteCollectionRow => ({
  key: name,
  host: { deviceId, deviceName: deviceId },
  item: {
    ref: { collectionId: 'teammates', kind, id: name },
    revision: '1',
    display: { title: name },
    links: [{ rel, target: { kind: 'session', sessionId: 'task' } }],
  },
})

test('the bots that follow a task, by name; the same list until the teammates change', async () => {
  const names = () => cachedTaskFollowers('me', 'pc', 'task').map(({ item }) => item.ref.id)
  expect(names()).toEqual([])
  // Each row here misses one condition: Talks has another rel, Far sits on another computer, and
  // Group is not a bot.
  const others = [
    teammate('Talks', 'conversation'),
    teammate('Far', 'following', 'laptop'),
    teammate('Group', 'following', 'pc', 'group'),
  ]
  await cacheRemoteCollectionRows('me', 'teammates', [teammate('Moss', 'following'), ...others])
  expect(names()).toEqual(['Moss'])
  // Identity matters, not just equal content: callers get the same array back while the list
  // stands.
  expect(cachedTaskFollowers('me', 'pc', 'task')).toBe(cachedTaskFollowers('me', 'pc', 'task'))
  await cacheRemoteCollectionRows('me', 'teammates', [teammate('Moss', 'following'), teammate('Fern', 'following')])
  expect(names()).toEqual(['Fern', 'Moss'])
  expect(cachedTaskFollowers('', 'pc', 'task')).toEqual([])
})
