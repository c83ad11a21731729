import type { BotGroupMentions } from 'tamber-shared/bot-groups/chat-data'

/** What was sent last, and under which name. */
export interface BotGroupSendAttempt {
  text: string
  division: boolean
  attachmentIds: readonly string[]
  clientId: string
  mentionSignature?: string
  quoteMessageId?: string
}

/** The same message tried again keeps its name, so that it is known where it has arrived already. */
export function nextBotGroupSendAttempt(
  last: BotGroupSendAttempt | null | undefined,
  text: string,
  division: boolean,
  newClientId: () => string,
  attachmentIds: readonly string[] = [],
  mentions?: BotGroupMentions,
  quoteMessageId?: string,
): BotGroupSendAttempt {
  const signature = mentions && JSON.stringify([mentions.all, mentions.allBots === true, mentions.botIds])
  const quote = quoteMessageId || undefined
  const isSame =
    last?.text === text &&
    last.division === division &&
    last.quoteMessageId === quote &&
    last.mentionSignature === signature &&
    last.attachmentIds.length === attachmentIds.length &&
    last.attachmentIds.every((id, at) => id === attachmentIds[at])
  if (last && isSame) return last
  return {
    ...{ text, division, attachmentIds: [...attachmentIds], clientId: newClientId() },
    ...(signature && { mentionSignature: signature }),
    ...(quote && { quoteMessageId: quote }),
  }
}
