import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type { ChatReplyQuote } from './chat-reply-quote'

/** For each conversation the message that the next one answers. */
const pending = createStore<ReadonlyMap<string, ChatReplyQuote>>(new Map())

export const replyQuoteKey = (deviceId: string, sessionId: string): string => `${deviceId}:${sessionId}`

export function setPendingCompanionReplyQuote(key: string, quote?: ChatReplyQuote | null): void {
  const next = new Map(pending.get())
  if (quote) next.set(key, quote)
  else if (!next.delete(key)) return
  pending.set(next)
}

export const getPendingCompanionReplyQuote = (key: string): ChatReplyQuote | null => pending.get().get(key) ?? null

/** What the user has quoted while the message was on its way stays, even if it is the same again. */
export function clearSentCompanionReplyQuote(key: string, sent: ChatReplyQuote): void {
  if (getPendingCompanionReplyQuote(key) === sent) setPendingCompanionReplyQuote(key)
}

export const usePendingCompanionReplyQuote = (key: string): ChatReplyQuote | null =>
  useStore(pending, (quotes) => quotes.get(key) ?? null)
