/*
 * Builds the bodies of chat messages and thread shares and posts them so that a repeated attempt
 * can't turn into a different message. `send` turns the user's input into content blocks, with
 * `withQuote` putting a card in front, and `shareToMain` makes a card from a thread reply. Both
 * hand the finished body to `saved.save` before they post it; a later attempt passes it back as
 * `saved.body` and skips the building. Content built around a quote is also kept in a small cache,
 * as it depends on what the service said at the time.
 */
import type { BotGroupMentions } from 'tamber-shared/bot-groups/chat-data'
import type { ChatContentBlock, ChatMember, ChatMessage } from 'tamber-shared/chat-records'
import { CodedError, errorCode, errorMessage } from '@/lib/coded-error'
import { LruCache } from '@/lib/lru-cache'
import { asRecord, readInteger, type UnknownRecord } from '@/lib/read-record'
import { botGroupQuoteFromMessage, buildBotGroupQuoteCard } from '../cards/quotes'
import {
  botGroupThreadShareOperationId,
  buildBotGroupThreadShareCard,
  readBotGroupThreadShareCard,
} from '../cards/thread-shares'
import { botGroupMentionAudience } from '../conversation/mention-audience'
import { readChatMessage } from '../history/apply-changes'
import { chatMediaNames, chatMessageAttachments, chatMessageText, chatTaskCard } from '../records/chat-messages'
import { chatGroupMemberName } from '../records/member-names'
import { chatId, refusedStatus } from './chat-checks'
import type { ChatIdentity } from './chat-identity'
import type { ChatService } from './chat-service'

export interface ChatInput {
  /**
   * Becomes the operation id of the message, so it has to stay the same through all attempts at
   * one message.
   */
  clientId: string
  text: string
  mentions: BotGroupMentions
  quote?: { messageId: string }
  threadRootId?: string
  attachments?: readonly { id: string; name: string }[]
  conversationKind?: 'direct'
}
/** What an earlier attempt has posted already; every later one posts exactly that. */
export interface SavedChatBody {
  body?: UnknownRecord
  save?: (body: UnknownRecord) => Promise<void>
}
/**
 * The part of a body that a quote changes, and what the quote cache holds.
 */
interface Built {
  content: ChatContentBlock[]
  mentions: string[]
}

const MAX_QUOTES = 128
const MEMBER_LIST = 'members'
const unavailable = () => new CodedError('SHARE_UNAVAILABLE')

