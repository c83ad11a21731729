/*
 * Builds a ready-made group chat between the owner and two bots, with all times reckoned back from
 * `now` so that it looks recent whenever it is made.
 */
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { StoredGroup } from '../groups/host-groups.ts'

const MINUTE_MS = 60_000

/** The two helpers of a computer that has been in use, together with its owner. */
export function seedGroup(now: number): StoredGroup {
  // The sequence also sets the time: message 1 is 59 minutes old and message 2 is 58, which
  // matches the group's `updatedAt`. `more` comes last and replaces the defaults.
  const said = (sequence: number, more: Partial<BotGroupMessage>): BotGroupMessage => ({
    ...{ id: `shed-${sequence}`, sequence, kind: 'message', authorKind: 'bot', authorBotId: null, authorName: '' },
    ...{
      content: '',
      mentions: { all: false, botIds: [] },
      noticeCode: null,
      planId: null,
      files: [],
      attachments: [],
    },
    createdAt: now - (60 - sequence) * MINUTE_MS,
    ...more,
  })
  const times = { createdAt: now - 60 * MINUTE_MS, updatedAt: now - 58 * MINUTE_MS, readAt: now }
  return {
    ...{ id: 'potting-shed', name: 'Potting Shed', memberIds: ['fern', 'moss'], organizerBotId: 'fern', revision: 1 },
    ...{ replyMode: 'mentioned', supportsLocalReadSync: true, ...times },
    messages: [
      said(1, { authorKind: 'user', isSelf: true, content: '@Moss, what can still be sown?' }),
      said(2, { authorBotId: 'moss', authorName: 'Moss', content: 'Chives and parsley, if they get light.' }),
    ],
  }
}
