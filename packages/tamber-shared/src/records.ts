/** A record of the other side of which only the named members are relied on; the rest is read field by field. */
export interface OpenRecord {
  [member: string]: unknown
}

/** A session as the host lists it. */
export interface SessionRecord extends OpenRecord {
  id: string
  title: string
  status: 'active' | 'archived' | 'deleted'
  createdAt: string
  updatedAt: string
}
export type SessionPatch = Partial<SessionRecord>

/** A row of a session's history. `id` is the host's; `clientId` that of the input which caused it. */
export interface MessageRow extends OpenRecord {
  id?: string
  clientId?: string
  sessionId?: string
  role: string
  content: unknown
  toolUseId?: string | null
  agentMeta?: OpenRecord | null
  createdAt: string
}

/** What an agent asks; its further members depend on the kind. */
export interface InteractionRequest extends OpenRecord {
  kind: string
  requestId: string
  revision?: number
}
/** A request that waits for an answer. */
export interface PendingInteraction extends OpenRecord {
  request: InteractionRequest
  /** Client id of the row that keeps the outcome of an asynchronous question. */
  persistId?: string
}

/** One input of the user, with all that the host needs to run the turn. */
export interface QueuedTextMessage extends OpenRecord {
  clientId: string
  /** What the agent reads. */
  text: string
  uiLanguage: string
  classicalStyle?: string
  /** JSON of what the user sees of it: text, attachments, quotes and ranges. */
  persistedContent: string
  files?: OpenRecord[]
  agentReferences?: OpenRecord[]
  model: string
  effort: string
  permissionMode: string
  workingDir: string
  /** The message as a phone shows it until the host has written its row. */
  chatMessage: OpenRecord & { clientId: string; role: 'user'; content: string; createdAt: string }
  createOpts: OpenRecord
}

export type AccountUsage = OpenRecord
export type AgentCapabilities = OpenRecord
export type AgentSwitchIntent = OpenRecord
export type AgentTaskUpdate = OpenRecord
export type AtResource = OpenRecord
export type BrumeCreateWorker = OpenRecord
export type BrumeEnableOptions = OpenRecord
export type BrumePolicy = OpenRecord
export type BrumeSettings = OpenRecord
export type BrumeWorker = OpenRecord
export type CodexLimits = OpenRecord
export type ContextUsage = OpenRecord
export type CreateSessionRequest = OpenRecord
export type CreateSessionResult = OpenRecord
export type GoalLimits = OpenRecord
export type GoalStatus = OpenRecord
export type InputProjection = OpenRecord
export type LearnRequest = OpenRecord
export type McpAppRequest = OpenRecord
export type NewSessionDefaults = OpenRecord
export type NewSessionDraftPref = OpenRecord
export type RewindPreview = OpenRecord
export type ScheduleRun = OpenRecord
export type SearchRequest = OpenRecord
export type SearchResponse = OpenRecord
export type SessionHistoryPage = OpenRecord
export type SessionHistoryRequest = OpenRecord
export type SessionModelPref = OpenRecord
export type SlashCommand = OpenRecord
export type TextFilePreview = OpenRecord
export type UsageCost = OpenRecord
export type VoiceDictionarySnapshot = OpenRecord
export type WorktreeCreateRequest = OpenRecord
export type WorktreeCreateResult = OpenRecord
export type WorktreeEligibility = OpenRecord

/** A plugin as the composer offers it. */
export interface ComposerPlugin extends OpenRecord {
  enabled: boolean
  instanceKey?: string
  manifest: OpenRecord & { id: string; command?: string }
}

/** The providers of one computer. Without `providerContinuity` the host sets no limit to the list's life. */
export interface ProviderDirectory<Provider = unknown> {
  providers: Provider[]
  providerOrder?: string[]
  providerContinuity?: { stale: boolean; remainingMs: number }
  modelVisibilityOverrides?: Record<string, boolean>
}

export type HistoryWorkLine =
  | { kind: 'thinking'; key: string; text: string; truncated?: true }
  | {
      kind: 'tool'
      key: string
      toolName: string
      descriptor: Record<string, unknown>
      status: 'running' | 'done'
      hasError?: true
      /** The plugin that was called. */
      wisp?: { id: string; tool: string }
    }

/** Stands for a run of thinking and tool rows; the rows themselves are read when somebody opens it. */
export interface HistoryWorkSummary {
  key: string
  anchorClientId?: string
  /** Only on the work of a subagent: the call that started it. */
  parentToolUseId?: string
  model?: string
  firstMessageId: string
  lastMessageId: string
  /** Set when some of the rows are still being written and have no lasting id yet. */
  firstStoredMessageId?: string
  lastStoredMessageId?: string
  liveMessageIds?: string[]
  startedAtMs: number
  endedAtMs: number
  artifacts?: Record<string, unknown>[]
  messageCount: number
  toolCount: number
  isStreaming: boolean
  /** Changes with every change of any of its rows. */
  revision: string
  /** The newest rows of work that goes on, which can be opened alone. */
  preview?: HistoryWorkSummary
  lines?: HistoryWorkLine[]
}

/** Names a piece of work to the computer. */
export type HistoryWorkReference = Pick<
  HistoryWorkSummary,
  | 'key'
  | 'firstMessageId'
  | 'lastMessageId'
  | 'firstStoredMessageId'
  | 'lastStoredMessageId'
  | 'liveMessageIds'
  | 'parentToolUseId'
>

/** A row as histories hold it: always with both ids. */
export interface HistoryRow extends MessageRow {
  id: string
  clientId: string
}

export interface HistoryMessagesItem {
  type: 'messages'
  key: string
  messages: HistoryRow[]
  /** What a subagent did, under the call that started it. */
  deferred?: HistoryWorkSummary
}
export interface HistoryWorkItem {
  type: 'work'
  key: string
  summary: HistoryWorkSummary
  /** Stand in its place, in order. */
  children?: HistoryViewItem[]
}
export type HistoryViewItem = HistoryMessagesItem | HistoryWorkItem

export interface HistoryViewPage {
  /** Oldest first. */
  items: HistoryViewItem[]
  hasMore: boolean
  /** Of the next older page. */
  nextCursor: string | null
}
export interface HistoryDetailPage {
  messages: HistoryRow[]
  hasMore: boolean
  nextCursor: string | null
}