/** Puts messages into rooms, each once however often it is tried. */
export function sendOperations({ request }: ChatService, { identity, capabilities }: ChatIdentity) {
  const quotes = new LruCache<string, Built>({ maxEntries: MAX_QUOTES })
  const conversation = (roomId: string) => `/conversations/${chatId(roomId)}`
  const post = (roomId: string, body: UnknownRecord) => request(`${conversation(roomId)}/messages`, 'POST', body)
  const readMessage = async (roomId: string, id: string) =>
    readChatMessage(await request(`${conversation(roomId)}/messages/${chatId(id)}`))
  const readMembers = async (roomId: string) =>
    (await request(`${conversation(roomId)}/${MEMBER_LIST}`)) as ChatMember[]

  // Falls back to the name on the message itself when its author is not in the member list. For a
  // direct chat `chatGroupMemberName` gets an empty list instead of the other members.
  const nameIn = (members: readonly ChatMember[], { authorId, author }: ChatMessage, isDirect = false) => {
    const member = members.find(({ id }) => id === authorId)
    return member ? chatGroupMemberName(member, isDirect ? [] : members) : author.name
  }

  /** The quoted message goes first, and its bot hears of the answer. */
  async function withQuote(roomId: string, input: ChatInput, messageId: string, own: Built): Promise<Built> {
    const [quoted, members] = await Promise.all([readMessage(roomId, messageId), readMembers(roomId)])
    // Messages outside a thread may lack the root id; `?? null` on both sides makes two of them
    // count as the same place.
    const isSameThread = (quoted?.threadRootId ?? null) === (input.threadRootId ?? null)
    if (!quoted || quoted.deleted || quoted.origin === 'system' || !isSameThread)
      throw new CodedError('QUOTE_UNAVAILABLE')
    const sequence = readInteger(Number(quoted.seq))
    const quote = botGroupQuoteFromMessage({
      ...{ id: quoted.id, sequence, authorKind: quoted.author.kind === 'human' ? 'user' : 'bot' },
      ...{ authorName: nameIn(members, quoted, input.conversationKind === 'direct'), content: chatMessageText(quoted) },
      task: chatTaskCard(quoted) ?? undefined,
      attachments: chatMessageAttachments(quoted),
    })
    const { all, allBots } = input.mentions
    const isBot = ({ id, kind, state }: ChatMember) => id === quoted.authorId && kind === 'bot' && state === 'joined'
    // The quoted bot is added only if it is still joined, not named already and not covered by a
    // mention of all. With `b1` mentioned, quoting `b2` gives `b1, b2`, while quoting `b1` leaves
    // the list as it is.
    const isCalled = !all && !allBots && members.some(isBot) && !own.mentions.includes(quoted.authorId)
    return {
      content: [buildBotGroupQuoteCard(quote), ...own.content],
      mentions: isCalled ? [...own.mentions, quoted.authorId] : own.mentions,
    }
  }

  return {
    async send(roomId: string, input: ChatInput, saved: SavedChatBody = {}): Promise<ChatMessage> {
      // A saved body goes out untouched: no capability check, no new quote, no second save.
      if (saved.body) return (await post(roomId, saved.body)) as ChatMessage
      const { clientId, text, mentions, quote, threadRootId, attachments = [], conversationKind } = input
      const { all, allBots, botIds } = mentions
      const self = all || allBots ? await identity() : null
      const hasAudiences = capabilities().supportsMentionAudiences && conversationKind !== 'direct'
      // Unlike `all`, which can fall back to the user's own name further down, `allBots` has no
      // substitute, so it is refused before anything is read or saved.
      if (allBots && !hasAudiences) throw new CodedError('ALL_BOTS_MENTION_DISABLED')

      // Changing the text or the mentions under the same `clientId` gives another key, so content
      // built for the earlier wording isn't sent.
      const key = JSON.stringify([roomId, clientId, text, mentions, quote?.messageId, threadRootId, attachments])
      // Only quoted content is looked up; without a quote the blocks come from the input alone and
      // are cheap to build again.
      let built = quote && quotes.get(key)
      if (!built) {
        // Empty text makes no block, so a message may consist of media alone. The set drops bots
        // that are named twice.
        built = {
          content: [
            ...(text ? [{ type: 'text' as const, text }] : []),
            ...attachments.map(({ id, name }) => ({ type: 'media' as const, mediaId: chatId(id), caption: name })),
          ],
          mentions: [...new Set(botIds.map(chatId))],
        }
        if (quote) {
          built = await withQuote(roomId, input, quote.messageId, built)
          quotes.set(key, built)
        }
      }
      const mentionAudience = hasAudiences ? botGroupMentionAudience(mentions) : undefined
      // A service that knows no audiences takes the user's own name for everybody.
      const meansAll = all && built.mentions.length === 0 && !capabilities().supportsMentionAudiences && self
      const body = {
        operationId: clientId,
        ...(mentionAudience && { mentionAudience }),
        ...{ content: built.content, mentions: meansAll ? [meansAll] : built.mentions },
        ...(threadRootId && { threadRootId: chatId(threadRootId) }),
      }
      // Has to finish before the post: if saving fails nothing is sent, and if the answer to the
      // post gets lost, the next attempt has the very same body.
      await saved.save?.(body)
      try {
        const posted = (await post(roomId, body)) as ChatMessage
        quotes.delete(key)
        return posted
      } catch (error) {
        const status = refusedStatus(error)
        // A clear refusal ends the use of this quote, so the next attempt reads the quoted message
        // afresh. After a timeout (408) or a server error such as 503 the message may have
        // arrived, so the same card is kept for the retry.
        if (status >= 400 && status < 500 && status !== 408) quotes.delete(key)
        throw error
      }
    },

    /** Shows a reply of a thread to the whole group, once. */
    async shareToMain(
      roomId: string,
      messageId: string,
      threadRootId: string,
      saved: SavedChatBody = {},
    ): Promise<{ messageId: string | null; alreadyShared: boolean }> {
      // Depends on the reply alone, so a second share of it meets the operation id of the first.
      const operationId = botGroupThreadShareOperationId(messageId)
      const share = async (): Promise<UnknownRecord> => {
        // These three statuses mean that the reply can't be had; other failures keep their own
        // error, so the caller can tell them apart.
        const reply = await readMessage(roomId, messageId).catch((error) => {
          throw [403, 404, 410].includes(refusedStatus(error)) ? unavailable() : error
        })
        const isReply = reply?.id === messageId && reply.threadRootId === chatId(threadRootId)
        if (!reply || !isReply || reply.deleted || reply.origin === 'system') throw unavailable()
        const [members, self] = await Promise.all([readMembers(roomId), identity()])
        // Loaded on demand, so only a share that is really built pays for the Markdown code.
        const { mobileMarkdownPreviewText } = await import('@/sessions/rich-text/markdown/markdown-plain-text')
        // A reply whose preview text comes out empty, for example one with only a picture, is
        // shown by the names of its media.
        const text = mobileMarkdownPreviewText(chatMessageText(reply)) || chatMediaNames(reply)
        const card = buildBotGroupThreadShareCard({
          ...{ messageId, threadRootId, authorName: nameIn(members, reply), text },
        })
        // Mentions only the user and carries no `threadRootId`; `isShareOf` recognises a saved
        // share by exactly these traits.
        const body = { operationId, mentions: [self], content: [card] }
        await saved.save?.(body)
        return body
      }
      const body = saved.body ?? (await share())
      // A saved body comes from the caller, so it must match this reply, this thread and the user
      // signed in now. One that was just built needs no such check.
      if (saved.body && !isShareOf(body, operationId, messageId, threadRootId, await identity())) throw unavailable()
      try {
        return { messageId: chatId(asRecord(await post(roomId, body))?.id), alreadyShared: false }
      } catch (error) {
        // The conflict may stand in the code or in the message of the error. It means that the
        // operation id was used before, so the share counts as done, though without a message id.
        if (errorCode(error) !== 'OPERATION_CONFLICT' && errorMessage(error) !== 'OPERATION_CONFLICT') throw error
        return { messageId: null, alreadyShared: true }
      }
    },
  }
}

function isShareOf(
  body: UnknownRecord,
  operationId: string,
  messageId: string,
  threadRootId: string,
  self: string,
): boolean {
  const { content, mentions, threadRootId: root } = body
  if (body.operationId !== operationId || root !== undefined || !Array.isArray(content)) return false
  const card = readBotGroupThreadShareCard({ content })
  const isOwn = Array.isArray(mentions) && mentions.length === 1 && mentions[0] === self
  return card?.messageId === messageId && card.threadRootId === threadRootId && isOwn
}
