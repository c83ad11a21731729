/*
 * Derives what a pending row says: its text, the inline tokens within it and the source it names.
 * The bubble and the tokens start from the same display text and use the same trigger check, so
 * they agree on when a system instruction replaces the written words. The source is read from the
 * origin, the plugin and the author, and the first that applies wins.
 */
import { syntheticTriggerKind } from 'tamber-shared/conversation/continuation-messages'
import { isSyntheticTriggerText } from 'tamber-shared/conversation/synthetic-triggers'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { asRecord, readText, readTrimmed } from '@/lib/read-record'
import { buildVisibleSentInlineTokens, type SentInlineToken } from '../../composer/document/sent-inline-tokens'
import type { SentPastedTextRange, SentTextRange } from '../../composer/document/sent-text-ranges'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { stripChatQuoteMarkerLines } from '../../composer/quotes/chat-quote-format'
import { parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
import { forwardedRequestDisplayText } from '../../presentation/messages/forwarded-request'
import {
  brumeAutoBridgeBatchCount,
  isHookSchedulerOrigin,
  readMessageSourcePlugin,
  sanitizeSourceName,
} from '../../presentation/messages/message-source'
import {
  automationOriginLabel,
  brumeMessageTitle,
  sessionOriginLabel,
  sourceIdText,
  sourcePluginLabel,
} from '../../presentation/messages/message-source-labels'
import { parseBrumePersistedMessage, readBrumePersistedSource } from '../../presentation/work/brume-cards'
import { queueItemAuthor, queueItemVisibleText } from '../queue/queue-presentation'
import type { PendingSendSource } from './pending-send-item'

type Queued = Partial<QueuedRemoteMessage>

function pendingSendDisplayText(item: Queued): string {
  const origin = asRecord(item.origin)
  if (origin?.kind === 'brume') {
    // The text meant for display comes before the body of the persisted message. If neither
    // exists, the input is read like any other.
    const shown = readText(origin.displayText) ?? parseBrumePersistedMessage(item.persistedContent)?.body
    if (shown !== undefined) return shown
  }
  const shown = queueItemVisibleText(item)
  // Only text from another session goes through the forwarded request's own display form.
  return origin?.kind === 'session' ? forwardedRequestDisplayText(shown) : shown
}

/**
 * The raw text is tried first and the shown text second, so a trigger is recognised in either
 * form.
 */
const triggerKindOf = (item: Queued, shown: string) =>
  syntheticTriggerKind(item.text ?? '') ?? syntheticTriggerKind(shown)

export function pendingSendBubbleText(item: Queued): string {
  const display = pendingSendDisplayText(item)
  // Markers go before the trigger check, so that a trigger text behind quotes is still recognised.
  const shown = item.chatMessage?.quotesEncoded === true ? stripChatQuoteMarkerLines(display) : display
  const trigger = triggerKindOf(item, shown)
  if (trigger === null) return shown
  // The user sees a translated label in place of the trigger's text: one for `continue`, another
  // for every other kind.
  return text(`message.queue.${trigger === 'continue' ? 'continueSystemInstruction' : 'systemInstruction'}`)
}

export interface SentTextMarks {
  quotesEncoded?: unknown
  pastedTextRanges?: unknown
  slashCommandRanges?: unknown
}
/**
 * Anything but an array counts as no ranges.
 */
const rangesOf = <Range>(value: unknown) => (Array.isArray(value) ? (value as Range[]) : [])

/**
 * Expects the text with its quote markers still in it, since the quotes are parsed from it. A
 * synthetic trigger has no tokens.
 */
export function pendingSendTokens(sent: string, marks: SentTextMarks): SentInlineToken[] {
  const isQuoted = marks.quotesEncoded === true
  if (isSyntheticTriggerText(isQuoted ? stripChatQuoteMarkerLines(sent) : sent)) return []
  return buildVisibleSentInlineTokens(
    sent,
    isQuoted ? parseChatQuoteSegments(sent) : [],
    rangesOf<SentPastedTextRange>(marks.pastedTextRanges),
    rangesOf<SentTextRange>(marks.slashCommandRanges),
  )
}
export function queuedInputTokens(item: Queued): SentInlineToken[] {
  const shown = pendingSendDisplayText(item)
  // For a trigger the bubble shows a label, and tokens of the original text would not fit it.
  return triggerKindOf(item, shown) === null ? pendingSendTokens(shown, (item.chatMessage ?? {}) as SentTextMarks) : []
}

/** Where an input came from that the user did not write. */
export function pendingSendSource(item: Queued): PendingSendSource | null {
  // The order of the checks decides: schedule, `brume`, plugin, another person, and last another
  // session. An input that matches none of them has no source and gets null.
  const origin = asRecord(item.origin)
  const idText = sourceIdText(item)
  const source = (kind: PendingSendSource['kind'], label: string) => ({ kind, label, ...(idText && { idText }) })
  if (origin?.kind === 'scheduler') {
    // A schedule that belongs to a hook names no source, and the later checks are not tried.
    if (isHookSchedulerOrigin(origin)) return null
    // The name counts only together with a schedule id; otherwise the label is made without one.
    const scheduleName = readTrimmed(origin.scheduleId) ? sanitizeSourceName(origin.scheduleName) : undefined
    return source('automation', automationOriginLabel({ scheduleName }))
  }
  if (origin?.kind === 'brume') {
    const senderLabel = readTrimmed(origin.senderLabel)
    // The persisted source decides the role. Without it, a sender labelled `Lead` in any letter
    // case is the lead, and any other sender, or none, is a worker.
    const role =
      readBrumePersistedSource(item.persistedContent) ?? (senderLabel?.toLowerCase() === 'lead' ? 'lead' : 'worker')
    return { kind: 'brume', label: brumeMessageTitle(role, senderLabel, brumeAutoBridgeBatchCount(origin)) }
  }
  const plugin = readMessageSourcePlugin(item)
  if (plugin) return source('plugin', sourcePluginLabel(plugin))
  const author = queueItemAuthor(item)
  // The user's own account gives no name, so an own input falls through to the session check and
  // is not shown as from a person.
  const authorName = author?.accountId !== getMobileAuthOwner().accountId ? sanitizeSourceName(author?.name) : undefined
  if (authorName) return source('person', authorName)
  if (origin?.kind !== 'session') return null
  // A bot is named only if it has an id, which also serves as the name when no usable one is
  // given. With a name the source is a teammate, otherwise a session.
  const senderBotName = readTrimmed(origin.senderBotId)
    ? (sanitizeSourceName(origin.senderBotName) ?? sanitizeSourceName(origin.senderBotId))
    : undefined
  const senderSessionTitle = sanitizeSourceName(origin.senderSessionTitle)
  return source(senderBotName ? 'teammate' : 'session', sessionOriginLabel({ senderBotName, senderSessionTitle }))
}
