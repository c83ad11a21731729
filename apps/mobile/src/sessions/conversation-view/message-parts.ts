import { type ComponentType, createContext, type ReactNode } from 'react'
import type { ChatReplyQuote } from '../composer/quotes/chat-reply-quote'
import type { MessageRenderItem } from '../conversation/items/render-items'
import type { NormalizedMessage } from '../conversation/messages/normalized-message'
import type { MessageRowActions } from './row-actions'

export interface MessagePartProps {
  message: NormalizedMessage
  actions: MessageRowActions
}

/** How messages look in a conversation that is more than a task. */
export interface MessageParts {
  /** Stands for a message that is a record of something done. */
  Record: ComponentType<MessagePartProps>
  /** Around each row of the list. */
  Frame: ComponentType<{ item: MessageRenderItem; children: ReactNode }>
  /** What the message answers, above its text. */
  Quote: ComponentType<{ quote: ChatReplyQuote }>
  /** Between the text and the buttons. */
  Below: ComponentType<MessagePartProps>
  Buttons: ComponentType<MessagePartProps>
  /** A message on its way keeps as much room for them. */
  buttonsHeight: number
}

export const MessagePartsContext = createContext<MessageParts | null>(null)
/** Who answers, for those who listen; empty for an agent. */
export const AnswererNameContext = createContext('')
