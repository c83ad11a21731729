/*
 * Offers the host of one computer as named functions, each of which ends in a call on a channel.
 * The account signed in at creation is captured once; `invoke` compares it with the present one
 * before a call leaves, and steps that wait in between check again. Outgoing text passes through
 * plugin expansion, which may first ask the host for its plugins. File reads go through `fileOp`
 * into the remote file reader, and the plain calls come ready-made from `bindHostCalls`, some of
 * them regrouped or wrapped here.
 */
import type { AgentKind } from 'tamber-shared/agent-kind'
import { type FastMode, HOST, REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import { readHistoryPage, readHistoryRow } from 'tamber-shared/history/read-history'
import { readFitting } from 'tamber-shared/read-record'
import type {
  ComposerPlugin,
  GoalStatus,
  HistoryWorkReference,
  InputProjection,
  MessageRow,
  PendingInteraction,
  SessionPatch,
  SessionRecord,
} from 'tamber-shared/records'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { i18n } from '@/i18n/i18n'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { CodedError, WordedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { readMessageRow } from '../remote-sync/read-message-row'
import { pendingWispCardFormDelivery } from './calls/card-form-deliveries'
import { expandPluginText, readComposerPlugins, startsWithPluginCommand } from './calls/composer-plugins'
import { bindHostCalls, type HostInvoke } from './calls/host-calls'
import { createRemoteFileReads, type RemoteFileAnswer } from './files/remote-file-reads'

export const MOBILE_TAMBER_CHANNELS: readonly string[] = [...REMOTE_INVOKE_ALLOWLIST]

export const SUBSCRIPTION_USAGE_CHANNELS = {
  claude: 'tamber:usage:claude-subscription',
  xai: 'tamber:usage:xai-subscription',
} as const

export interface MobileTamberTransportOptions {
  deviceId?: string | null
  invoke: (deviceId: string, channel: string, args?: unknown[]) => Promise<unknown>
  isCurrent?: () => boolean
}
export interface OutgoingMessageRecord {
  content: string | Record<string, unknown>[]
  [member: string]: unknown
}
export type OutgoingMessage = string | OutgoingMessageRecord
export type MobileTamberTransport = ReturnType<typeof createMobileTamberTransport>

/**
 * One computer's host, as named operations. Cheap to make; it belongs to the account that was signed in when it was made
 * and refuses everything once that changed.
 */
export function createMobileTamberTransport(options: MobileTamberTransportOptions) {
  const deviceId = options.deviceId ?? ''
  // Taken once and kept: later checks compare against this owner, so a transport does not move
  // over to the next account.
  const owner = getMobileAuthOwner()
  // The generation makes the key differ between two sign-ins of one account, which drops the file
  // addresses learned before. `cacheScope` has no generation, so copies on the phone are found
  // again after signing in anew.
  const ownerKey = JSON.stringify([owner.accountKey, owner.generation])
  const cacheScope = owner.accountId ? JSON.stringify([getActiveMobileSessionRealm(), owner.accountId]) : undefined
  const isShared = isSharedTaskPeer(deviceId)
  // A caller without its own `isCurrent` yields undefined here, which counts as current; just an
  // explicit false ends it.
  const isCurrent = () => isMobileAuthOwnerCurrent(owner) && options.isCurrent?.() !== false
  const check = (refusal: string) => {
    if (!isCurrent()) throw new CodedError('SUPERSEDED', refusal)
  }
  const invoke: HostInvoke = async <Result>(channel: string, args: unknown[] = []) => {
    // Tested before the account, so a transport without a computer gives this error even after a
    // change of sign-in.
    if (!deviceId) throw new Error('remote device id is required')
    check('Remote call superseded')
    // The answer is not checked again here. Whoever uses it for a further step must call `check`
    // after the await, as the plugin list does.
    return options.invoke(deviceId, channel, args) as Promise<Result>
  }

  async function listComposerPlugins(workingDir?: string): Promise<ComposerPlugin[]> {
    check('Plugin catalog read superseded')
    // Without a directory the argument is left out altogether, not sent as undefined.
    const reply = await invoke('wisps:composer-list', workingDir === undefined ? [] : [workingDir])
    // The list comes from the computer as the earlier account saw it, so it must not expand text
    // after a switch.
    check('Plugin catalog read superseded')
    return readComposerPlugins(reply)
  }
  // The list is passed as a function, so the host is asked just when the expansion calls for it.
  const expand = async (text: string, workingDir?: string) =>
    isShared ? text : expandPluginText(text, () => listComposerPlugins(workingDir))

  async function expandMessage(sessionId: string, message: OutgoingMessage, workingDir: unknown) {
    const text = leadingText(message)
    // The cheap tests come first: ordinary messages leave here without a request for the session
    // or the plugins.
    if (isShared || text === null || !startsWithPluginCommand(text)) return message
    // The host is asked for the session's directory when the caller named none. A missing session
    // leaves it undefined, and the plugins are then listed without a directory.
    const directory = workingDir ?? (await invoke<SessionRecord>(HOST.getSession.channel, [sessionId]))?.workingDir
    return withLeadingText(message, await expand(text, typeof directory === 'string' ? directory : undefined))
  }

  // File operations report a lost account as `FILE_PEER_CANCELLED`, the code that the file reader
  // uses as well, instead of the `SUPERSEDED` that `invoke` throws. That is why both tests are
  // made here ahead of it, and the account is tested once more when the answer is in.
  const fileOp = async <Answer = RemoteFileAnswer>(request: { op: string; [member: string]: unknown }) => {
    if (!deviceId) throw new Error('remote device id is required')
    if (!isCurrent()) throw new CodedError('FILE_PEER_CANCELLED')
    const answer = await invoke<Answer>('file-browser:remote-op', [request])
    if (!isCurrent()) throw new CodedError('FILE_PEER_CANCELLED')
    return answer
  }
  const { fetchRemoteMedia, readBytes } = createRemoteFileReads({
    deviceId,
    ownerKey,
    cacheScope,
    isCurrent,
    // Narrower than `isCurrent`: the caller may have dropped this transport while the same account
    // is still signed in. Uploaded objects that nobody will use can then still be reported.
    isOwnerCurrent: () => isMobileAuthOwnerCurrent(owner),
    fileOp,
    invokeMedia: (request) => invoke('device-link:media:fetch', [request]),
  })
  // These three are taken out so that they do not appear at the top level; they return under `fs`
  // and `schedule`.
  const { listScheduleRuns, markRunRead, readTextFilePreview, ...host } = bindHostCalls(HOST, invoke)

  return {
    ...host,

    async send(sessionId: string, message: OutgoingMessage, sendOptions?: Record<string, unknown>, extra?: unknown) {
      // A message may refer to a form that is still on its way, so it waits for the delivery. Just
      // an exact false stops it; any other outcome lets the message go.
      const formsArrived = await pendingWispCardFormDelivery(JSON.stringify([deviceId, sessionId]))
      if (formsArrived === false) throw new WordedError(i18n.t('plugins.formSyncFailed'))
      const expanded = await expandMessage(sessionId, message, sendOptions?.workingDir)
      // Waiting for forms, session and plugins gives the account time to change, and text expanded
      // for the old one must not leave.
      check('Message send superseded')
      return invoke('tamber:send', [sessionId, expanded, sendOptions, extra])
    },

    async setModel(sessionId: string, model: string, providerId?: string | null, extra?: unknown): Promise<unknown> {
      // Without `extra`, a missing or null provider is dropped and two arguments go out. With it,
      // null fills the third and fourth places, because the host reads arguments by position:
      // `opus` with a window gives session, `opus`, null, null, window.
      const args = extra === undefined ? [providerId ?? undefined] : [providerId ?? null, null, extra]
      const reply = await invoke('tamber:set-model', [sessionId, model, ...args.filter((arg) => arg !== undefined)])
      const asks = ['contextWindowConfirmationRequired', 'contextTokensForConfirmation']
      // Either key in the reply means that the host waits for a confirmation which this transport
      // cannot give. The value is not looked at, so false or 0 throws as well; returning the reply
      // would pass for a finished switch.
      if (asks.some((key) => Object.hasOwn(asRecord(reply) ?? {}, key))) {
        const refusal = 'remote model-window confirmation is unsupported; runtime selection was not changed'
        throw new CodedError('PRECONDITION_FAILED', refusal)
      }
      return reply
    },

    // Both forms fill the fifth and sixth places, so a target is always the seventh argument. With
    // a target, missing values become null; without one they go out as given.
    switchSessionAgent: (
      sessionId: string,
      agentKind: AgentKind,
      model: string,
      providerId?: string | null,
      effort?: string | null,
      fastMode?: FastMode | null,
      /** Moves the agent to another computer, or with null back to this one. */
      target?: { agentDeviceId: string | null },
    ) =>
      invoke<{ deferred?: boolean } | null>('tamber:switch-session-agent', [
        sessionId,
        agentKind,
        model,
        providerId,
        ...(target ? [effort ?? null, fastMode ?? null, { agentDeviceId: target.agentDeviceId }] : [effort, fastMode]),
      ]),

    /** Always newest first. Older hosts wrap the list. */
    async listMessages(sessionId: string, page: { limit: number; before?: string }): Promise<MessageRow[]> {
      // A null reply has no `messages` and reaches `listOf` as undefined, which throws instead of
      // showing an empty conversation.
      const reply = await invoke<MessageRow[] | { messages: MessageRow[] }>('local-db:messages:list', [sessionId, page])
      return listOf(Array.isArray(reply) ? reply : reply?.messages)
    },
    readHistoryView: async (sessionId: string, cursor?: string) =>
      readHistoryPage(await host.messagesView(sessionId, cursor ? { cursor } : {})),
    // The messages are replaced by the rows that could be read; the other fields of the page stay
    // as the host sent them.
    readWorkDetails: async (sessionId: string, work: HistoryWorkReference, cursor?: string) => {
      const page = await host.messagesWorkDetails(sessionId, work, cursor ? { cursor } : {})
      return { ...page, messages: readFitting(page.messages, readHistoryRow) }
    },
    setHistoryExpanded: (sessionId: string, works: HistoryWorkReference[]) => host.messagesViewIntent(sessionId, works),
    // `listOf` runs first, so a reply that is no list fails before single rows are looked at.
    aroundMessages: async (sessionId: string, id: string, range: { radius: number }) =>
      readFitting(listOf(await invoke('local-db:messages:around', [sessionId, id, range])), readMessageRow),
    aroundMessagesByClientId: async (sessionId: string, clientId: string, range: { radius: number }) =>
      readFitting(
        listOf(await invoke('local-db:messages:around-client-id', [sessionId, clientId, range])),
        readMessageRow,
      ),
    patchSessionMeta: (sessionId: string, patch: SessionPatch) =>
      invoke<SessionPatch | null>('local-db:sessions:patch-meta', [sessionId, patch]),
    getPendingInteractions: (sessionId: string) =>
      invoke<PendingInteraction[]>('tamber:get-pending-interactions', [sessionId]),
    getGoalStatus: (sessionId: string) => invoke<GoalStatus | null>('tamber:goal:get-status', [sessionId]),
    resolveInteraction: (requestId: string, decision: object) =>
      invoke<void>('tamber:resolve-interaction', [requestId, decision]),
    getSubscriptionUsage: (provider: keyof typeof SUBSCRIPTION_USAGE_CHANNELS, providerId?: string) =>
      invoke<Record<string, unknown> | null>(
        SUBSCRIPTION_USAGE_CHANNELS[provider],
        providerId === undefined ? [] : [providerId],
      ),
    listComposerPlugins,
    fetchRemoteMedia,

    input: {
      ...host.input,
      getProjection: (sessionId: string) => invoke<InputProjection>('tamber:input:get-projection', [sessionId]),

      /** Queued text is edited as text: a plugin's command would need the whole message rebuilt. */
      async updateText(
        sessionId: string,
        clientId: string,
        text: string,
        references?: unknown[],
        referenceContexts?: unknown,
        workingDir?: string,
      ) {
        // Expansion serves as a test here: its result is compared with the text and never sent.
        const expanded = await expand(text, workingDir)
        check('Message update superseded')
        if (expanded !== text) {
          const refusal = '[CHANNEL_NOT_ALLOWED] Plugin edits require update-content'
          throw new CodedError('CHANNEL_NOT_ALLOWED', refusal)
        }
        // The contexts belong to the references and are left out without them, even if the caller
        // gave some.
        const args = references ? [references, referenceContexts] : []
        return invoke<InputProjection>('tamber:input:update-text', [sessionId, clientId, text, ...args])
      },
    },

    fs: {
      listDir: (path: string) => invoke<Record<string, unknown>>('fs:list-dir', [{ path }]),
      statPath: (path: string) => invoke<Record<string, unknown>>('fs:stat-path', [{ path }]),
      readTextFilePreview: (path: string, { allowFileTransfer }: { allowFileTransfer: true }) =>
        readTextFilePreview({ path, allowFileTransfer }),
    },

    fileBrowser: {
      /** Names the account's copies on the phone; none without an account. */
      cacheScope,
      readBytes,
      caps: (workdir: string) => fileOp({ op: 'caps', workdir }),
      listDir: (workdir: string, relPath: string) => fileOp<unknown>({ op: 'listDir', workdir, relPath }),
      listAllFiles: (workdir: string, limits: { cap?: number } = {}) =>
        fileOp({ op: 'listAllFiles', workdir, ...limits }),
      // The flag is sent just when true, so a host sees no unfamiliar field in an ordinary read.
      readFile: (workdir: string, relPath: string, { acceptGzip = false } = {}) =>
        fileOp({ op: 'readFile', workdir, relPath, ...(acceptGzip && { acceptGzip }) }),
      thumbnail: (workdir: string, relPath: string) => fileOp({ op: 'thumbnail', workdir, relPath }),
      // Optional limits are left out when falsy: a `maxMatches` of 0 is not sent and so sets no
      // limit in the request.
      searchCollect: (
        workdir: string,
        query: string,
        { caseSensitive, maxMatches }: { caseSensitive?: boolean; maxMatches?: number } = {},
      ) =>
        fileOp({
          op: 'searchCollect',
          workdir,
          query,
          ...(caseSensitive && { caseSensitive }),
          ...(maxMatches && { maxMatches }),
        }),
    },

    worktree: {
      ...host.worktree,
      discardPrecreated: (worktree: { sessionId: string; recoveryKey: string }) =>
        invoke<unknown>('worktree:discard-precreated', [worktree]),
      cancelPrecreated: (worktree: { sessionId: string; recoveryKey: string }) =>
        invoke<unknown>('worktree:cancel-precreated', [worktree]),
    },

    schedule: {
      // The options are the second argument, so null holds the first place.
      list: () => invoke<unknown[]>('tamber:schedule:list', [null, { sessionBindings: true }]),
      listRuns: listScheduleRuns,
      listSidebarIndexRuns: () => invoke<unknown>('tamber:schedule:list-sidebar-index-runs'),
      markRunRead,
    },
  }
}

/** Anything else than a list is a failed read, never "no messages". */
function listOf(reply: unknown): MessageRow[] {
  // An empty list passes and means an empty page; null, undefined or an object throws.
  if (!Array.isArray(reply)) throw new CodedError('INVALID_RESPONSE', 'message page is no list')
  return reply
}

/** The text in which a plugin's command could stand. */
function leadingText(message: OutgoingMessage): string | null {
  const content = typeof message === 'string' ? message : message.content
  if (typeof content === 'string') return content
  // In a list of parts just the first one counts. If an image comes first, the result is null and
  // the message is sent unchanged, even with a command in a later part.
  const first = content?.[0]
  return first?.type === 'text' && typeof first.text === 'string' ? first.text : null
}

/**
 * Called after `leadingText` has found text, so a list has a text part in front. The message is
 * copied, not changed: the caller may still show or resend it with the command as typed. Other
 * fields of the first part and the parts behind it are kept.
 */
function withLeadingText(message: OutgoingMessage, text: string): OutgoingMessage {
  if (typeof message === 'string') return text
  if (typeof message.content === 'string') return { ...message, content: text }
  const [first, ...rest] = message.content
  return { ...message, content: [{ ...first, text }, ...rest] }
}
