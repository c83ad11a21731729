/*
 * Turns a row into a thinking message that is dated by when the thinking began, not by when it
 * ended.
 */
import { contentRecord } from 'tamber-shared/conversation/message-text'
import type { MessageRow } from 'tamber-shared/records'
import { momentText, readMoment, readName, readNumber } from '@/lib/read-record'
import { formatDuration } from '../work/duration-text'
import { messageBase, readMessageStreaming } from './message-base'
import type { NormalizedMessage } from './normalized-message'

export function normalizeThinking(row: MessageRow): NormalizedMessage | null {
  const content = contentRecord(row.content)
  const text = readName(content ? content.text : row.content) ?? ''
  const duration = readNumber(content?.durationMs) ?? 0
  const isRedacted = content?.isRedacted === true
  // Redacted thinking is kept even with neither text nor duration, and a duration alone is also
  // enough to show.
  if (!isRedacted && text === '' && duration === 0) return null
  const base = messageBase(row)
  // With an end at 09:00:10 and a duration of 5000, the message is dated 09:00:05. Without a
  // duration or a readable end, the base's own time stays.
  const end = readMoment(content?.finishedAt) ?? readMoment(row.createdAt)
  const start = duration > 0 && end !== null ? momentText(end - duration) : null
  return {
    ...base,
    kind: 'thinking',
    label: duration > 0 ? `thinking ${formatDuration(duration)}` : 'thinking',
    body: isRedacted ? 'Thinking hidden' : text,
    createdAt: start ?? base.createdAt,
    ...(readMessageStreaming(row) && { isStreaming: true }),
  }
}
