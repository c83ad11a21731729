import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { IncomingShareOrder } from './uploads/upload-candidate'

/** For each place the item that belongs there: every batch in its own order, in the places that it holds. */
export function incomingShareSlotOrder(orders: readonly (IncomingShareOrder | undefined)[]): number[] {
  const result = orders.map((_, at) => at)
  for (const batch of new Set(orders.map((order) => order?.batchId))) {
    if (batch === undefined) continue
    const places = result.filter((at) => orders[at]?.batchId === batch)
    const indexOf = (at: number) => orders[at]?.index ?? 0
    const sorted = [...places].sort((a, b) => indexOf(a) - indexOf(b))
    for (const [at, place] of places.entries()) result[place] = sorted[at] as number
  }
  return result
}

/** Puts a finished upload into the list: shared files stand in the order in which they were shared. */
export function insertInShareOrder(
  list: readonly MobileAttachment[],
  record: MobileAttachment,
  orderOf: (id: string) => IncomingShareOrder | undefined,
): MobileAttachment[] {
  const own = orderOf(record.id)
  if (!own) return [...list, record]
  const isSibling = ({ id }: MobileAttachment) => orderOf(id)?.batchId === own.batchId
  const later = list.findIndex((other) => isSibling(other) && (orderOf(other.id)?.index ?? 0) > own.index)
  const last = list.findLastIndex(isSibling)
  const at = later >= 0 ? later : last >= 0 ? last + 1 : list.length
  return list.toSpliced(at, 0, record)
}
