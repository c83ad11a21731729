/*
 * Keeps a user's message in the conversation while the history lacks it. An entry is appended with
 * the client ids that stood before it, projection places it among the history's rows by those ids,
 * and reconciliation swaps in the row that arrived or lets the entry go. The functions hold no
 * state, and when there is nothing to do they hand back the array they were given.
 */
import type { MessageRow } from 'tamber-shared/records'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import { pendingSendBubbleText } from './pending-send-text'

/** A message that the history does not have yet, and the rows after which it stands. */
export interface OptimisticUserMessage {
  message: MessageRow
  precedingClientIds: ReadonlySet<string>
}

const clientIdsOf = (rows: readonly MessageRow[]) =>
  rows.map(({ clientId }) => clientId).filter((clientId) => clientId !== undefined)

export function appendOptimisticUserMessage(
  optimistic: readonly OptimisticUserMessage[],
  shown: readonly MessageRow[],
  queued: QueuedRemoteMessage,
  sessionId: string,
  more: readonly MessageRow[] = [],
): readonly OptimisticUserMessage[] {
  const { clientId, chatMessage } = queued
  // Earlier optimistic messages count as predecessors too, so quick sends keep their order: with
  // `a` shown and `b` on its way, `c` remembers both. `more` adds ids of rows that are not among
  // the shown ones.
  const precedingClientIds = new Set(clientIdsOf([...more, ...shown, ...optimistic.map(({ message }) => message)]))
  if (precedingClientIds.has(clientId)) return optimistic
  const message: MessageRow = {
    id: clientId,
    clientId,
    sessionId,
    role: 'user',
    createdAt: String(chatMessage.createdAt),
    toolUseId: null,
    agentMeta: null,
    content: { ...chatMessage, text: pendingSendBubbleText(queued) },
  }
  return [...optimistic, { message, precedingClientIds }]
}

/** The messages with those that are on their way, each where it stood when it was sent. */
export function projectOptimisticUserMessages(
  messages: readonly MessageRow[],
  optimistic: readonly OptimisticUserMessage[],
): readonly MessageRow[] {
  if (optimistic.length === 0) return messages
  const placed = [...messages]
  for (const [index, { message, precedingClientIds }] of optimistic.entries()) {
    // A message that has arrived is lifted out and put back at its remembered place; the history's
    // row then stands in for the optimistic one.
    const arrivedAt = placed.findIndex(({ clientId }) => clientId === message.clientId)
    const [row = message] = arrivedAt < 0 ? [] : placed.splice(arrivedAt, 1)
    const next = optimistic[index + 1]
    // The last known predecessor is the anchor: in [a, x] with predecessor `a`, the message goes
    // to index 1. If none is present, -1 + 1 puts it at the top.
    let at = placed.findLastIndex(({ clientId }) => clientId !== undefined && precedingClientIds.has(clientId)) + 1
    // Agent switches directly after the anchor stay ahead of the message. When another entry
    // follows, the walk stops at a switch which that entry does not count among its predecessors.
    for (; placed[at]?.role === 'agent_switch'; at++)
      if (next && !next.precedingClientIds.has(placed[at]?.clientId ?? '')) break
    placed.splice(at, 0, row)
  }
  return placed
}

export function reconcileOptimisticUserMessages(
  optimistic: readonly OptimisticUserMessage[],
  rows: readonly MessageRow[],
  kept: ReadonlySet<string>,
  dropped: ReadonlySet<string>,
): readonly OptimisticUserMessage[] {
  if (optimistic.length === 0) return optimistic
  const byClientId = new Map(rows.map((row) => [row.clientId, row]))
  const next = optimistic.flatMap((entry) => {
    const { clientId = '' } = entry.message
    const row = byClientId.get(clientId)
    // Being dropped wins over being kept. An entry without a row survives only while its id is in
    // `kept`.
    if (dropped.has(clientId) || (!kept.has(clientId) && !row)) return []
    return [row && row !== entry.message ? { ...entry, message: row } : entry]
  })
  const isSame = next.length === optimistic.length && next.every((entry, at) => entry === optimistic[at])
  return isSame ? optimistic : next
}
