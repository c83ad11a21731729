import { asRecord, readInteger } from '@/lib/read-record'
import type { HistoryCacheReceipt } from '../history-view-types'

const randomText = () => Math.random().toString(36).slice(2)
/** One for this run of the app: orders of another run say nothing beside those of this one. */
const run = `${randomText()}-${randomText()}`
let order = 0

export const nextHistoryCacheReceipt = (): HistoryCacheReceipt => ({ run, order: ++order })

export function isHistoryCacheReceipt(value: unknown): value is HistoryCacheReceipt {
  const receipt = asRecord(value)
  return typeof receipt?.run === 'string' && readInteger(receipt.order, 1) !== null
}

/**
 * Whether the first was taken after the second. What came in this run is newer than any read of an earlier one; callers
 * say when the second may be from there.
 */
export function historyCacheReceiptFollows(receipt: unknown, other: unknown, allowOtherRun = false): boolean {
  if (!isHistoryCacheReceipt(receipt)) return false
  if (!isHistoryCacheReceipt(other)) return true
  if (receipt.run === other.run) return receipt.order > other.order
  return allowOtherRun && receipt.run === run
}
