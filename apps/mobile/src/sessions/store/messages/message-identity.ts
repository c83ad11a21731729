import type { MessageRow } from 'tamber-shared/records'

export type RemoteMessage = MessageRow

const LOCAL_CARD_PREFIX = 'mobile-system-'
export const PHONE_STREAM_PREFIX = 'mobile-stream-'

/** Names a row on the phone: by the host's id, else by its sender's, else by what and when it was. */
export function messageKey(message: RemoteMessage): string {
  return message.id || message.clientId || `${message.role}:${message.createdAt}`
}

/** Every name under which the same message may come again. */
export function messageNames(message: RemoteMessage): string[] {
  const names = [message.id, message.clientId].filter((name): name is string => !!name)
  return names.length > 0 ? names : [messageKey(message)]
}

export const isLocalSystemCard = (message: RemoteMessage): boolean => messageKey(message).startsWith(LOCAL_CARD_PREFIX)
export const isStreamingRow = (message: RemoteMessage): boolean =>
  message.role === 'assistant' && message.agentMeta?.isStreaming === true
export const isPhoneStreamId = (name: string | null | undefined): boolean => !!name?.startsWith(PHONE_STREAM_PREFIX)

/** An answer as the host keeps it, not one that is still being written or that the phone put together. */
export function isPersistedAssistantMessage(row: RemoteMessage): boolean {
  if (row.role !== 'assistant' || row.agentMeta?.isStreaming === true || !(row.id || row.clientId)) return false
  return !isPhoneStreamId(row.id) && !isPhoneStreamId(row.clientId)
}

/** A row that the host cut to size never takes the place of a whole one. */
export function preferCompleteMessage(earlier: RemoteMessage | undefined, incoming: RemoteMessage): RemoteMessage {
  const isCut = incoming.agentMeta?.remoteContentTruncated === true
  if (!earlier || !isCut || earlier.agentMeta?.remoteContentTruncated === true) return incoming
  return {
    ...earlier,
    createdAt: incoming.createdAt,
    agentMeta: { ...earlier.agentMeta, ...incoming.agentMeta, remoteContentTruncated: false },
  }
}

const indexes = new WeakMap<readonly RemoteMessage[], Map<string, number>>()

/** The first row with this id or client id, or -1. Lists are never changed in place, so each is indexed once. */
export function findMessageIndexByIdentity(rows: readonly RemoteMessage[], name: string): number {
  const last = rows.at(-1)
  if (last && (last.id === name || last.clientId === name)) return rows.length - 1
  let index = indexes.get(rows)
  if (!index) {
    index = new Map()
    for (const [at, row] of rows.entries())
      for (const known of messageNames(row)) if (!index.has(known)) index.set(known, at)
    indexes.set(rows, index)
  }
  return index.get(name) ?? -1
}

export function findSameMessage(rows: readonly RemoteMessage[], row: RemoteMessage): RemoteMessage | undefined {
  for (const name of messageNames(row)) {
    const at = findMessageIndexByIdentity(rows, name)
    if (at >= 0) return rows[at]
  }
  return undefined
}
