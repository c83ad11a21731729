/*
 * Checks that just the ticked messages enter the picture, marked as the viewer's own where the
 * viewer wrote them, while the full list of shareable ids also keeps the unticked one.
 */
import { expect, test } from 'vitest'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { shareSelectionStore } from '../../share-image/selection/share-selection'
import { said } from '../../share-image/share-samples'
import { tickedMessages } from './ticked-messages'

test('the picture of a shared task shows as the user’s own what the conversation does', () => {
  const items: MessageRenderItem[] = [
    said('mine', { sharedAuthorName: 'Ada', sharedAuthorAccountId: 'ada' }),
    said('theirs', { sharedAuthorName: 'Rosa', sharedAuthorAccountId: 'rosa' }),
    said('not-ticked'),
  ].map((message) => ({ type: 'message', key: message.key, message }))
  shareSelectionStore.enter('task', 'mine')
  shareSelectionStore.toggle('theirs')
  const { messages, allShareableIds } = tickedMessages(items, { accountId: 'ada', remoteDeviceId: 'desk' })
  // The selection store is a shared module value, so it is left before the assertions: a failing
  // one would otherwise leave the ticks behind.
  shareSelectionStore.exit()
  expect(messages.map(({ clientId, ownUserBubble }) => [clientId, ownUserBubble])).toEqual([
    ['mine', true],
    ['theirs', undefined],
  ])
  expect(allShareableIds).toEqual(['mine', 'theirs', 'not-ticked'])
})
