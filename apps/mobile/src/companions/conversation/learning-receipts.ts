/*
 * Reads learning receipts out of metadata of unknown shape and folds them into at most one row for
 * each kind. An entry is taken whole or dropped, so the grouping works on complete receipts only.
 */
import { asRecord, readFitting, readName, readOneOf } from '@/lib/read-record'

/**
 * The order here is the order of the rows, and the same list serves as the type and as the check
 * on reading.
 */
const KINDS = ['memory', 'skill'] as const
const ACTIONS = ['created', 'updated'] as const

/** Something that a companion has learned while it answered. */
export interface BotLearningReceipt {
  kind: (typeof KINDS)[number]
  key: string
  title: string
  action: (typeof ACTIONS)[number]
}

function readReceipt(value: unknown): BotLearningReceipt | null {
  // A value that is no record passes through the optional reads and ends as null.
  const record = asRecord(value)
  const kind = readOneOf(record?.kind, KINDS)
  const action = readOneOf(record?.action, ACTIONS)
  const key = readName(record?.key)
  const title = readName(record?.title)
  return kind && action && key && title ? { kind, key, title, action } : null
}

export const readBotLearningReceipts = (value: unknown): BotLearningReceipt[] => readFitting(value, readReceipt)

/** One line for each kind, memories first. */
export function botLearningRows(value: unknown): BotLearningReceipt[] {
  const receipts = readBotLearningReceipts(value)
  return KINDS.flatMap((kind) => {
    const own = receipts.filter((receipt) => receipt.kind === kind)
    if (own.length === 0) return []
    // One update colours the whole row: "Pruning" created and "Sowing" updated become "Pruning ·
    // Sowing" with 'updated'.
    const action = own.some((receipt) => receipt.action === 'updated') ? 'updated' : 'created'
    return [{ kind, key: kind, title: own.map(({ title }) => title).join(' · '), action }]
  })
}
