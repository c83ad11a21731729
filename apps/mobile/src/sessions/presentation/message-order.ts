import type { MessageRow } from 'tamber-shared/records'
import { readName, readText } from '@/lib/read-record'

/** Names a row: by the host's id, else by its sender's, else by what and when it was. */
export function messageNormalizeKey(row: MessageRow): string {
  return readName(row.id) ?? readName(row.clientId) ?? `${row.role}:${readText(row.createdAt) ?? ''}`
}

/** The id that stays when the host confirms a row: its sender's, else the host's. */
export const lastingRowId = (row: MessageRow): string | null => readName(row.clientId) ?? readName(row.id)

const collator = new Intl.Collator()

/** A new list in time order; rows without a time come first, equal ones keep their order. */
export function sortMessagesByCreatedAt<Row extends Pick<MessageRow, 'createdAt'>>(rows: readonly Row[]): Row[] {
  const time = (row: Row) => readText(row.createdAt) ?? ''
  return [...rows].sort((a, b) => collator.compare(time(a), time(b)))
}
