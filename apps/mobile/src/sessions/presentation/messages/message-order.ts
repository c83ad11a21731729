import type { MessageRow } from 'tamber-shared/records'
import { readName, readText } from '@/lib/read-record'

/** Names a row: by the host's id, else by its sender's, else by what and when it was. */
export function messageNormalizeKey(row: MessageRow): string {
  return readName(row.id) ?? readName(row.clientId) ?? `${row.role}:${readText(row.createdAt) ?? ''}`
}

/** The id that stays when the host confirms a row: its sender's, else the host's. */
export const lastingRowId = (row: MessageRow): string | null => readName(row.clientId) ?? readName(row.id)

const collator = new Intl.Collator()

type Timed = Pick<MessageRow, 'createdAt'>
const byTime = (a: Timed, b: Timed) => collator.compare(readText(a.createdAt) ?? '', readText(b.createdAt) ?? '')

/** A new list in time order; rows without a time come first, equal ones keep their order. */
export const sortMessagesByCreatedAt = <Row extends Timed>(rows: readonly Row[]): Row[] => [...rows].sort(byTime)

/** The one that would stand last in that order. */
export function latestMessage<Row extends Timed>(rows: readonly Row[], counts: (row: Row) => boolean): Row | undefined {
  let latest: Row | undefined
  for (const row of rows) if (counts(row) && (!latest || byTime(latest, row) <= 0)) latest = row
  return latest
}
