import { createContext, type ReactNode } from 'react'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MessagePayload } from '../../presentation/messages/message-payload'

/** What every part of one message's text needs to know. */
export interface MarkdownFacts {
  layout: MessageContentLayout
  streaming: boolean
  selectable: boolean
  /** Only pictures and films from the web are shown. */
  publicMediaOnly: boolean
  imageCacheKey?: string
  /** Draws running text in another way, such as with mentions that can be pressed. */
  renderPlainText?(text: string): ReactNode
  /** False where links to the web are only words. */
  opensLinks?: boolean
  onOpenPayload?(payload: MessagePayload): void
  onOpenSessionLink?(url: string): void
}
export const MarkdownContext = createContext<MarkdownFacts | null>(null)
