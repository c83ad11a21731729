/*
 * Finds the cursor at which following the user's own log can begin, and passes list changes on to
 * the list state.
 */
import type { ChatChange } from 'tamber-shared/chat-records'
import { errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { chatCursor } from '../client/chat-checks'
import type { ChatRequest } from '../client/chat-service'
import type { ConversationListState } from '../list/conversation-list-state'

/** Where the log of what concerns the user stands now. */
export async function actorHead(request: ChatRequest, actorId: string): Promise<string> {
  try {
    // Only `head` is used, so one change is enough to ask for.
    return chatCursor(asRecord(await request(`/changes?scope=actor:${actorId}&after=0&limit=1`))?.head)
  } catch (error) {
    // A demanded reset means starting from '0'; any other failure goes to the caller.
    if (errorCode(error) === 'RESET_REQUIRED') return '0'
    throw error
  }
}

export function mergeListChanges(list: ConversationListState, changes: readonly ChatChange[]): void {
  for (const { type, data } of changes) if (type === 'conversation.list.changed') list.merge(data)
}
