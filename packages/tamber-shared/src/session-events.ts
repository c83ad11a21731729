/*
 * Describes the events of a session and lists the channels for forwarded pushes. SessionEvent is a
 * union told apart by `type`, so a check of that member also settles the shape of `data`. Apart
 * from the set of channels there are only types here, which means that nothing checks an event at
 * run time.
 */
import type { AgentTaskUpdate, PendingInteraction } from './records.ts'

/** `event` of a "tamber:event" push; the client ignores types that it does not know. */
export type SessionEvent =
  | RunStatusEvent
  | { type: 'done' }
  | { type: 'text'; data: object; source?: object; agentMeta?: object }
  | { type: 'plan'; data: { toolUseId: string; content: object } }
  | { type: 'usage'; data: RunUsage }
  | {
      /**
       * Here `data` itself may be null, unlike in the other events that carry it, so test it
       * before reading `attempt`.
       */
      type: 'retry'
      data: { kind: 'overload' | 'rate-limit' | 'network'; attempt: number; maxAttempts: number } | null
    }
  | { type: 'side_task'; data: { isRunning: boolean } }
  | { type: 'agent_task'; data: AgentTaskUpdate }
  | { type: 'interaction_request'; data: PendingInteraction }
  | { type: 'interaction_dismissed'; data: { requestId: string; revision?: number } }
  | { type: 'error'; data: { message: string; reason?: string; isTerminal?: boolean; willRetry?: boolean } }

/** Start and end of a run: the only event that calls `setSessionRunning`. */
export interface RunStatusEvent {
  type: 'status'
  /**
   * The type does not tie the two members together: `isRunning: true` with `Done` would compile,
   * so whoever builds the event has to keep them in step.
   */
  data: { isRunning: boolean; status: 'Running' | 'Done' | 'Stopped' | 'Error' }
  turnContinuationId?: number
  /**
   * There is no name for the other case: the member is either `background` or missing.
   */
  turnScope?: 'background'
  agentMeta?: object
}
export interface RunUsage {
  outputTokens: number
  generationDurationMs: number
  generationActive: boolean
  generationReliable: boolean
  /**
   * `peak` can be missing even when the rest is there.
   */
  tokenSpeed?: { rate: number; average: number; tokens: number; elapsedMs: number; streaming: boolean; peak?: number }
}

/**
 * A Set matches whole names, not prefixes: `tamber:event` does not cover `tamber:event:batch`,
 * which has an entry of its own. Of the remote resource channels only the one for changes is
 * listed; the others name requests.
 */
export const PUSH_FORWARD_ALLOWLIST = new Set([
  'tamber:event',
  'tamber:event:batch',
  'tamber:session-sync',
  'tamber:status-changed',
  'tamber:history-view-changed',
  'tamber:history-work-patch',
  'tamber:session-credential-switch-applied',
  'tamber:session-credential-switch-failed',
  'tamber:session-model-pref:changed',
  'tamber:provider:changed',
  'tamber:agents:changed',
  'tamber:model-catalog:changed',
  'tamber:model-favorites:changed',
  'tamber:remote-resources:changed',
  'tamber:schedule:event',
  'tamber:project-automation:event',
  'tamber:bot-delegation:changed',
  'tamber:bot-direct-message:changed',
  'tamber:bot-autonomy:changed',
  'tamber:brume:worker-changed',
  'tamber:new-tamber-draft:changed',
  'tamber:new-tamber-worktree-branch:changed',
  'tamber:file-browser:event',
  'local-db:messages:created',
  'local-db:messages:deleted',
  'local-db:session:error-persisted',
  'local-db:sessions:created',
  'local-db:sessions:patched',
  'local-db:sessions:activity',
  'local-db:subagent-runs:changed',
  'local-db:task-tags:changed',
  'local-db:project-aliases:changed',
  'sidebar-settings:project-order-changed',
  'learn:event',
  'subscription-accounts:changed',
  'usage:session-spend-changed',
  'usage:session-tokens-changed',
  'usage:claude-subscription-changed',
  'usage:claude-account-changed',
  'usage:codex-account-changed',
  'usage:codex-provider-account-changed',
  'usage:subscription-provider-account-changed',
  'usage:xai-subscription-changed',
  'usage:xai-rate-limit-changed',
  'usage:xai-provider-rate-limit-changed',
  'device-link:voice:dictionary-snapshot',
  'device-link:direct-signal',
  'device-link:relay-auth',
  'zephyn:discord-scheduler:v1',
])
