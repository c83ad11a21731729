/*
 * Checks when a reply counts as unread for one user, by caching a row with its reply time and
 * marking times as read in between.
 */
import { expect, test } from 'vitest'
import type { RemoteCollectionRow } from './remote-collection-rows'
import { cacheRemoteCollectionRows, isRemoteResourceUnread, markRemoteResourceRead } from './remote-resource-snapshot'

const fern = (lastReplyAt?: number): RemoteCollectionRow => ({
  key: 'fern',
  host: { deviceId: 'pc', deviceName: 'PC' },
  item: {
    ref: { collectionId: 'teammates', kind: 'bot', id: 'fern' },
    revision: '1',
    display: { title: 'Fern', lastReplyAt },
    links: [],
  },
})

test('a reply is news until it was seen, but not what was said before the phone knew of anybody', async () => {
  const isNews = async (lastReplyAt?: number) => {
    await cacheRemoteCollectionRows('me', 'teammates', [fern(lastReplyAt)])
    return isRemoteResourceUnread('me', 'pc', 'fern', lastReplyAt)
  }
  // The first list cached for a user sets the starting point, so 100 is old already and 200 is
  // news.
  expect(await isNews(100)).toBe(false)
  expect(await isNews(200)).toBe(true)
  await markRemoteResourceRead('me', 'pc', 'fern', 200)
  expect(await isNews(200)).toBe(false)
  // An earlier mark, 150 after 200, must not move the read point back.
  await markRemoteResourceRead('me', 'pc', 'fern', 150)
  expect(await isNews(200)).toBe(false)
  expect(isRemoteResourceUnread('another', 'pc', 'fern', 300)).toBe(false)
})
