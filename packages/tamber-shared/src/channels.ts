/*
 * Ties host channels to the types of their arguments and answers, and gathers the channel names
 * into one allowlist. The types serve the compiler alone: at run time a call is an object holding
 * a channel string. While the module loads, channelsOf walks HOST with its groups, and the
 * allowlist joins the result with the plain list and the two subscription channels. A call added
 * to HOST is therefore allowed without a second entry, while a channel used by its bare name has
 * to be listed by hand.
 */
import type { AgentKind } from './agent-kind.ts'
import type {
  AccountUsage,
  AgentCapabilities,
  AgentSwitchIntent,
  AtResource,
  BrumeCreateWorker,
  BrumeEnableOptions,
  BrumePolicy,
  BrumeSettings,
  BrumeWorker,
  CodexLimits,
  ContextUsage,
  CreateSessionRequest,
  CreateSessionResult,
  GoalLimits,
  GoalStatus,
  HistoryDetailPage,
  HistoryViewPage,
  HistoryWorkReference,
  InputProjection,
  LearnRequest,
  McpAppRequest,
  MessageRow,
  NewSessionDefaults,
  NewSessionDraftPref,
  ProviderDirectory,
  QueuedTextMessage,
  RewindPreview,
  ScheduleRun,
  SearchRequest,
  SearchResponse,
  SessionHistoryPage,
  SessionHistoryRequest,
  SessionModelPref,
  SessionPatch,
  SessionRecord,
  SlashCommand,
  TextFilePreview,
  UsageCost,
  VoiceDictionarySnapshot,
  WorktreeCreateRequest,
  WorktreeCreateResult,
  WorktreeEligibility,
} from './records.ts'

/** A host channel with the types of its argument list and its answer. */
export interface HostCall<Args extends unknown[], Result> {
  /**
   * The mark by which channelsOf tells a call from a group of calls. A group inside HOST must have
   * no member named channel, or the walk would take the group for a call and miss the calls in it.
   */
  channel: string
  /**
   * Never filled in, so reading it gives undefined. It puts both type parameters to use:
   * TypeScript compares by structure, and without it calls with different arguments would be
   * interchangeable. A generic function can infer [string] and SessionRecord from HOST.getSession,
   * though the object holds only its channel.
   */
  types?: (...args: Args) => Result
}
/**
 * Once one type argument is written out, TypeScript infers none of the others, so Result needs its
 * default: setExtraDirs names only its arguments and answers with void. Nothing is checked against
 * these types at run time.
 */
const call = <Args extends unknown[], Result = void>(channel: string): HostCall<Args, Result> => ({ channel })

/**
 * The text 'ultrafast' is truthy, so a plain truth test counts it with true, while a comparison
 * with true leaves it out. Code that must tell the three settings apart has to compare with the
 * text.
 */
export type FastMode = boolean | 'ultrafast'
export type PermissionMode = 'ask' | 'default' | 'acceptEdits' | 'plan' | 'auto' | 'bypassPermissions'
/**
 * The compiler takes any string for it, so mixed-up ids go unreported. In brume.archiveWorker the
 * lead's session id comes first, then a workerId that is typed as a plain string.
 */
type Id = string // session id unless the line says otherwise

export const DL_SUBSCRIBE_CHANNEL = 'device-link:subscribe'
export const DL_UNSUBSCRIBE_CHANNEL = 'device-link:unsubscribe'

/**
 * An entry is a call or a plain object that groups calls; channelsOf relies on this. Literal types
 * pin an argument to one value: forceReload takes false alone, and input.stop may go without
 * options but, given them, needs both flags as true. An answer typed unknown has to be examined by
 * the caller, and one that may be null needs that case handled. Within input, steer answers with a
 * boolean, the others with a projection.
 */
