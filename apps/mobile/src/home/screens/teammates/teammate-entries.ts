/*
 * Tags the rows of both collections with their kind and sorts them together by time, newest first.
 * The order from the two helpers does not last, as the final sort compares time and then key.
 */
import { orderedBotGroups } from '@/chat/bot-group-collection'
import { orderedTeammates } from '@/companions/cloud/teammate-routes'
import { i18n } from '@/i18n/i18n'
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
  const entries: TeammateEntry[] = [
    ...orderedTeammates(bots, '', i18n.language).map((row) => ({ kind: 'bot' as const, row })),
    ...orderedBotGroups(groups, '', i18n.language).map((row) => ({ kind: 'group' as const, row })),
  ]
  // A row without a timestamp counts as 0 and goes last: b at 300, c without one and a at 300
  // become a, b, c.
  const timeOf = ({ row }: TeammateEntry) => row.item.display.timestamp ?? 0
  return entries.sort((a, b) => timeOf(b) - timeOf(a) || a.row.key.localeCompare(b.row.key))
}
