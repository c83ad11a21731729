import type { MessageRow } from 'tamber-shared/records'
import { asRecord, readMoment, readName } from '@/lib/read-record'

const NAMES = ['id', 'clientId', 'toolUseId']

/**
 * A message as a computer sends it, or null: without a role and a time it has no place in a conversation. What else makes
 * no sense is left out of it, so that it costs no other message.
 */
export function readMessageRow(value: unknown): MessageRow | null {
  const row = asRecord(value)
  if (!row || !readName(row.role) || !readName(row.createdAt) || readMoment(row.createdAt) === null) return null
  const wrong = NAMES.filter((name) => row[name] != null && typeof row[name] !== 'string')
  if (row.agentMeta != null && !asRecord(row.agentMeta)) wrong.push('agentMeta')
  if (wrong.length === 0) return row as unknown as MessageRow
  return { ...row, ...Object.fromEntries(wrong.map((name) => [name, null])) } as unknown as MessageRow
}
