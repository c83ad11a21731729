/*
 * Runs the demo content of the showcase through the app's own parsers and builders, so that
 * content they cannot read fails here. The rows are built once for a fixed moment; then sessions,
 * plugin cards, mails, group chats and open questions are checked in turn. Many expectations are
 * exact counts in the order of the source data, so adding or reordering demo content means
 * changing them too.
 */
import { showcaseGroups } from 'computer/showcase/groups'
import { MAIL_DRAFT_BLOCKS, VISUAL_MAIL_URLS, visualMail } from 'computer/showcase/mails'
import { OPEN_QUESTIONS } from 'computer/showcase/open-questions'
import { DEMO_PLUGINS } from 'computer/showcase/plugins/demo-plugins'
import { PREVIEW_CARD } from 'computer/showcase/plugins/preview-plugin'
import { prCardBlocks, UI_MOCK_PR_CARD_IDS } from 'computer/showcase/pr-cards'
import { buildUiMockRows } from 'computer/showcase/ui-mock-rows'
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { hasRichAnswer } from 'tamber-shared/conversation/rich-answer-segments'
import { parseMailReader } from 'tamber-shared/mail/mail-reader'
import { expect, test } from 'vitest'
import { parseBotGroupChatData } from '@/chat/records/read-chat-data'
import { parsePluginCardData } from '@/plugins/cards/card-data'
import { buildMobileMessageRenderItems } from '@/sessions/conversation/items/mobile-render-items'
import { remoteInteractionHandling } from '@/sessions/conversation/requests/interaction-handling'
import { parseMailMessage } from '@/sessions/mail-preview/mail-message'

/**
 * Months count from zero, so this is 29 October 2026, 05:00 UTC.
 */
const now = Date.UTC(2026, 9, 29, 5)

test('the app reads everything that the showcase holds', () => {
  const { sessions, messages } = buildUiMockRows({ now, projectRoot: '/Users/demo/Projects' })
  for (const { id, messageCount } of sessions) {
    const rows = messages
      .filter(({ sessionId }) => sessionId === id)
      .map((row) => ({ ...row, createdAt: new Date(row.createdAt).toISOString() }))
    // The id stands on both sides so that a failure names its session. A session that counts no
    // messages must give no items.
    expect([id, buildMobileMessageRenderItems(rows, {}).length > 0]).toEqual([id, messageCount > 0])
  }
  const rich = messages.filter(({ content }) => typeof content === 'string' && content.startsWith('```zephyn-ui'))
  expect(rich.map(({ content }) => hasRichAnswer(String(content)))).toEqual([true, true])

  const cards = [
    ...Object.values(UI_MOCK_PR_CARD_IDS).map((id) => prCardBlocks(id)?.[1]),
    MAIL_DRAFT_BLOCKS[0],
    PREVIEW_CARD,
  ]
  // The first four counts belong to the PR cards, then come the mail draft and the preview card. A
  // card that cannot be read gives undefined and breaks the comparison.
  expect(cards.map((card) => parsePluginCardData(card?.data)?.items.length)).toEqual([5, 3, 3, 8, 1, 2])
  expect(parsePluginCardData(MAIL_DRAFT_BLOCKS[0]?.data)?.mail?.attachments).toEqual(['playtest-notes.pdf'])

  const mails = Object.values(VISUAL_MAIL_URLS).map((url) => parseMailMessage(visualMail(url)))
  expect(mails.map((mail) => mail?.attachments.length)).toEqual([0, 1])
  const [reader] = DEMO_PLUGINS.flatMap(({ manifest }) => parseMailReader(manifest.mailReader) ?? [])
  expect(reader?.hosts).toContain(new URL(VISUAL_MAIL_URLS.thread).host)

  const round = { status: 'idle', speakers: [], othersActive: false }
  for (const { members = [], ...group } of showcaseGroups(now)) {
    const read = parseBotGroupChatData({ ...group, members, round })
    expect(read?.messages).toHaveLength(group.messages.length)
    const answers = ({ messages }: Pick<BotGroupChatData, 'messages'>) => messages.map((one) => one.maskAttribution)
    // For a group that cannot be read this compares null with a list, and so fails.
    expect(read && answers(read)).toEqual(answers(group))
  }
  const requests = Object.values(OPEN_QUESTIONS).flat()
  const handled = requests.map((request) => remoteInteractionHandling({ request: { ...request, requestId: 'r' } }))
  // The set drops repeats, so a single differing answer fails the test, and so does an empty list
  // of requests.
  expect(new Set(handled)).toEqual(new Set(['resolvable']))
})
