/*
 * Recognises the destinations that open a conversation and carries the `sidebar` mark in their
 * params. The mark is put on when a conversation is chosen beside the list, can be passed on from
 * one screen's params to the next destination, and finally turns the screen's animation off.
 * Marking makes a copy, so the caller's destination stays as it was.
 */
import { asRecord } from '@/lib/read-record'

export interface RouteRecord {
  pathname: string
  params?: Record<string, unknown>
}
export type Destination = string | RouteRecord
type ConversationKind = 'session' | 'group' | 'cloud' | 'resolver'

const isName = (value: unknown): value is string => typeof value === 'string' && value !== ''

/** What kind of conversation a destination of the task list opens, if it opens one. */
export function conversationKind(destination: Destination): ConversationKind | null {
  // A path given as a string is not parsed: it yields null wherever it leads.
  if (typeof destination === 'string' || !destination.params) return null
  const { pathname, params } = destination
  // The pathname must be the route pattern, brackets included; '/sessions/42' ends in the default
  // case.
  switch (pathname) {
    case '/sessions/[sessionId]':
      return isName(params.sessionId) && isName(params.deviceId) ? 'session' : null
    case '/companions/groups/[groupId]':
      // With a thread root in its params, a group doesn't count as a conversation.
      return isName(params.groupId) && !params.threadRootId ? 'group' : null
    case '/companions/cloud/[actorId]':
      return isName(params.actorId) ? 'cloud' : null
    case '/resources/[collectionId]/[resourceId]': {
      const { collectionId, resourceId, deviceId, resourceKind } = params
      return resourceKind === 'bot' && [collectionId, resourceId, deviceId].every(isName) ? 'resolver' : null
    }
    default:
      return null
  }
}

export const isTaskListConversation = (destination: Destination): boolean => conversationKind(destination) !== null

/** The mark of a conversation that was opened from the list beside it. */
export function taskListEntryParams(params: unknown): { taskListEntry?: 'sidebar' } {
  return asRecord(params)?.taskListEntry === 'sidebar' ? { taskListEntry: 'sidebar' } : {}
}

export function taskListDestination(destination: Destination, fromSidebar: boolean): Destination {
  if (!fromSidebar || typeof destination === 'string' || !isTaskListConversation(destination)) return destination
  return { ...destination, params: { ...destination.params, taskListEntry: 'sidebar' } }
}

/**
 * Unlike `taskListDestination`, this marks any record, conversation or not. If `params` carry no
 * mark, one already on the destination stays.
 */
export function inheritTaskListEntry(destination: Destination, params: unknown): Destination {
  if (typeof destination === 'string') return destination
  return { ...destination, params: { ...destination.params, ...taskListEntryParams(params) } }
}

/** Beside its list, a conversation changes without moving. */
export function taskListScreenAnimation(params: unknown, instant = false): 'none' | 'default' {
  return instant || taskListEntryParams(params).taskListEntry ? 'none' : 'default'
}
