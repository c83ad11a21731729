import type { SentInlineToken } from '../../composer/document/sent-inline-tokens'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { MessageSourceDevice } from '../../presentation/messages/message-source'
import type { QueueRowPresentation } from '../queue/queue-presentation'
import type { OutboxThumbnail } from './outbox-display-item'

export type PendingSendPhase = 'settling' | 'queued' | 'editing' | 'sending' | 'uploading' | 'waiting' | 'failed'

export interface PendingSendThumb extends OutboxThumbnail {
  previewRef?: string
}

export interface PendingSendSource {
  /** A person is somebody else in a task of several people. */
  kind: 'person' | 'automation' | 'plugin' | 'teammate' | 'session' | 'brume'
  label: string
  idText?: string
}

/** An input on its way, as a row of the conversation, until the history shows its message. */
export interface PendingSendItem {
  type: 'pending_send'
  key: string
  clientId: string
  text: string
  sentInlineTokens: SentInlineToken[]
  phase: PendingSendPhase
  waitingFor?: unknown
  sentAt?: number
  /** From 1; null for an input that does not wait at the computer. */
  queueIndex: number | null
  thumbs: PendingSendThumb[]
  fileCount: number
  fileNames: string[]
  attachmentCount: number
  uploadedCount: number
  errorText: string | null
  canCancel?: boolean
  actions: QueueRowPresentation['actions'] | null
  hint: string | null
  source: PendingSendSource | null
  sourceDevice?: MessageSourceDevice
  replyQuote?: ChatReplyQuote
}
