/*
 * Turns a group's messages into the records a shared picture is drawn from. Messages that can't be
 * shared are dropped, the attachments of the others are resolved one after another, and each image
 * with an address is also collected in a map, from which its type and size can be looked up later.
 */
import type { BotGroupAttachment, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type {
  ConversationShareAttachment,
  ConversationShareMessage,
} from '@/sessions/share-image/records/share-message'
import type { ResolveServerMedia } from '../attachments/server-media'

/** What can stand in a picture of the group's talk. */
export const isTopicMessageShareable = ({ id, kind, deleted, threadShare }: BotGroupMessage): boolean =>
  kind === 'message' && !deleted && !id.startsWith('local:') && (threadShare?.status ?? 'available') === 'available'

export interface TopicRecords {
  messages: ConversationShareMessage[]
  /** Pictures that the chat service keeps, by their addresses. */
  pictures: ReadonlyMap<string, BotGroupAttachment>
}

/** The messages as a shared picture shows them. An attachment that can't be asked for stands there by its name. */
export async function topicShareRecords(
  messages: readonly BotGroupMessage[],
  resolveMedia: ResolveServerMedia | undefined,
  signal: AbortSignal,
): Promise<TopicRecords> {
  const pictures = new Map<string, BotGroupAttachment>()
  const toAttachment = async (given: BotGroupAttachment): Promise<ConversationShareAttachment> => {
    // A failed request falls back to the attachment as given. The catch swallows an abort as well,
    // which is why the signal is checked right after it.
    const attachment = resolveMedia ? await resolveMedia(given.id, signal).catch(() => given) : given
    signal.throwIfAborted()
    const { name, mimeType, url } = attachment
    const kind = mimeType.startsWith('image/') ? 'image' : 'file'
    // Without a resolver even an attachment that has an address is shown by name only.
    if (kind === 'file' || !url || !resolveMedia) return { kind, name }
    pictures.set(url, attachment)
    return { kind, name, uri: url }
  }
  const records: ConversationShareMessage[] = []
  for (const message of messages.filter(isTopicMessageShareable)) {
    const { id, authorKind, isSelf, threadShare } = message
    const attachments: ConversationShareAttachment[] = []
    // A thread copy replaces the message's own attachments, as it does the words below. Awaiting
    // each in turn keeps their order.
    for (const attachment of (threadShare ?? message).attachments ?? [])
      attachments.push(await toAttachment(attachment))
    records.push({
      ...{ clientId: id, kind: authorKind === 'user' ? 'user' : 'assistant', attachments },
      ...(isSelf && { ownUserBubble: true as const }),
      body: (threadShare ? threadShare.content : message.content) ?? '',
    })
  }
  return { messages: records, pictures }
}
