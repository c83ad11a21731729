import { asRecord, readText } from '@/lib/read-record'

/** The words of a row whose content is a text or a record with one. */
export function messageText(content: unknown): string {
  return readText(content) ?? readText(asRecord(content)?.text) ?? ''
}
