import { asRecord, readList, readName } from '@/lib/read-record'

/** The inputs that one delivery answers for; several when the host merged them. */
export function readInputDeliveryClientIds(input: unknown): string[] | undefined {
  const record = asRecord(input)
  if (!record || !Object.hasOwn(record, 'deliveryClientIds')) return undefined
  const ids = readList(record.deliveryClientIds, (id) => readName(id, 256), 64)
  if (!ids) throw new Error('deliveryClientIds must contain at most 64 nonempty IDs (256 characters each)')
  return [...new Set(ids)]
}
