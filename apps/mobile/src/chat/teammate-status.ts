/*
 * Reduces what is known of a teammate, a group or a room to a single word, by checks whose order
 * decides. Activities of groups and rooms are first brought to a phase; phases and plain flags
 * together then give a teammate's status, and several statuses give one for a shared dot.
 */
import type { ChatExecution, ChatPlan } from 'tamber-shared/chat-records'
import { readMoment } from '@/lib/read-record'

/** What the dot on a teammate's picture says; the first of these that holds. */
export type TeammateStatus = 'awaiting' | 'error' | 'running' | 'done' | 'unread' | 'idle'

export interface TeammateStatusInput {
  online?: boolean | null
  /** Its computer may be off without anybody missing it. */
  quietOffline?: boolean
  waiting?: boolean
  failed?: boolean
  working?: boolean
  unread?: boolean
  activities?: readonly ({ phase: string } | null | undefined)[]
}

export function resolveTeammateStatus(input: TeammateStatusInput): TeammateStatus {
  const { online, quietOffline, waiting, failed, working, unread, activities = [] } = input
  const is = (phase: string) => activities.some((activity) => activity?.phase === phase)
  // Only `false` means offline; null and undefined count as not known and go on to the live
  // checks. Offline is an error even while waiting, but with `quietOffline` the live states are
  // skipped and just `unread` matters.
  if (online !== false) {
    if (waiting || is('needs-interaction')) return 'awaiting'
    if (failed || is('error')) return 'error'
    if (working || is('running')) return 'running'
  } else if (!quietOffline) return 'error'
  if (!unread) return 'idle'
  return is('completed') ? 'done' : 'unread'
}

export const TEAMMATE_AVATAR = { strip: 36, stripTarget: 48, row: 44, dot: 10, border: 2, gap: 8 }

/**
 * The order is the rule: `idle`, `unread` and `running` together give `running`. An empty list
 * gives `idle`.
 */
const PRIORITY: readonly TeammateStatus[] = ['awaiting', 'error', 'running', 'done', 'unread', 'idle']
/** What one dot says for several teammates. */
export const aggregateTeammateStatus = (statuses: readonly TeammateStatus[]): TeammateStatus =>
  PRIORITY.find((status) => statuses.includes(status)) ?? 'idle'

export type ActivityPhase = 'needs-interaction' | 'error' | 'running' | 'completed' | 'idle'

/** What goes on in a group on a computer. */
export function teammateGroupActivity(group: {
  archived?: boolean
  teammateActivity?: { phase: string } | null
  openPlan?: { status: string; currentStepStatus?: string | null } | null
  speakingBotIds?: readonly string[]
  planningBotId?: string | null
  lastMessage?: { authorKind: string } | null
}): { phase: string } {
  const { openPlan, lastMessage } = group
  if (group.archived) return { phase: 'idle' }
  // Taken as it is when present, before the plan or the speakers are looked at.
  if (group.teammateActivity) return group.teammateActivity
  if (openPlan?.status === 'proposed' || openPlan?.status === 'waiting') return { phase: 'needs-interaction' }
  // Comes before the check for work: a failed step shows even if the plan is still `running`.
  if (openPlan?.currentStepStatus === 'failed') return { phase: 'error' }
  const isWorking = group.speakingBotIds?.length || group.planningBotId || openPlan?.status === 'running'
  return { phase: isWorking ? 'running' : lastMessage?.authorKind === 'bot' ? 'completed' : 'idle' }
}

/** The same for a room of the chat service. */
export function teammateChatActivity(room: {
  archived?: boolean
  executions: readonly Pick<ChatExecution, 'status' | 'updated_at'>[]
  plans: readonly Pick<ChatPlan, 'status'>[]
  planning?: boolean
  lastMessageAt?: number
}): { phase: ActivityPhase } {
  const { executions, plans, lastMessageAt = 0 } = room
  const hasPlan = (...statuses: string[]) => plans.some(({ status }) => statuses.includes(status))
  const hasTurn = (...statuses: string[]) => executions.some(({ status }) => statuses.includes(status))
  // An ended turn counts only if no message came after it: with the last message at 1000, an end
  // at 900 is old and one at 1000 still counts. Without a readable time it becomes -1 and falls
  // below even the default of 0.
  const ended = (wanted: string) =>
    executions.some(({ status, updated_at }) => status === wanted && (readMoment(updated_at) ?? -1) >= lastMessageAt)
  if (room.archived) return { phase: 'idle' }
  if (hasTurn('needs_input') || hasPlan('proposed', 'waiting')) return { phase: 'needs-interaction' }
  // A fresh failure outranks turns that are still queued or running.
  if (ended('failed')) return { phase: 'error' }
  if (room.planning || hasTurn('queued', 'running', 'stopping') || hasPlan('running')) return { phase: 'running' }
  return { phase: ended('succeeded') ? 'completed' : 'idle' }
}
