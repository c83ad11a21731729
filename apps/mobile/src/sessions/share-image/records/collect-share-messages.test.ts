/*
 * Checks which items of a conversation become share records and how a long message is shortened.
 * The items are built from the sample messages, with the id used as the key as well. The first
 * test changes the choice of groups, the second follows one long message with a quote and
 * attachments.
 */
import { expect, test } from 'vitest'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { HookSource } from '../../conversation/messages/normalized-message'
import { said } from '../share-samples'
import { collectConversationShareBlockIds, collectConversationShareMessages } from './collect-share-messages'

const item = (...args: Parameters<typeof said>): MessageRenderItem => ({
  type: 'message',
  key: args[0],
  message: said(...args),
})
/**
 * The cast leaves out the other fields of a hook source; the two cases differ just in this flag.
 */
const hook = (userTextContent: boolean) => ({ hookSource: { userTextContent } as HookSource })

test('only what people and agents said is shared, and of groups only those that are wanted', () => {
  const group = { type: 'work_group', isStreaming: false } as const
  const items: MessageRenderItem[] = [
    item('question'),
    {
      ...group,
      key: 'g1',
      children: [item('aside', { kind: 'assistant' }), { ...group, key: 'g2', children: [item('deep')] }],
    },
    item('card', { systemCardType: 'plan' }),
    item('trigger', { isSyntheticTrigger: true }),
    item('hook', hook(false)),
    item('hook-text', hook(true)),
    item('tool', { kind: 'tool' }),
    item('answer', { kind: 'assistant' }),
  ]
  // `isOwn` says yes to everything here, so an undefined second value comes from the collector's
  // own conditions.
  const shared = (isIncluded: (key: string) => boolean) =>
    collectConversationShareMessages(items, isIncluded, () => true).map(({ clientId, ownUserBubble }) => [
      clientId,
      ownUserBubble,
    ])
  // The hook's text is shared, but a message with a hook source never counts as the user's own.
  const around = [
    ['hook-text', undefined],
    ['answer', undefined],
  ]
  expect(shared(() => false)).toEqual([['question', true], ...around])
  // `g2` lies within `g1` but isn't wanted itself, so `deep` stays out.
  expect(shared((key) => key === 'g1')).toEqual([['question', true], ['aside', undefined], ...around])
  // The keys don't depend on what is wanted, and the outer group comes before the inner one.
  expect(collectConversationShareBlockIds(items)).toEqual(['g1', 'g2'])
})

test('a long message of the user is as short as in the conversation, its quote a line of it', () => {
  const quote = '> <!-- zephyn-composer-quote -->\n> What   was\n> said'
  const text = Array.from({ length: 20 }, (_, at) => `Line ${at + 1}`).join('\n')
  const attachments = [
    { kind: 'file' as const, name: 'list.txt', previewable: false },
    { kind: 'image' as const, name: 'fern.png', uri: 'data:image/png,1', previewable: true },
  ]
  const [shared] = collectConversationShareMessages(
    [item('long', { body: `${quote}\n\n${text}`, quotesEncoded: true, attachments })],
    () => false,
  )
  // Eight lines are visible: the quote takes one, whatever its length, and leaves seven of the
  // twenty.
  expect(shared?.bodyParts).toEqual([
    { kind: 'quote', label: 'What was said' },
    { kind: 'text', text: text.split('\n').slice(0, 7).join('\n') },
  ])
  // The picture moves ahead of the file, although it was attached second.
  expect(shared?.attachments?.map(({ name }) => name)).toEqual(['fern.png', 'list.txt'])
})
