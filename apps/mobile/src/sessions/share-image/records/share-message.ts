import type { RichValue } from '../../rich-text/rich-answers/rich-answer-values'

/** A picture that lies in memory: nothing is fetched any more while the shared picture is drawn. */
export interface ShareLoadedImage {
  /** A data URI. */
  uri: string
  width: number
  height: number
}

export interface ConversationShareAttachment {
  kind: 'image' | 'file'
  name: string
  uri?: string
}

export type ConversationShareBodyPart =
  { kind: 'text'; text: string } | { kind: 'quote' | 'pasted' | 'slash'; label: string }

/** What people chose in the rich blocks of an answer, by where each block begins. */
export type ShareRichValues = Readonly<Record<number, Readonly<Record<string, RichValue>>>>

/** One message as it goes into the shared picture. */
export interface ConversationShareMessage {
  clientId: string
  kind: 'user' | 'assistant'
  body: string
  /** Only where something stands in the text that is shown as one piece. */
  bodyParts?: ConversationShareBodyPart[]
  secondaryBody?: string
  /** Pictures first. */
  attachments?: ConversationShareAttachment[]
  /** In a shared task others write too; the colour is the user's own. */
  ownUserBubble?: true
  /** By the address as the message has it. */
  images?: ReadonlyMap<string, ShareLoadedImage>
  richValues?: ShareRichValues
}

/** Those of the messages before which others of the conversation were left out. `order`: all that can be shared. */
export function messagesAfterGaps(
  messages: readonly ConversationShareMessage[],
  order: readonly string[],
): ReadonlySet<ConversationShareMessage> {
  const places = new Map(order.map((id, at) => [id, at]))
  const placeOf = (message?: ConversationShareMessage) => places.get(message?.clientId ?? '') ?? Number.NaN
  return new Set(messages.filter((message, at) => Math.abs(placeOf(message) - placeOf(messages[at - 1])) > 1))
}
