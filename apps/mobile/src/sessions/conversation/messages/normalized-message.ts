import type { MessageRow } from 'tamber-shared/records'
import type { RemoteMoney } from 'tamber-shared/remote-money'
import type { ToolResultFile } from 'tamber-shared/tool-calls/tool-result-files'
import type { PayloadMedia } from 'tamber-shared/tool-calls/tool-result-payload'
import type { UnknownRecord } from '@/lib/read-record'
import type { SentPastedTextRange, SentTextRange } from '../../composer/document/sent-text-ranges'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { AgentInputReference } from '../../composer/references/agent-input-references'
import type { PersistedSessionReferenceMetadata } from '../../outbox/references/session-reference-metadata'
import type { BotCollaborationMeta } from '../../presentation/messages/bot-collaboration-meta'
import type { BotDirectMessageMeta } from '../../presentation/messages/bot-direct-message-meta'
import type { MessageAttachment } from '../../presentation/messages/message-payload'
import type {
  MessageSourceDevice,
  MessageSourceGroup,
  MessageSourcePlugin,
  MobileImPlatform,
} from '../../presentation/messages/message-source'
import type { ToolDiff } from '../../presentation/tools/tool-diff'
import type { MobileToolInputProjection } from '../../presentation/tools/tool-input-projection'
import type { BrumeCard } from '../../presentation/work/brume-cards'
import type { AgentTaskStatus } from '../agents/agent-task-updates'
import type { PluginInvocation } from '../work/plugin-invocations'

/** What the user sent besides the text. */
export interface SentUserMembers {
  attachments?: MessageAttachment[]
  replyQuote?: ChatReplyQuote
  /** The text holds quoted passages in their wire form. */
  quotesEncoded?: boolean
  pastedTextRanges?: SentPastedTextRange[]
  slashCommandRanges?: SentTextRange[]
  agentReferences?: AgentInputReference[]
  sessionReferences?: PersistedSessionReferenceMetadata[]
}

/** Who or what sent a message. */
export interface MessageSourceMembers {
  sourceDevice?: MessageSourceDevice
  sourcePlugin?: MessageSourcePlugin
  sharedAuthorName?: string
  sharedAuthorMemberId?: string
  sharedAuthorAccountId?: string
}

/** A message that came in from a messaging platform, as it looked there. */
export interface HookSource {
  im: MobileImPlatform
  userText: string
  userTextContent: boolean
  channelName?: string
  threadContext?: { author: string; text: string; isBot?: true }[]
}

export interface TurnCost {
  turnTotalTokens?: number
  turnMoney?: RemoteMoney
  turnCostUsd?: number
}

export type NormalizedMessageKind = 'user' | 'assistant' | 'tool' | 'thinking' | 'system' | 'ask_user' | 'plan_review'

/** One message of a conversation, the shape that every later stage reads. */
export interface NormalizedMessage extends SentUserMembers, MessageSourceMembers, TurnCost {
  key: string
  /** The row that it was made from; never changed. */
  source: MessageRow
  kind: NormalizedMessageKind
  role: string
  /** "user" on what a person typed, the tool's name on a tool call, otherwise a short classifier. */
  label: string
  body: string
  align: 'user' | 'agent'
  createdAt: string

  /** A tool call's result, or the plan below a reviewer's words. */
  secondaryBody?: string
  isStreaming?: true
  systemCardType?: string
  systemCardData?: UnknownRecord
  /** Sent by the system on the user's behalf. */
  isSyntheticTrigger?: boolean
  /** The text that closes its turn. */
  isTurnFinalAssistant?: boolean
  turnCompleted?: boolean
  /** Text of an attempt that failed; never an answer. */
  failedSamplingAttempt?: boolean
  /** A reply to the user even where the agent only comments on its work. */
  explicitDelivery?: boolean
  /** With its secrets masked. */
  rawError?: string
  modelMismatch?: { selected: string; actual: string }
  brumeCard?: BrumeCard
  companion?: { kind: 'task'; meta: BotCollaborationMeta } | { kind: string; meta: BotDirectMessageMeta }
  sourceGroup?: MessageSourceGroup
  sessionOrigin?: { senderSessionId?: string; senderSessionTitle?: string; senderBotName?: string }
  automationOrigin?: { scheduleId?: string; scheduleName?: string }
  hookSource?: HookSource
  /** The plugins that the turn opened by this message used. */
  pluginInvocations?: PluginInvocation[]

  /** False while a call may still be running. */
  toolSettled?: boolean
  settledAt?: string
  diff?: ToolDiff
  media?: PayloadMedia[]
  files?: ToolResultFile[]
  cardIds?: string[]
  /** Those of them that stand at the end of the turn. */
  turnEndCardIds?: string[]
  agentTaskStatus?: AgentTaskStatus
  /** Stands for an input that was too large to keep. */
  toolInputProjection?: MobileToolInputProjection
}
