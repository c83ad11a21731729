/*
 * Turns the stored rows of a session into the messages of its conversation. The rows are put in
 * order, tool calls are paired with their results, and each row is mapped by its role to no
 * message, one or two. Tool and question rows are built anew on each run, while the others come
 * from a cache that is tied to the row object. Passes over the whole list then change the messages
 * in place: plugin use is attached in a bot's thread, and repeated tool pictures are removed.
 */
import { messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { isSyntheticTriggerText } from 'tamber-shared/conversation/synthetic-triggers'
import type { MessageRow } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { isPrivateReply } from '@/labels/tasks/private-replies'
import { asRecord, readText, type UnknownRecord } from '@/lib/read-record'
import { readBotCollaborationMeta } from '../../presentation/messages/bot-collaboration-meta'
import { readBotDirectMessageMeta } from '../../presentation/messages/bot-direct-message-meta'
import { sortMessagesByCreatedAt } from '../../presentation/messages/message-order'
import { brumeAutoBridgeBatchCount, readMessageSourceGroup } from '../../presentation/messages/message-source'
import { buildMessageToolResultPairing } from '../../presentation/tools/tool-result-pairing'
import { parseBrumePersistedMessage } from '../../presentation/work/brume-cards'
import { stripGoalVerdictBlock } from '../../rich-text/streamed/goal-verdicts'
import {
  isPossibleStandaloneStopPrefix,
  stripInternalWebCitations,
} from '../../rich-text/streamed/streamed-text-filters'
import { errorMessage } from '../errors/error-message'
import { normalizeAskUser, normalizePlanReview } from '../requests/interaction-messages'
import { collectPluginInvocations, type PluginInvocationsByTurn, turnIdOf } from '../work/plugin-invocations'
import { readModelMismatch, readTurnCost, remoteMessageCompletesTurn } from '../work/turn-cost'
import { messageBase, readMessageStreaming } from './message-base'
import { readAutomationOrigin, readHookSource, readMessageSourceFields, readSessionOrigin } from './message-origins'
import type { NormalizedMessage } from './normalized-message'
import { dedupeToolImagesAgainstAssistantMarkdown } from './shown-media'
import { normalizeGoalCard, readAutoResumeCard, readSystemCard } from './system-cards'
import { normalizeThinking } from './thinking-message'
import { parseToolUse, toolMessage, toolResultContentToPreview } from './tool-message'
import { parseUserContent } from './user-content'

export interface NormalizeOptions {
  isSessionStreaming?: boolean
  sessionId?: string
  /** "bot" for a companion's thread. */
  sessionSource?: string
  /** The questions that the computer still lists as waiting. */
  pendingQuestionIds?: ReadonlySet<string>
  preserveSourceOrder?: boolean
  /** Questions and plans are shown by rows of their own; this shows their tool calls too. */
  includeInteractionTools?: boolean
  /** A turn that the computer will take up again, of which no row tells yet. */
  autoResumePending?: UnknownRecord | null
}

/**
 * Matched against the exact tool name. A further tool whose question has a row of its own must be
 * added here, or both the call and that row are shown.
 */
const INTERACTION_TOOLS = new Set(['AskUserQuestion', 'ExitPlanMode'])

/** The rows of a session as the messages of its conversation. A row may say nothing that is shown. */
export function normalizeRemoteMessages(
  rows: readonly MessageRow[],
  options: NormalizeOptions = {},
): NormalizedMessage[] {
  // Pairing, plugin use and the mapping all read this one list, so they agree on which row comes
  // first.
  const ordered = options.preserveSourceOrder ? rows : sortMessagesByCreatedAt(rows)
  const pairing = buildMessageToolResultPairing(ordered, { contentToPreview: toolResultContentToPreview })
  const messages = ordered.flatMap((row): NormalizedMessage | readonly NormalizedMessage[] => {
    switch (row.role) {
      case 'tool_use': {
        const isHidden = INTERACTION_TOOLS.has(parseToolUse(row).toolName) && !options.includeInteractionTools
        return isHidden ? [] : toolMessage(row, pairing)
      }
      case 'tool_result':
        // A result has no message of its own; the pairing hands it to the message of its call.
        return []
      case 'ask_user':
        // Not cached, because the outcome depends on which questions still wait, and that can
        // change while the row stays the same.
        return normalizeAskUser(row, options.pendingQuestionIds) ?? []
      default:
        // Later steps mark the messages, so each list gets its own.
        return knownMessages(row, options.sessionSource).map((message) => ({ ...message }))
    }
  })
  if (options.sessionSource === 'bot') attachPluginInvocations(messages, collectPluginInvocations(ordered, pairing))
  dedupeToolImagesAgainstAssistantMarkdown(messages)
  return messages
}

interface KnownMessages {
  language: string
  sessionSource: string | undefined
  messages: readonly NormalizedMessage[]
}
/** While an answer streams, all rows but one are the same as before. */
const known = new WeakMap<MessageRow, KnownMessages>()

/**
 * The cache goes by object identity, so a changed row must arrive as a new object; one altered in
 * place would keep its old messages. Language and session source are compared too, as both can
 * change the result for the same row. A row holds one entry, which a call with another source
 * replaces.
 */
function knownMessages(row: MessageRow, sessionSource?: string): readonly NormalizedMessage[] {
  const { language } = i18n
  const earlier = known.get(row)
  if (earlier?.language === language && earlier.sessionSource === sessionSource) return earlier.messages
  const messages = messagesOfRow(row, sessionSource)
  known.set(row, { language, sessionSource, messages })
  return messages
}

function messagesOfRow(row: MessageRow, sessionSource?: string): readonly NormalizedMessage[] {
  switch (row.role) {
    case 'user':
      return [userMessage(row)]
    case 'assistant':
      // A private reply leaves no trace in the conversation.
      return isPrivateReply(row) ? [] : assistantMessages(row, sessionSource)
    case 'thinking': {
      const thinking = normalizeThinking(row)
      return thinking ? [thinking] : []
    }
    case 'plan_review':
      return [normalizePlanReview(row)]
    case 'error':
      return [errorMessage(row, sessionSource)]
    default:
      // Every role not named in either switch ends here, so a new kind of row is shown as a system
      // message rather than dropped.
      return systemMessages(row)
  }
}

function attachPluginInvocations(messages: readonly NormalizedMessage[], turns: PluginInvocationsByTurn): void {
  for (const message of messages) {
    // The plugins of a turn go to user messages alone, found by the turn id of their row. The list
    // is copied, so messages never share one array.
    const invocations = message.kind === 'user' && turns.get(turnIdOf(message.source))
    if (invocations) message.pluginInvocations = [...invocations]
  }
}

function userMessage(row: MessageRow): NormalizedMessage {
  // A resumed turn is stored as a user row but shown as a card, so it must be caught before its
  // content is read as typed text.
  const resumed = readAutoResumeCard(row)
  if (resumed) return resumed
  // The text is taken out by itself because it becomes the body; the remaining members are spread
  // into the message under their own names.
  const { text, ...sent } = parseUserContent(row.content)
  const isSyntheticTrigger = row.agentMeta?.isSyntheticTrigger === true || isSyntheticTriggerText(text)
  // Here a system card does not replace the message: its type and data are added to it, unlike on
  // an assistant row.
  const systemCard = readSystemCard(row)
  // Later spreads win. The base sets align to "agent", and the line after it must follow to make
  // that "user".
  return {
    ...messageBase(row),
    ...{ kind: 'user', label: isSyntheticTrigger ? 'trigger' : 'user', align: 'user', body: text },
    ...sent,
    ...readMessageSourceFields(row),
    ...readSessionOrigin(row),
    ...readAutomationOrigin(row),
    ...readHookSource(row, text),
    ...companionMember(row),
    ...(isSyntheticTrigger && { isSyntheticTrigger }),
    ...(systemCard && { systemCardType: systemCard.systemCardType, systemCardData: systemCard.systemCardData }),
  } as NormalizedMessage
}

function companionMember(row: MessageRow): Pick<NormalizedMessage, 'companion'> {
  // The collaboration record is tried first, so a row with both records becomes a task.
  const task = readBotCollaborationMeta(row.agentMeta?.botCollaboration)
  if (task) return { companion: { kind: 'task', meta: task } }
  const message = readBotDirectMessageMeta(row.agentMeta?.botDirectMessage)
  return message ? { companion: { kind: 'direct-message', meta: message } } : {}
}

function assistantMessages(row: MessageRow, sessionSource?: string): readonly NormalizedMessage[] {
  const systemCard = readSystemCard(row)
  // The card takes the place of the answer, so cost, origin and text are not read for it.
  if (systemCard) return [systemCard]
  const meta = asRecord(row.agentMeta)
  const origin = asRecord(meta?.origin)
  const brumeCard = parseBrumePersistedMessage(
    row.content,
    origin?.senderLabel,
    brumeAutoBridgeBatchCount(origin),
    origin?.senderSessionId,
  )
  // The card's body wins even when it is empty, since only null or undefined falls through to the
  // answer's text.
  const body = brumeCard?.body ?? shownAnswerText(row)
  const goalCard = normalizeGoalCard(row)
  // Kept in a variable because it is spread into the message and also helps to decide whether the
  // turn is complete.
  const cost = readTurnCost(row)
  const sourceGroup = readMessageSourceGroup(meta)
  const message: NormalizedMessage = {
    ...messageBase(row),
    ...{ kind: 'assistant', label: 'assistant', body },
    ...cost,
    ...readModelMismatch(row),
    ...readMessageSourceFields(row),
    ...(sessionSource === 'bot' && companionMember(row)),
    ...(remoteMessageCompletesTurn(row, cost) && { turnCompleted: true }),
    ...(meta?.failedSamplingAttempt === true && { failedSamplingAttempt: true }),
    ...(meta?.explicitDelivery === true && { explicitDelivery: true }),
    ...(readMessageStreaming(row) && { isStreaming: true as const }),
    ...(brumeCard && { brumeCard }),
    ...(sourceGroup && { sourceGroup }),
  }
  // One row can give two messages here. With key "k1" and some text, the answer comes first as
  // "k1" and the goal follows as "k1:goal", so the two keys differ.
  if (!goalCard) return [message]
  // The text that came with a goal must not be lost to its card.
  return body.trim() === '' ? [goalCard] : [message, { ...goalCard, key: `${goalCard.key}:goal` }]
}

/** Without what models write for machines: sources in private marks, tokens that end a text, verdicts on a goal. */
function shownAnswerText(row: MessageRow): string {
  const text = messageContentToPreview(row.content)
  // The beginning of an answer may still turn out to be such a token alone.
  if (readMessageStreaming(row) && isPossibleStandaloneStopPrefix(text)) return ''
  // Citations are removed first, and the verdict block is looked for in what remains.
  return stripGoalVerdictBlock(stripInternalWebCitations(text))
}

function systemMessages(row: MessageRow): readonly NormalizedMessage[] {
  // A system card is preferred to a goal card when the row could give both.
  const card = readSystemCard(row) ?? normalizeGoalCard(row)
  if (card) return [card]
  const body = messageContentToPreview(row.content)
  const label = `system:${readText(row.role) ?? ''}`
  // A row with nothing but white space gives no message; one with the role "notice" and some text
  // gets the label "system:notice".
  return body.trim() === '' ? [] : [{ ...messageBase(row), kind: 'system', label, body }]
}
