/*
 * Checks typed mentions, picked mentions under editing, and relays against one shared context. Its
 * names are chosen to collide: "Al" begins "Alice", and two bots are called Sam.
 */
import { expect, test } from 'vitest'
import { insertBotGroupMention, retainBotGroupTrackedMentions } from '../composer/mention-editing'
import { resolveBotGroupMentions } from './mention-labels'
import { splitBotGroupRelaySteps } from './relay-steps'

const members = [
  { botId: 'a', name: 'Al' },
  { botId: 'b', name: 'Alice' },
  { botId: 'c', name: 'Sam' },
  { botId: 'd', name: 'Sam' },
]
const context = { members, allLabels: ['everyone'], allBotLabels: ['all bots'] }

test.each([
  ['Hi @Alice', { all: false, botIds: ['b'] }],
  ['@Al and @Alx', { all: false, botIds: ['a'] }],
  ['me@Alice.example（@Al）', { all: false, botIds: ['a'] }],
  ['@Sam', { all: false, botIds: ['c', 'd'] }],
  ['@everyone, @all bots', { all: true, allBots: true, botIds: [] }],
])('"%s" calls the right ones', (text, mentions) => {
  expect(resolveBotGroupMentions(text, context)).toEqual(mentions)
})

test('a picked mention means its bot, moves with the text and ends when it is edited', () => {
  const tracked = [{ start: 0, label: 'Sam', botId: 'd' }]
  expect(resolveBotGroupMentions('@Sam hi', { ...context, tracked }).botIds).toEqual(['d'])
  const after = (previous: string, next: string) =>
    retainBotGroupTrackedMentions(previous, next, { ...context, tracked })
  // Three characters come in before the mention, so its start moves from 0 to 3.
  expect(after('@Sam hi', 'So @Sam hi')).toEqual([{ start: 3, label: 'Sam', botId: 'd' }])
  expect(after('@Sam hi', '@Sxam hi')).toEqual([])
  expect(insertBotGroupMention('Hi @S there', { start: 3, end: 5 }, 'Sam')).toEqual({ text: 'Hi @Sam there', caret: 8 })
})

test.each([
  ['@Al 写代码，然后 @Alice 测试', ['a 写代码', 'b 测试']],
  ['@Al draft it, then @Alice review it', ['a draft it', 'b review it']],
  ['@Al draft it then @Alice review it', null],
  ['ask x@y.example: @Al do it', null],
  ['@Sam do it', null],
])('"%s" as a relay', (text, steps) => {
  const found = splitBotGroupRelaySteps(text, context)
  expect(found?.map(({ botId, task }) => `${botId} ${task}`) ?? null).toEqual(steps)
})
