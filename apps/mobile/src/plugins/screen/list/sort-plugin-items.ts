/*
 * Gives each row one rank and sorts by it, with the later addedAt first among equal ranks; the
 * array passed in keeps its order.
 */
import { readInteger } from '@/lib/read-record'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'

/** Those that the user ordered, then those used last, then the newest. */
export function sortPluginItems<Row extends RemoteCollectionRow>(
  rows: readonly Row[],
  orderedKeys: readonly string[] = [],
): Row[] {
  const rankOf = ({ key, item }: Row) => {
    const place = orderedKeys.indexOf(key)
    if (place >= 0) return place
    const recent = readInteger(item.pluginOrder?.recentIndex, 0, 99)
    // With two ordered keys a recentIndex of 3 gives rank 5, so used rows stay behind ordered
    // ones.
    return recent === null ? Number.POSITIVE_INFINITY : orderedKeys.length + recent
  }
  const ageOf = ({ item }: Row) => readInteger(item.pluginOrder?.addedAt, 1) ?? 0
  const ranked = rows.map((row) => ({ row, rank: rankOf(row), addedAt: ageOf(row) }))
  // Ranks are compared and not subtracted, because infinity minus infinity is NaN.
  return ranked
    .sort((one, other) => (one.rank === other.rank ? other.addedAt - one.addedAt : one.rank < other.rank ? -1 : 1))
    .map(({ row }) => row)
}
