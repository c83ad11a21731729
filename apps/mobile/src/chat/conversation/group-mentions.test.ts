/*
 * Checks how a mention label finds its member, how a bot's shown name is built and how a text is
 * cut at its mentions. The first two tests share the members Fern, who belongs to someone else,
 * and Basil, who has a nickname.
 */
import { expect, test } from 'vitest'
import {
  type BotGroupMember,
  botGroupMentionDisplayName,
  botGroupMentionMember,
  splitBotGroupMentionSegments,
} from './group-mentions'

const fern: BotGroupMember = { botId: 'f', name: 'Fern', ownerName: 'Ada', isOwned: false }
const basil: BotGroupMember = { botId: 'b', name: 'Basil', nickname: 'Bas' }

test('a mention means exactly one member, or nobody', () => {
  const mentions = { all: false, botIds: ['f', 'b'] }
  const meant = (label: string, more = {}) =>
    botGroupMentionMember(label, { members: [fern, basil], mentions, ...more })?.botId
  expect(['@Fern', 'Fern (Ada)', '@Bas', '@bas', '@all'].map((label) => meant(label))).toEqual([
    ...['f', 'f', 'b', undefined, undefined],
  ])
  // Both members are mentioned and both are called Fern, so neither is chosen.
  expect(meant('@Fern', { members: [fern, { ...fern, botId: 'b' }] })).toBeUndefined()
  expect(meant('@Basil', { mentions: { all: false, botIds: ['f'] } })).toBeUndefined()
  // With no recorded targets on a server-backed message, names alone decide, and the words for
  // everyone or all bots are ruled out first.
  const open = { mentions: { all: false, botIds: [] }, serverBacked: true }
  expect([meant('@Basil', open), meant('@Everyone', open), meant('@诸同僚', open)]).toEqual(['b', undefined, undefined])
})

test('a bot of someone else carries the name of its owner, once', () => {
  const shown = [
    fern,
    { ...fern, isOwned: undefined },
    { ...fern, actorKind: 'human' },
    { ...fern, name: 'Fern (Ada)' },
  ]
  expect(shown.map(botGroupMentionDisplayName)).toEqual(['Fern (Ada)', 'Fern', 'Fern', 'Fern (Ada)'])
})

test('the longest label wins, and an address is no mention', () => {
  // Mentions come back wrapped in an array to tell them from plain text. The blank label is
  // dropped.
  const cut = (text: string) =>
    splitBotGroupMentionSegments(text, ['Fern', 'Fern Green', ' ']).map((part) =>
      part.isMention ? [part.text] : part.text,
    )
  expect(cut('Hi @Fern Green, @Fern!')).toEqual(['Hi ', ['@Fern Green'], ', ', ['@Fern'], '!'])
  expect(cut('ada@Fern.com @Fernando')).toEqual(['ada@Fern.com @Fernando'])
})
