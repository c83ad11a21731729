import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readText } from '@/lib/read-record'
import { messageNormalizeKey } from '../../presentation/messages/message-order'
import type { NormalizedMessage } from './normalized-message'

/** What every message on the agent's side has of its row. */
export function messageBase(
  row: MessageRow,
): Pick<NormalizedMessage, 'key' | 'source' | 'role' | 'align' | 'createdAt'> {
  const createdAt = readText(row.createdAt) ?? ''
  return { key: messageNormalizeKey(row), source: row, role: row.role, align: 'agent', createdAt }
}

/** The row is still being written. */
export function readMessageStreaming(row: MessageRow): boolean {
  const flags = [asRecord(row.agentMeta), asRecord(row.content)]
  return flags.some((record) => record?.isStreaming === true || record?.streaming === true)
}
