/*
 * Turns a chat message into the form that the group screens read, in two layers. What follows from
 * the message object alone is read once and kept; the author's name, whether the message is the
 * user's own and whether its quoted message is gone depend on the surroundings and are settled at
 * each call. Anything new that depends on the surroundings belongs in the second layer, or it
 * would stay as first seen.
 */
import { findCard } from 'tamber-shared/bot-groups/card-block'
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { ChatMessage } from 'tamber-shared/chat-records'
import { readMoment } from '@/lib/read-record'
import {
  importedAuthorName,
  readBotGroupCapabilityNotice,
  readImportedBotGroupRuntimeFailureCode,
} from '../cards/notices'
import { readBotGroupProcessCard } from '../cards/process-refs'
import { readBotGroupQuote } from '../cards/quotes'
import { readBotGroupLiveTaskCard } from '../cards/task-cards'
import { chatCursor } from '../client/chat-checks'
import {
  chatMessageAttachments,
  chatMessageText,
  chatPlanId,
  chatTaskCard,
  isPlanMessage,
  joinedMemberName,
} from '../records/chat-messages'

interface MessageSurroundings {
  selfActorId: string
  nameOf: (message: ChatMessage) => string
  isDeleted: (messageId: string) => boolean
}
/**
 * givenName is a name that the message itself supplies; null leaves the naming to the
 * surroundings.
 */
type Said = Omit<BotGroupMessage, 'sequence' | 'authorName' | 'isSelf'> & { givenName: string | null }

/** What a message says by itself never changes: messages are replaced, not edited in place. */
const said = new WeakMap<ChatMessage, Said>()

export function toGroupMessage(
  message: ChatMessage,
  surroundings: MessageSurroundings,
): Omit<BotGroupMessage, 'sequence'> {
  const { selfActorId, nameOf, isDeleted } = surroundings
  // The key is the object and not its id, so a replaced message is read anew, and the entry can be
  // collected along with its message.
  let known = said.get(message)
  if (!known) {
    known = read(message)
    said.set(message, known)
  }
  const { givenName, quote, ...own } = known
  const isQuotedGone = quote !== undefined && isDeleted(quote.messageId)
  // The quote is copied before it is flagged, because it belongs to the kept reading and a mark
  // set there would outlast this call. A runtime failure is shown as a notice, so it never counts
  // as the user's own, whoever its author is.
  return {
    ...own,
    authorName: givenName ?? nameOf(message),
    isSelf: !known.runtimeFailureCode && message.authorId === selfActorId,
    ...(quote && { quote: isQuotedGone ? { ...quote, originalDeleted: true } : quote }),
  }
}

function read(message: ChatMessage): Said {
  const { id, authorId, author, origin, deleted, content, mentions = [], mentionAudience } = message
  const base = {
    ...{ id, serverSequence: chatCursor(message.seq), authorBotId: authorId, files: [] },
    createdAt: readMoment(message.createdAt) ?? 0,
  }
  // Tested before everything else: such a message becomes a system notice without text, mentions
  // or attachments, and the rest isn't read. RUNTIME_TIMEOUT gives 'member-timeout', any other
  // code 'member-failed'.
  const runtimeFailureCode = readImportedBotGroupRuntimeFailureCode(message)
  if (runtimeFailureCode) {
    const noticeCode = runtimeFailureCode === 'RUNTIME_TIMEOUT' ? 'member-timeout' : 'member-failed'
    return {
      ...base,
      ...{ kind: 'notice', authorKind: 'system', givenName: importedAuthorName(message), content: '', noticeCode },
      ...{ runtimeFailureCode, mentions: { all: false, botIds: [] }, planId: null, attachments: [] },
    }
  }
  const isBot = author.kind === 'bot'
  const isSystem = origin === 'system'
  const isPlan = isPlanMessage(message)
  const newcomer = joinedMemberName(message)
  const capabilityNoticeCode = readBotGroupCapabilityNotice(message)
  // Cards are looked for only in what a bot said. The two found in the content need a message that
  // isn't deleted; a plan message may carry those, but no plain task card.
  const task = isBot && !isSystem && !isPlan ? chatTaskCard(message) : null
  const liveTask = isBot && !isSystem && !deleted ? findCard(content, readBotGroupLiveTaskCard) : null
  const process = isBot && !isSystem && !deleted ? findCard(content, readBotGroupProcessCard) : null
  const quote = isSystem || isPlan || deleted ? null : readBotGroupQuote(content)
  // The audience is split into two flags: 'everyone' sets both all and allBots, 'humans' only all,
  // and 'bots' only allBots.
  const toBots = mentionAudience === 'bots' || mentionAudience === 'everyone'
  // The order decides the kind: a capability notice comes before a plan, and a plan before a
  // system notice. A plan message from the system is thus of kind 'plan' with the author kind
  // 'system'.
  return {
    ...base,
    kind: capabilityNoticeCode ? 'notice' : isPlan ? 'plan' : isSystem ? 'notice' : 'message',
    ...(capabilityNoticeCode && { capabilityNoticeCode }),
    ...(message.maskAttribution && { maskAttribution: message.maskAttribution }),
    ...(task && { task }),
    ...(liveTask && { liveTask }),
    ...(process && { process }),
    ...(message.threadRootId && { threadRootId: message.threadRootId }),
    ...(message.replyCount !== undefined && { replyCount: message.replyCount }),
    ...(message.reactions !== undefined && { reactions: message.reactions }),
    authorKind: isSystem ? 'system' : isBot ? 'bot' : 'user',
    ...{ givenName: newcomer, content: chatMessageText(message), noticeCode: newcomer ? 'member-joined' : null },
    mentions: {
      all: mentionAudience === 'humans' || mentionAudience === 'everyone',
      ...(toBots && { allBots: true }),
      botIds: mentions,
    },
    ...(quote && { quote }),
    ...{ planId: chatPlanId(message), attachments: chatMessageAttachments(message) },
    ...(deleted && { deleted: true }),
  }
}
