import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

export interface TeammateEntry {
  kind: 'bot' | 'group'
  row: RemoteCollectionRow
}

/** Bots and groups in one order, the one with the latest word first. */
export function teammateEntries(
  bots: readonly RemoteCollectionRow[],
  groups: readonly RemoteCollectionRow[],
): TeammateEntry[] {
  const entries: TeammateEntry[] = []
  for (const row of bots) {
    if (row.item.ref.kind === 'bot') entries.push({ kind: 'bot', row })
  }
  for (const row of groups) entries.push({ kind: 'group', row })
  const timeOf = ({ row }: TeammateEntry) => row.item.display.timestamp ?? 0
  return entries.sort((a, b) => timeOf(b) - timeOf(a) || a.row.key.localeCompare(b.row.key))
}
