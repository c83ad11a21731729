import { bracketed } from '@/lib/coded-error'

/** A link to another session in a text, or to one message of it. */
export interface MobileSessionReference {
  sessionId: string
  messageClientId?: string
  /** Where it can be read; absent when nobody knows. */
  deviceId?: string
}

export interface SessionReferenceMessage {
  role: 'user' | 'assistant'
  /** Begins with an ellipsis when it was shortened. */
  content: string
  createdAt?: number
}

/** What an agent gets to see of a linked session. */
export interface SessionReferenceContext {
  sessionId: string
  title?: string
  source: 'device-link'
  deviceId: string
  messageClientId?: string
  messages: SessionReferenceMessage[]
  range: 'around-anchor' | 'recent'
  messageCount: number
  truncated: boolean
  terminal?: { status: 'error'; createdAt?: number }
}

export type SessionReferenceErrorCode =
  | 'SESSION_REFERENCE_INVALID'
  | 'SESSION_REFERENCE_NOT_FOUND'
  | 'SESSION_REFERENCE_ACCESS_DENIED'
  | 'SESSION_REFERENCE_UNSUPPORTED'
  | 'SESSION_REFERENCE_OFFLINE'

export class MobileSessionReferenceError extends Error {
  readonly code: SessionReferenceErrorCode

  constructor(code: SessionReferenceErrorCode, text: string) {
    super(bracketed(code, text))
    this.name = 'MobileSessionReferenceError'
    this.code = code
  }
}

export type SourceInvoke = (deviceId: string, channel: string, args: unknown[]) => Promise<unknown>
