import { digestOf } from 'tamber-shared/digest'
import type { MessageRow, OpenRecord, SessionPatch, SessionRecord } from 'tamber-shared/records'

type KeptRow = MessageRow & { id: string; clientId: string; sessionId: string }
export type StoredMessage = KeptRow & { rowid: number }
/** Id and time are made up where they are missing. */
export interface NewMessage {
  role: string
  content: unknown
  id?: string
  clientId?: string
  toolUseId?: string
  agentMeta?: OpenRecord | null
  createdAt?: string
}

/** What a computer keeps: its sessions, their messages, and small settings by name. */
export interface HostStore {
  time(): string
  /** All or nothing. */
  transaction<Result>(work: () => Result): Result
  sessions(): SessionRecord[]
  session(id: string): SessionRecord | null
  saveSession(session: SessionRecord): SessionRecord
  patchSession(id: string, patch: SessionPatch): SessionRecord | null
  /** A row that has the id or the client id already takes the place of the old one. */
  saveMessage(sessionId: string, message: NewMessage): StoredMessage
  /** In the order in which they were written. */
  messages(sessionId: string): StoredMessage[]
  /** The newest ones first, or those just older than the row `before`. */
  latestMessages(sessionId: string, limit: number, before?: string): StoredMessage[]
  messageByClientId(sessionId: string, clientId: string): StoredMessage | null
  /** From all sessions. */
  messagesOfRole(role: string): StoredMessage[]
  countMessages(sessionId: string): number
  deleteMessagesFrom(sessionId: string, id: string): StoredMessage[]
  value<Value>(name: string, fallback: Value): Value
  /** How many computers beside each other hold exactly this value under the name. */
  countHolders(name: string, value: unknown): number
  setValue(name: string, value: unknown): void
}

/** A row as it is kept; with the names of the one whose place it takes. */
export function rowToKeep(
  sessionId: string,
  message: NewMessage,
  old: { id: string; clientId: string } | null,
  now: string,
): KeptRow {
  // Two names that have nothing in common: phones must not take one for the other.
  return {
    ...message,
    id: message.id || old?.id || globalThis.crypto.randomUUID(),
    clientId: message.clientId || old?.clientId || globalThis.crypto.randomUUID(),
    sessionId,
    createdAt: message.createdAt ?? now,
    // By it a phone knows whether the body that it holds is still the right one.
    remoteBodyVersion: digestOf(JSON.stringify(message.content)),
  }
}
