import { asRecord, readName } from '@/lib/read-record'

/** The answers to "where is this object?" that this phone gave itself, since it alone could decrypt the object. */
const receipts = new WeakSet<object>()

export interface MediaReceipt {
  getUrl: string
  size: number
  mimeType: string
  expiresAt: string
  /** For a viewer: the file stays until the returned function is called. */
  protectLocalFile?: () => () => void
}

export function localSkeinMediaReceipt(receipt: MediaReceipt): MediaReceipt {
  receipts.add(receipt)
  return receipt
}
export const isLocalSkeinMediaReceipt = (answer: unknown): answer is MediaReceipt =>
  typeof answer === 'object' && answer !== null && receipts.has(answer)

/** Where the object can be loaded from. No service may name a file of this phone. */
export function objectAddress(answer: unknown): string | null {
  const url = readName(asRecord(answer)?.getUrl)
  return url && (url.startsWith('http') || isLocalSkeinMediaReceipt(answer)) ? url : null
}
