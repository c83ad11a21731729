/*
 * Maps pushed events to the topics that subscribers follow, and unpacks event batches.
 * `topicForPush` gives the shared list topic, a topic for one watched folder or one for a session,
 * or null when the payload names none. Topics are built and parsed with the same two prefixes, so
 * both directions stay in step. Batches are validated first, then reduced to the events of their
 * own session.
 */
import { isRecord, type PlainRecord } from './is-record.ts'

export const FILE_BROWSER_EVENT_CHANNEL = 'tamber:file-browser:event'
export const FILE_BROWSER_REMOTE_OP_CHANNEL = 'file-browser:remote-op'
export const GIT_REVIEW_REMOTE_OP_CHANNEL = 'git-review:remote-op'
export const SESSION_ACTIVITY_CHANNEL = 'local-db:sessions:activity'
export const SESSION_SYNC_CHANNEL = 'tamber:session-sync'
export const SESSIONS_TOPIC = 'sessions'

const SESSION_TOPIC_PREFIX = 'session:'
const FS_WATCH_TOPIC_PREFIX = 'fs-watch:'

/** Events about lists and settings of the whole computer; whoever follows its sessions gets them. */
const LIST_CHANNELS = new Set([
  'local-db:sessions:created',
  'local-db:task-tags:changed',
  'local-db:sessions:patched',
  'local-db:session:error-persisted',
  SESSION_ACTIVITY_CHANNEL,
  'usage:session-spend-changed',
  'usage:session-tokens-changed',
  'tamber:provider:changed',
  'tamber:agents:changed',
  'tamber:model-catalog:changed',
  'tamber:remote-resources:changed',
  'tamber:bot-direct-message:changed',
  'tamber:bot-autonomy:changed',
  'tamber:schedule:event',
  'tamber:project-automation:event',
  'tamber:new-tamber-draft:changed',
  'tamber:model-favorites:changed',
  'tamber:new-tamber-worktree-branch:changed',
  'learn:event',
  'sidebar-settings:project-order-changed',
  'local-db:project-aliases:changed',
  'usage:claude-subscription-changed',
  'subscription-accounts:changed',
  'usage:codex-account-changed',
  'usage:codex-provider-account-changed',
  'usage:subscription-provider-account-changed',
  'usage:claude-account-changed',
  'usage:xai-subscription-changed',
  'usage:xai-rate-limit-changed',
  'usage:xai-provider-rate-limit-changed',
])

/** Channels that name the session they belong to by another member than `sessionId`. */
const SESSION_MEMBER: Record<string, string> = {
  'tamber:bot-delegation:changed': 'parentSessionId',
  'tamber:brume:worker-changed': 'leadSessionId',
}

export const sessionTopic = (sessionId: string): string => SESSION_TOPIC_PREFIX + sessionId
export const fsWatchTopic = (workdir: string): string => FS_WATCH_TOPIC_PREFIX + workdir

/**
 * Gives the part after the prefix: `session:s1` yields `s1`. A foreign prefix gives false and a
 * bare `session:` an empty string, and both end as null.
 */
const nameAfter = (prefix: string) => (topic: string) =>
  (topic.startsWith(prefix) && topic.slice(prefix.length)) || null
export const parseSessionTopic = nameAfter(SESSION_TOPIC_PREFIX)
export const parseFsWatchTopic = nameAfter(FS_WATCH_TOPIC_PREFIX)

/** The subscription that a pushed event belongs to; null when it names none. */
export function topicForPush(channel: string, payload: unknown): string | null {
  // Comes before the look at the payload, so a list event has its topic even when the payload is
  // null.
  if (LIST_CHANNELS.has(channel)) return SESSIONS_TOPIC
  if (!isRecord(payload)) return null
  const isWatch = channel === FILE_BROWSER_EVENT_CHANNEL
  // The own-property test makes a channel called `constructor` fall back to `sessionId` instead of
  // picking up an inherited member.
  const member = isWatch ? 'workdir' : Object.hasOwn(SESSION_MEMBER, channel) ? SESSION_MEMBER[channel] : 'sessionId'
  const name = payload[member as string]
  // No second member is tried: a file-browser event without `workdir` gives null even if it has a
  // `sessionId`.
  if (typeof name !== 'string' || !name) return null
  return isWatch ? fsWatchTopic(name) : sessionTopic(name)
}

export interface TamberEventBatch {
  sessionId: string
  events: unknown[]
}

/**
 * An empty batch gives null just as a malformed one does. The events themselves are not looked at
 * here.
 */
export function parseTamberEventBatchPayload(payload: unknown): TamberEventBatch | null {
  if (!isRecord(payload)) return null
  const { sessionId, events } = payload
  if (typeof sessionId !== 'string' || !sessionId || !Array.isArray(events) || events.length === 0) return null
  return { sessionId, events }
}

/** The batch's events, without any that speaks of another session. */
export function expandTamberEventBatchPayload(payload: unknown): PlainRecord[] {
  const batch = parseTamberEventBatchPayload(payload)
  // Non-records have to go first, as the second filter reads a member of each event.
  return batch ? batch.events.filter(isRecord).filter((event) => event.sessionId === batch.sessionId) : []
}
