import { type ChatMessage, isChatCursor } from 'tamber-shared/chat-records'
import { getMobileAuthOwner, keptForOwner } from '@/auth/auth-owner'
import { readChatMessage } from '@/chat/history/apply-changes'
import { Listeners } from '@/lib/listeners'
import { asRecord } from '@/lib/read-record'
import { readConversationDisk, writeConversationDisk } from '@/sessions/history-view/disk/conversation-disk'
import { clearHistoryDisk, historyDiskAuthority } from '@/sessions/history-view/disk/history-disk-authority'

/** The talk with one companion, as far as the phone has it. */
export interface CloudConversationState {
  /** Whose talk with whom this is. */
  readonly identity: string
  readonly roomId: string | null
  readonly messages: readonly ChatMessage[]
  /** From where older messages are read; null at the beginning of the talk. */
  readonly before: string | null
  /** Another one says that the phone's copy of the room was made anew. */
  readonly historyRevision?: string | undefined
  readonly status: 'loading' | 'ready' | 'error'
  readonly loadingOlder: boolean
}

const SCOPE = 'cloud-companion'

const held = keptForOwner(() => new Map<string, CloudConversationState>())
const invalidated = new Listeners<[actorId: string]>()

/** Those of the signed-in account; null while there is none. */
const conversations = (): Map<string, CloudConversationState> | null => (getMobileAuthOwner().accountId ? held() : null)

export const peekCloudConversation = (actorId: string): CloudConversationState | null =>
  conversations()?.get(actorId) ?? null

export async function readCloudConversation(actorId: string): Promise<CloudConversationState | null> {
  const known = peekCloudConversation(actorId)
  if (known || !conversations()) return known
  const authority = historyDiskAuthority(SCOPE, actorId)
  const stored = await readConversationDisk(authority, isConversation)
  if (!authority.current()) return null
  const newer = peekCloudConversation(actorId)
  if (newer || !stored) return newer
  conversations()?.set(actorId, stored)
  return stored
}

export async function cacheCloudConversation(actorId: string, state: CloudConversationState): Promise<void> {
  const all = conversations()
  if (!all || !actorId) return
  all.set(actorId, state)
  await writeConversationDisk(historyDiskAuthority(SCOPE, actorId), state)
}

/** Nothing of the talk stays on the phone, whoever had it. */
export async function forgetCloudConversation(actorId: string): Promise<void> {
  conversations()?.delete(actorId)
  invalidated.emit(actorId)
  await clearHistoryDisk(SCOPE, actorId)
}

export const subscribeCloudConversationInvalidation = (listener: (actorId: string) => void): (() => void) =>
  invalidated.add(listener)

function isConversation(value: unknown): value is CloudConversationState {
  const { roomId, before, messages } = asRecord(value) ?? {}
  const isPlace = before === null || typeof before === 'string'
  return typeof roomId === 'string' && isPlace && Array.isArray(messages) && messages.every(isMessage)
}
function isMessage(value: unknown): boolean {
  const message = readChatMessage(value)
  const isWritten = typeof message?.authorId === 'string' && typeof asRecord(message.author)?.name === 'string'
  return isWritten && isChatCursor(message.seq) && message.content.every((block) => asRecord(block) !== null)
}
