/*
 * Decides whether an untyped chat value may serve as the destination of an outbox item. The value
 * is narrowed one level at a time, and its room and client id are compared with the item's own, so
 * a well-formed destination of another item is refused too. Everything is answered with a boolean
 * and nothing throws on a wrong shape.
 */
import type { OpenRecord } from 'tamber-shared/records'
import { asRecord, readFlag, readList, readName, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'

/** An input for a conversation in the cloud instead of a computer; its own delivery reads and writes the rest. */
export interface ChatDestination extends OpenRecord {
  roomId: string
  input: OpenRecord & {
    clientId: string
    text: string
    mentions: { all: boolean; botIds: string[] }
    threadRootId?: string
  }
  messageId?: string
  afterServerSequence?: string
}

/**
 * Absent means undefined alone: a null goes on to the check, so it passes only where that check
 * takes null.
 */
const isOptional = (value: unknown, fits: (value: unknown) => boolean) => value === undefined || fits(value)
const isText = (value: unknown) => readText(value) !== null
const isFilled = (value: unknown) => readName(value) !== null

export function validChatDestination(deviceId: unknown, chatValue: unknown, item: UnknownRecord): boolean {
  const chat = asRecord(chatValue)
  const input = asRecord(chat?.input)
  const mentions = asRecord(input?.mentions)
  if (!chat || !input || !mentions || deviceId !== '') return false
  if (!isFilled(chat.roomId) || chat.roomId !== item.sessionId || input.clientId !== item.clientId) return false
  if (!isText(input.text) || readFlag(mentions.all) === null || !readList(mentions.botIds, readText)) return false
  if (!isOptional(input.threadRootId, isText)) return false
  // Positive decimal text of at most 19 digits with no leading zero: "42" passes, "0" and "042" do
  // not. It stays text because a number loses precision at that length.
  const isSequence = (value: unknown) => /^[1-9][0-9]{0,18}$/.test(readText(value) ?? '')
  if (!isOptional(chat.afterServerSequence, isSequence)) return false
  if (!isOptional(chat.body, (body) => isBodyOf(body, item.clientId))) return false
  return isOptional(chat.shareToMain, (share) => isShare(asRecord(share), chat, input))
}

function isBodyOf(value: unknown, operationId: unknown): boolean {
  const body = asRecord(value)
  return body?.operationId === operationId && Array.isArray(body?.content) && Array.isArray(body.mentions)
}

/** A message of a thread that goes to the main conversation as well. */
function isShare(share: UnknownRecord | null, chat: UnknownRecord, input: UnknownRecord): boolean {
  const state = readOneOf(share?.state, ['pending', 'failed', 'sent', 'unavailable'])
  if (!share || !state || !isOptional(chat.messageId, isFilled) || !isFilled(input.threadRootId)) return false
  // A share cannot have been sent before the thread message itself has an id.
  if (state === 'sent' && !chat.messageId) return false
  if (!isOptional(share.error, (error) => error === 'THREAD_SHARE_FAILED' || error === 'SHARE_UNAVAILABLE'))
    return false
  if (!isOptional(share.messageId, (id) => id === null || isText(id))) return false
  return isOptional(share.body, (body) => {
    const isMain = asRecord(body)?.threadRootId === undefined
    // The id ties the share to its message: for messageId "m1" the body's operationId must be
    // "thread-share:m1".
    return isMain && Boolean(chat.messageId) && isBodyOf(body, `thread-share:${chat.messageId}`)
  })
}
