import type { MessageRow } from 'tamber-shared/records'

export type RemoteMessage = MessageRow

/** Names a row on the phone: by the host's id, else by its sender's, else by what and when it was. */
export function messageKey(message: RemoteMessage): string {
  return message.id || message.clientId || `${message.role}:${message.createdAt}`
}

export function isSameMessage(a: RemoteMessage, b: RemoteMessage): boolean {
  if (a.id && a.id === b.id) return true
  if (a.clientId && a.clientId === b.clientId) return true
  return messageKey(a) === messageKey(b)
}

export const isLocalSystemCard = (message: RemoteMessage): boolean => messageKey(message).startsWith('mobile-system-')
export const isStreamingRow = (message: RemoteMessage): boolean =>
  message.role === 'assistant' && message.agentMeta?.isStreaming === true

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
