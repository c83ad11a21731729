import type { MessageRow } from 'tamber-shared/records'
import { isPrivateReply } from '@/labels/tasks/private-replies'
import { additionTo } from '@/lib/grown-text'
import { shallowRecordEqual } from '../../store/record-equality'
import { normalizeRemoteMessages } from '../messages/normalize-messages'
import type { MessageRenderItem } from './render-items'

/**
 * The items with the answer that is being written as long as it is now; null when anything else changed, so that they
 * have to be built anew. An answer grows many times a second, and the whole conversation would be gone through each time.
 */
export function growLastAnswer(
  items: readonly MessageRenderItem[],
  before: readonly MessageRow[],
  rows: readonly MessageRow[],
  sessionSource?: string,
): readonly MessageRenderItem[] | null {
  const [shorter, longer] = [before.at(-1), rows.at(-1)]
  if (!shorter || !longer || before.length !== rows.length || !isSameButLonger(shorter, longer)) return null
  if (!before.every((row, at) => row === rows[at] || row === shorter)) return null
  if (isPrivateReply(longer)) return items

  const at = items.findLastIndex((item) => item.type === 'message' && isMadeOf(item.message.source, shorter))
  const item = items[at]
  if (item?.type !== 'message') return null
  const { createdAt, rowid } = item.message.source
  // The history may have given it another place than it had on the phone.
  const source = createdAt === longer.createdAt && rowid === longer.rowid ? longer : { ...longer, createdAt, rowid }
  const [message, ...others] = normalizeRemoteMessages([source], { sessionSource })
  // Work is grouped around an answer from its first word on.
  if (!message || others.length > 0 || !message.body.trim() || !item.message.body.trim()) return null
  const { isTurnFinalAssistant } = item.message
  return items.with(at, { ...item, message: { ...message, ...(isTurnFinalAssistant && { isTurnFinalAssistant }) } })
}

function isSameButLonger(shorter: MessageRow, longer: MessageRow): boolean {
  if (shorter.role !== 'assistant' || longer.agentMeta?.isStreaming !== true) return false
  const { content: text, cacheReceipt: _, ...told } = shorter
  const { content: longerText, cacheReceipt: __, ...toldNow } = longer
  if (typeof text !== 'string' || typeof longerText !== 'string' || !shallowRecordEqual(told, toldNow)) return false
  const addition = additionTo(text, longerText)
  // What the answer shows itself goes from the pictures below its tools.
  return addition !== null && !/!\[|<img/i.test(text.slice(text.lastIndexOf('\n') + 1) + addition)
}

const isMadeOf = (source: MessageRow, row: MessageRow) =>
  source === row || (source.clientId === row.clientId && source.content === row.content)
