import { createContext } from 'react'
import type { MessageContentLayout } from '../../message-content-layout'
import type { MessagePayload } from '../../presentation/message-payload'

/** What every part of one message's text needs to know. */
export interface MarkdownFacts {
  layout: MessageContentLayout
  streaming: boolean
  selectable: boolean
  /** Only pictures and films from the web are shown. */
  publicMediaOnly: boolean
  imageCacheKey?: string
  sessionLinkTitles: Readonly<Record<string, string>> | null
  onOpenPayload?(payload: MessagePayload): void
  onOpenSessionLink?(url: string): void
}
export const MarkdownContext = createContext<MarkdownFacts | null>(null)
