import { compareChatCursors, isChatCursor } from 'tamber-shared/chat-records'
import { asRecord, readFitting, readFlag, readInteger, readName, readText, type UnknownRecord } from '@/lib/read-record'
import type { Person } from './mask-avatar'

/** The companion that answers in a group while its owner is away. */
export interface MaskState {
  status: string
  revision: number
  self: Person
  companions: Person[]
  /** Whole, as they came: what this app does not know goes back unchanged. */
  settings: UnknownRecord
  toolAccessSupported: boolean
}
/** A message that mentioned the user and that they have not seen. */
export interface MissedMention {
  messageId: string
  sequence: string
  threadRootId?: string
  authorName: string
  text: string
  reply?: { companion: Person | null; text: string }
}

export function readPerson(value: unknown): Person | null {
  const record = asRecord(value)
  const id = readName(record?.id)
  return id ? { id, name: readText(record?.name) ?? '', avatarUrl: readText(record?.avatarUrl) } : null
}

export function readMaskState(value: unknown): MaskState | null {
  const record = asRecord(value)
  const self = readPerson(record?.self)
  const settings = asRecord(record?.settings)
  if (!record || !self || !settings) return null
  return {
    ...{ self, settings, status: readName(record.status) ?? 'off', revision: readInteger(record.revision, 0) ?? 0 },
    companions: readFitting(record.companions, readPerson),
    toolAccessSupported: readFlag(record.toolAccessSupported) === true,
  }
}

export function readMissedMention(value: unknown): MissedMention | null {
  const record = asRecord(value)
  const messageId = readName(record?.messageId)
  const sequence = record?.sequence
  if (!record || !messageId || !isChatCursor(sequence)) return null
  const threadRootId = readName(record.threadRootId)
  const reply = asRecord(record.reply)
  return {
    ...{ messageId, sequence, authorName: readText(record.authorName) ?? '', text: readText(record.text) ?? '' },
    ...(threadRootId && { threadRootId }),
    ...(reply && { reply: { companion: readPerson(reply.companion), text: readText(reply.text) ?? '' } }),
  }
}

/** Whether `next` lies further back, so that reading on comes to an end. */
export const isOlder = (next: string, than: string | undefined): boolean =>
  than === undefined || compareChatCursors(next, than) < 0

/** The one that stands in, if it still can. */
export const standIn = ({ settings, companions }: MaskState): Person | undefined =>
  companions.find(({ id }) => id === settings.companionId)
