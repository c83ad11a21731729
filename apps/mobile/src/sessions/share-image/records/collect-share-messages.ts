/*
 * Turns the items of a conversation into the plain records that a share picture is drawn from. One
 * generator walks the items and their groups, and both the ids and the records come from it, so
 * they agree in order and in client ids. Each message is then projected: answers keep their text,
 * while a user's message is cut into tokens, shortened if long and given labels for its special
 * pieces.
 */
import { slashCommandDisplayLabel } from 'tamber-shared/composer'
import {
  buildVisibleSentInlineTokens,
  type SentInlineToken,
  sentInlineTokensDisplayText,
} from '../../composer/document/sent-inline-tokens'
import { stripChatQuoteMarkerLines } from '../../composer/quotes/chat-quote-format'
import { parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import {
  AUTOMATION_USER_MESSAGE_COLLAPSED_LINES,
  AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD,
  LONG_USER_MESSAGE_COLLAPSED_LINES,
  LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD,
} from '../../conversation-view/bubble/folded-lines'
import { clientIdOf } from '../../conversation-view/list/item-client-ids'
import { isShareableMessage } from '../selection/shareable-message'
import type { ConversationShareAttachment, ConversationShareBodyPart, ConversationShareMessage } from './share-message'
import {
  estimateTextVisualLineCount,
  MIN_HALF_WIDTH_UNITS_PER_VISUAL_LINE,
  mayExceedVisualLineThreshold,
  truncateTextToVisualLines,
} from './visual-lines'

type BlockTest = (groupKey: string) => boolean

/** The messages that can be shared, in their order; those within a group only where the test says so. */
function* shareableMessages(items: readonly MessageRenderItem[], isIncluded: BlockTest): Generator<NormalizedMessage> {
  for (const item of items) {
    if (item.type === 'message') {
      if (isShareableMessage(item.message)) yield item.message
    } else if (item.type === 'work_group' || item.type === 'subagent_group') {
      // A group that isn't wanted is skipped with everything in it; the groups inside it aren't
      // even asked about. A wanted group doesn't bring its inner groups along, each needs its own
      // yes.
      if (isIncluded(item.key)) yield* shareableMessages(childrenOf(item), isIncluded)
    }
  }
}

const childrenOf = (group: Extract<MessageRenderItem, { type: 'work_group' | 'subagent_group' }>) =>
  group.type === 'work_group' ? group.children : group.childItems

export const collectShareableIds = (items: readonly MessageRenderItem[], isIncluded: BlockTest): string[] =>
  Array.from(shareableMessages(items, isIncluded), clientIdOf)

/** The keys of all groups, each before those within it. */
export const collectConversationShareBlockIds = (items: readonly MessageRenderItem[]): string[] =>
  items.flatMap((item) =>
    item.type === 'work_group' || item.type === 'subagent_group'
      ? [item.key, ...collectConversationShareBlockIds(childrenOf(item))]
      : [],
  )

export function collectConversationShareMessages(
  items: readonly MessageRenderItem[],
  isIncluded: BlockTest,
  isOwn?: (message: NormalizedMessage) => boolean,
): ConversationShareMessage[] {
  // The walk is finished before any projecting begins; `flatMap` then drops messages that give no
  // record.
  return Array.from(shareableMessages(items, isIncluded)).flatMap((message) => {
    const record = projectConversationShareMessage(clientIdOf(message), message, foldingOf(message))
    if (!record) return []
    // A caller that passes no `isOwn` gets no own bubbles, and neither do answers or messages from
    // a hook.
    const isOwnBubble = record.kind === 'user' && !message.hookSource && isOwn?.(message) === true
    return [isOwnBubble ? { ...record, ownUserBubble: true } : record]
  })
}

interface ShareFolding {
  /**
   * Left out when the message is shown whole.
   */
  maxVisibleLines?: number
  /** In half-width characters. */
  visualLineCapacity?: number
}

/** A long message of the user is as short in the picture as it is in the conversation. */
function foldingOf({ kind, body, automationOrigin }: NormalizedMessage): ShareFolding {
  // Messages from an automation have limits of their own, both for when to fold and for how much
  // remains.
  const [threshold, maxVisibleLines] = automationOrigin
    ? [AUTOMATION_USER_MESSAGE_VISUAL_LINE_THRESHOLD, AUTOMATION_USER_MESSAGE_COLLAPSED_LINES]
    : [LONG_USER_MESSAGE_VISUAL_LINE_THRESHOLD, LONG_USER_MESSAGE_COLLAPSED_LINES]
  // Measured on the raw body, before quotes and commands are made into tokens. The threshold
  // decides whether to fold, the other number how many lines stay.
  if (kind !== 'user' || !mayExceedVisualLineThreshold(body, threshold)) return {}
  return { maxVisibleLines, visualLineCapacity: MIN_HALF_WIDTH_UNITS_PER_VISUAL_LINE }
}

/** Null for what is neither a question nor an answer. */
export function projectConversationShareMessage(
  clientId: string,
  message: NormalizedMessage,
  { maxVisibleLines, visualLineCapacity = MIN_HALF_WIDTH_UNITS_PER_VISUAL_LINE }: ShareFolding = {},
): ConversationShareMessage | null {
  const { kind, secondaryBody } = message
  if (kind !== 'user' && kind !== 'assistant') return null
  const attachments = attachmentsOf(message)
  // Optional fields are added just when they have a value, so a record has no empty list of
  // attachments.
  const common = {
    ...{ clientId, kind },
    ...(secondaryBody && { secondaryBody }),
    ...(attachments.length > 0 && { attachments }),
  }
  if (kind === 'assistant') {
    // Quotes in an answer stay in its text; just the marker lines go.
    return { ...common, body: message.quotesEncoded ? stripChatQuoteMarkerLines(message.body) : message.body }
  }
  const { body, quotesEncoded, pastedTextRanges, slashCommandRanges } = message
  // Quotes are looked for only if the message says that it encodes them; otherwise a text that
  // looks like one stays text.
  const all = buildVisibleSentInlineTokens(
    body,
    quotesEncoded ? parseChatQuoteSegments(body) : [],
    pastedTextRanges,
    slashCommandRanges,
  )
  const tokens = maxVisibleLines ? firstLinesOf(all, maxVisibleLines, visualLineCapacity) : all
  // Plain text needs no parts, `body` is enough. With a quote, a pasted block or a command,
  // `bodyParts` carries the pieces, and `body` the same shortened tokens as text.
  const hasPieces = tokens.some((token) => token.kind !== 'text')
  return {
    ...common,
    body: sentInlineTokensDisplayText(tokens),
    ...(hasPieces && { bodyParts: tokens.flatMap(bodyPartOf) }),
  }
}

function attachmentsOf({ attachments = [] }: NormalizedMessage): ConversationShareAttachment[] {
  // Whatever isn't an image becomes a `file` and loses its address, so just its name is left to
  // show.
  const all = attachments.map(({ kind, name, uri }): ConversationShareAttachment => {
    return kind === 'image' ? { kind, name, ...(uri && { uri }) } : { kind: 'file', name }
  })
  // Images first, then the others, each in the order they were attached.
  return [...all.filter(({ kind }) => kind === 'image'), ...all.filter(({ kind }) => kind !== 'image')]
}

function bodyPartOf(token: SentInlineToken): ConversationShareBodyPart[] {
  // An empty array makes the piece vanish in the caller's `flatMap`, so no empty parts arise.
  if (token.kind === 'text') return token.text ? [token] : []
  // A quote is pressed into one line: line breaks and runs of spaces become single spaces, as in
  // `What   was` and `said` giving `What was said`.
  const label =
    token.kind === 'quote'
      ? token.quote.text.replace(/\s+/g, ' ').trim()
      : token.kind === 'pasted'
        ? token.display
        : slashCommandDisplayLabel(token.text)
  return label ? [{ kind: token.kind, label }] : []
}

/** A quote, a pasted block and a command take a line each, however long they are. */
function firstLinesOf(tokens: readonly SentInlineToken[], lines: number, capacity: number): SentInlineToken[] {
  // New tokens are made for shortened text, so the ones handed in stay unchanged.
  const kept: SentInlineToken[] = []
  let left = lines
  for (const token of tokens) {
    if (left <= 0) break
    if (token.kind !== 'text') {
      kept.push(token)
      left -= 1
      continue
    }
    const text = truncateTextToVisualLines(token.text, left, capacity)
    if (text) kept.push({ kind: 'text', text })
    // Counts the whole text, not the shortened one. With 7 lines left, a text of 20 brings `left`
    // to -13, so the loop ends and nothing follows a text that was cut.
    left -= estimateTextVisualLineCount(text, capacity)
  }
  return kept
}
