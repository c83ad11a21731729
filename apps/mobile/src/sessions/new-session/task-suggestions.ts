import { readOneOf } from '@/lib/read-record'

/** What a newcomer could ask a computer for, in the order in which it is offered. */
export const REMOTE_TASK_SUGGESTION_BATCHES = [
  ['findFile', 'computerStatus', 'projectProgress'],
  ['downloads', 'summarizeDocument', 'storageUsage'],
] as const
export type RemoteTaskSuggestionId = (typeof REMOTE_TASK_SUGGESTION_BATCHES)[number][number]

export const readTaskSuggestionId = (id: unknown): RemoteTaskSuggestionId | null =>
  readOneOf(id, REMOTE_TASK_SUGGESTION_BATCHES.flat())