export const HOST = {
  // Sessions
  createSession: call<[CreateSessionRequest], CreateSessionResult>('tamber:create-session'),
  getSession: call<[Id], SessionRecord>('local-db:sessions:get'),
  searchConversations: call<[SearchRequest], SearchResponse>('local-db:sessions:search'),
  regenerateSessionTitle: call<[Id]>('tamber:regenerate-session-title'),
  setExtraDirs: call<[Id, dirs: string[]]>('tamber:set-extra-dirs'),
  clearSessionAttention: call<[Id, reason: 'explicit']>('notification:clear-session-attention'),
  createSideChat: call<[mainId: Id], SessionRecord>('tamber:side-chat:create'),
  listSideChats: call<[mainId: Id], SessionRecord[]>('tamber:side-chat:list'),
  predictNextPrompt: call<
    [{ sessionId: Id; agentKind: AgentKind; turnGen: 0; completionRevision: number; cacheOnly: boolean }],
    { prompt: string | null }
  >('tamber:predict-next-prompt'),
  retryImageDelivery: call<[imageId: string]>('tamber:image-delivery:retry'),

  // Agent, model, permission
  getCapabilities: call<[AgentKind], AgentCapabilities>('tamber:get-capabilities'),
  listAvailableAgents: call<[], AgentKind[]>('tamber:list-available-agents'),
  getSessionAgentSwitchIntent: call<[Id], AgentSwitchIntent | null>('tamber:get-session-agent-switch-intent'),
  setEffort: call<[Id, effort: string]>('tamber:set-effort'),
  setFastMode: call<[Id, FastMode]>('tamber:set-fast-mode'),
  setPermissionMode: call<[Id, PermissionMode]>('tamber:set-permission-mode'),
  applySessionModelPref: call<[SessionModelPref]>('tamber:session-model-pref:apply'),

  // Input queue: every operation answers with the projection after it
  input: {
    enqueue: call<
      [Id, QueuedTextMessage, { sendAtMs: number; expectedClearBoundaryMs?: number | null }],
      InputProjection
    >('tamber:input:enqueue'),
    steer: call<[Id, QueuedTextMessage, { touchUserSend: true }], boolean>('tamber:input:steer'),
    resume: call<[Id], InputProjection>('tamber:input:resume'),
    stop: call<[Id, { keepQueue: true; pauseQueue: true }?], InputProjection>('tamber:input:stop'),
    updateContent: call<[Id, clientId: string, QueuedTextMessage], InputProjection>('tamber:input:update-content'),
    move: call<[Id, clientId: string, beforeIndex: number], InputProjection>('tamber:input:move'),
    remove: call<[Id, clientId: string], InputProjection>('tamber:input:remove'),
    setEditLock: call<[Id, clientId: string, locked: boolean], InputProjection>('tamber:input:set-edit-lock'),
    retryError: call<[Id], InputProjection>('tamber:input:retry-error'),
    clearError: call<[Id], InputProjection>('tamber:input:clear-error'),
    cancelUsageWait: call<[Id], InputProjection>('tamber:input:cancel-usage-wait'),
  },
  rewindPreview: call<[Id, clientId: string], RewindPreview>('tamber:rewind:preview'),
  rewindCommit: call<[Id, clientId: string, { requireLatestUser?: true; allowFileRestore?: false }], SessionPatch>(
    'tamber:rewind:commit',
  ),

  // Goals and learning
  goal: {
    set: call<[{ sessionId: Id; objective: string; limits?: GoalLimits }], GoalStatus>('tamber:goal:set'),
    pause: call<[Id], GoalStatus | null>('tamber:goal:pause'),
    resume: call<[Id], GoalStatus | null>('tamber:goal:resume'),
    clear: call<[Id], null>('tamber:goal:clear'),
  },
  startLearn: call<[LearnRequest], { runId: string }>('learn:start'),

  // Palettes
  listAgentCommands: call<
    [AgentKind, { sessionId?: Id }?],
    { success: boolean; commands: SlashCommand[]; error?: string }
  >('tamber:list-agent-commands'),
  listAgentSkills: call<
    [AgentKind, { workingDir?: string; forceReload: false; sessionId?: Id }],
    { success: boolean; skills: SlashCommand[]; error?: string }
  >('tamber:list-agent-skills'),
  listDesktopCommands: call<[], { success: boolean; commands: SlashCommand[] }>('tamber:list-desktop-commands'),
  scanAtResources: call<
    [AgentKind, { workingDir: string; cap: number; query?: string }],
    { success: boolean; items: AtResource[]; truncated: boolean; error?: string }
  >('tamber:scan-at-resources'),

  // Providers and prices
  listProviders: call<[], ProviderDirectory>('tamber:provider:list'),
  getModelPricing: call<
    [],
    Record<string, { inputUsdPerMtok: number; outputUsdPerMtok: number; costDiscount?: number }>
  >('tamber:get-model-pricing'),
  getApiKeyPresent: call<[], { present: boolean }>('tamber:get-api-key-present'),

  // Defaults of new sessions
  getNewTamberDefaults: call<[AgentKind], NewSessionDefaults & { settled: boolean; worktreeEnabled: boolean }>(
    'tamber:get-new-tamber-defaults',
  ),
  applyNewTamberDraftPref: call<[NewSessionDraftPref]>('tamber:apply-new-tamber-draft'),
  applyNewTamberWorktreePref: call<[enabled: boolean], { enabled: boolean }>('tamber:apply-new-tamber-worktree'),
  getNewTamberWorktreeBranchPref: call<[baseRepo: string], WorktreeBranchPref | null>(
    'tamber:new-tamber-worktree-branch:get',
  ),
  applyNewTamberWorktreeBranchPref: call<[baseRepo: string, sourceBranch: string], WorktreeBranchPref>(
    'tamber:new-tamber-worktree-branch:apply',
  ),

  // Worktrees and files
  worktree: {
    detectCwd: call<[workingDir: string], WorktreeEligibility>('worktree:detect-cwd'),
    listBranches: call<[baseRepo: string], { branches: string[] }>('worktree:list-branches'),
    create: call<[WorktreeCreateRequest], WorktreeCreateResult>('worktree:create'),
  },
  readTextFilePreview: call<[{ path: string; allowFileTransfer: true }], TextFilePreview>('fs:read-text-preview'),

  // Usage
  getContextUsage: call<
    [
      Id,
      {
        /**
         * All six settings are required beside the session id, so a caller must know them before
         * it asks. Unlike brume.getCollabPolicy, this call takes no null for workingDir.
         */
        agentKind: AgentKind
        workingDir: string
        model: string
        effort: string
        permissionMode: PermissionMode
        fastMode: FastMode
      },
    ],
    ContextUsage
  >('tamber:usage:context'),
  getClaudeSessionRoute: call<[Id], 'gateway' | 'subscription' | null>('tamber:usage:claude-session-route'),
  getCodexRateLimits: call<[providerId?: string], CodexLimits>('tamber:usage:codex-rate-limits'),
  getAccountUsage: call<['codex' | 'claude-code', providerId?: string], AccountUsage>('tamber:usage:account'),
  getSessionEstimatedValue: call<[Id, { includeBreakdown: true; clientId?: string }], UsageCost>(
    'local-db:messages:estimatedSessionValue',
  ),
  resetCodexRateLimits: call<
    [idempotencyKey: string, providerId?: string],
    { outcome: 'reset' | 'nothingToReset' | 'noCredit' | 'alreadyRedeemed'; rateLimits?: CodexLimits }
  >('tamber:usage:codex-reset'),
  setCodexResetAutoUse: call<[CodexResetRule, accountKey: string, providerId: string], CodexLimits>(
    'tamber:usage:codex-reset-auto-use',
  ),
  getUsageWidgetSnapshot: call<[], { ok: true; snapshot: unknown }>('device-link:usage-widget:snapshot'),
  getVoiceDictionary: call<[], VoiceDictionarySnapshot>('device-link:voice:dictionary-get'),

  // Schedules
  listScheduleRuns: call<[scheduleId: string, limit: number], ScheduleRun[]>('tamber:schedule:list-runs'),
  markRunRead: call<[runId: string]>('tamber:schedule:mark-run-read'),

  // Brume teams
  brume: {
    enable: call<[leadId: Id, BrumeEnableOptions], { workerSessionId: Id | null }>('tamber:brume:enable'),
    createWorker: call<[BrumeCreateWorker], { workerSessionId: Id | null }>('tamber:brume:create-worker'),
    archiveWorker: call<[leadId: Id, workerId: string]>('tamber:brume:archive-worker'),
    listWorkers: call<[leadId: Id], BrumeWorker[]>('tamber:brume:list-workers'),
    getCollabPolicy: call<[workingDir: string | null, kind: 'project' | 'dialogue'], BrumePolicy>(
      'tamber:brume:get-collab-policy',
    ),
    getCollaborationSettings: call<[], BrumeSettings>('tamber:brume:get-collaboration-settings'),
    listExecutionDevices: call<[], unknown>('tamber:brume:execution-devices'),
    getWorkerRoles: call<[], unknown>('tamber:worker-roles:get'),
    applyWorkerRoles: call<[mutation: unknown]>('tamber:worker-roles:apply'),
    getTeamByWorkerSession: call<[workerId: Id], { leadSessionId: Id } | null>(
      'tamber:brume:get-team-by-worker-session',
    ),
  },

  // History view and references
  messagesView: call<[Id, { cursor?: string }], HistoryViewPage | null>('local-db:messages:view'),
  messagesWorkDetails: call<[Id, HistoryWorkReference, { cursor?: string }], HistoryDetailPage>(
    'local-db:messages:work-details',
  ),
  messagesViewIntent: call<[Id, HistoryWorkReference[]]>('local-db:messages:view-intent'),
  sessionHistory: call<[SessionHistoryRequest], SessionHistoryPage>('local-db:messages:history'),
  sessionReferenceCapability: call<[], { supported: true; version: 1 }>('tamber:session-reference:caps'),

  // Others
  mcpApp: call<[Id, McpAppRequest], unknown>('tamber:mcp-apps:v1'),
  listBotDirectMessages: call<[{ threadId: string; botId: string; limit: number; before?: string }], MessageRow[]>(
    'local-db:bots:direct-messages:list',
  ),
  getProjectAliases: call<[], unknown>('sidebar-settings:get-project-aliases'),
}

/**
 * Goes whole as the first argument of setCodexResetAutoUse, so even a rule with enabled false
 * carries a window and a number of credits. That call requires a provider id, which
 * getCodexRateLimits and resetCodexRateLimits let the caller leave out.
 */
export interface CodexResetRule {
  enabled: boolean
  window: 'any' | 'primary' | 'secondary'
  keepCredits: number
}
/**
 * The getter is asked by baseRepo alone and may answer null instead of this. The apply call takes
 * baseRepo and sourceBranch and answers with the full record; the revision comes only with answers
 * and is never an argument.
 */
export interface WorktreeBranchPref {
  baseRepo: string
  sourceBranch: string
  revision: number
}

/** Further channels; with HOST's they are all that a phone may invoke. */
const NAMED_CHANNELS = [
  'tamber:send',
  'tamber:set-model',
  'tamber:switch-session-agent',
  'tamber:list-active',
  'tamber:input:get-projection',
  'tamber:input:update-text',
  'tamber:goal:get-status',
  'tamber:get-pending-interactions',
  'tamber:resolve-interaction',
  'tamber:schedule:list',
  'tamber:schedule:list-sidebar-index-runs',
  'tamber:schedule:create',
  'tamber:model-favorites:get',
  'tamber:model-favorites:apply',
  'tamber:subscription-accounts',
  'tamber:usage:claude-subscription',
  'tamber:usage:xai-subscription',
  'tamber:provider-share:received-catalogs',
  'provider-group:remote',
  'tamber:brume:execution-devices',
  'tamber:worker-roles:get',
  'tamber:worker-roles:apply',
  'tamber:bot-delegations:list',
  'tamber:companion-cloud:caps',
  'tamber:companion-cloud:targets',
  'tamber:companion-cloud:hand-over',
  'tamber:remote-resources:manifest',
  'tamber:remote-resources:list',
  'tamber:remote-resources:get',
  'tamber:remote-resources:invoke',
  'tamber:shared-task',
  'tamber:task-copy',
  'tamber:machine:status',
  'tamber:setup-snapshot',
  'tamber:setup-transfer',
  'local-db:sessions:list',
  'local-db:sessions:get-many',
  'local-db:sessions:patch-meta',
  'local-db:messages:list',
  'local-db:messages:around',
  'local-db:messages:around-client-id',
  'local-db:bots:get',
  'local-db:bots:dm-thread:list',
  'local-db:bots:dm-thread:ensure',
  'local-db:project-aliases:list',
  'local-db:task-tags:execute',
  'sidebar-settings:get-project-order',
  'sidebar-settings:apply-project-order',
  'wisps:composer-list',
  'worktree:discard-precreated',
  'worktree:cancel-precreated',
  'worktree:removal-preview',
  'fs:list-dir',
  'fs:stat-path',
  'file-browser:remote-op',
  'git-review:remote-op',
  'git-context:pr-refs:list',
  'git-context:pr-refs:manage',
  'git-context:pr-status',
  'git-context:mr-status',
  'git-context:github-read',
  'device-link:media:fetch',
  'device-link:file-peer',
  'device-link:remote-desktop:v1',
  'device-link:plugin-oauth:v3',
  'device-link:plugin-sync:v1',
  'device-link:skein-switch:v1',
  'device-link:voice:credential-sync',
  'device-link:voice:dictionary-learning',
  'device-link:voice:transcribe',
]
/**
 * Works at any depth: HOST.createSession yields one name, the group HOST.goal its four. Order is
 * kept and repeats stay in. Each entry must be an object, since the in operator throws on a text
 * or number, which would stop the module from loading.
 */
const channelsOf = (calls: object): string[] =>
  Object.values(calls).flatMap((entry) => ('channel' in entry ? [entry.channel as string] : channelsOf(entry)))

/**
 * Has to stand below HOST, NAMED_CHANNELS and channelsOf, because constants cannot be read before
 * their own lines have run. The set folds repeats: the execution devices channel and the two
 * worker role channels are in both HOST and NAMED_CHANNELS, so taking one out of a single list
 * leaves it allowed. Lookups match whole names; a shared prefix admits nothing.
 */
export const REMOTE_INVOKE_ALLOWLIST = new Set([
  DL_SUBSCRIBE_CHANNEL,
  DL_UNSUBSCRIBE_CHANNEL,
  ...NAMED_CHANNELS,
  ...channelsOf(HOST),
])
export const SESSION_LIST_LIMIT = 200
/**
 * Ordered from largest to smallest, so code that takes the entries in turn moves to ever smaller
 * pages. Importers share this one array; sorting it in place would change it for all.
 */
export const MESSAGE_PAGE_SIZES = [20, 10, 5, 1]
