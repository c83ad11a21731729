import type { FileSource } from '@/files/transfers/file-source'
import { createResolvedSource } from '@/files/transfers/resolved-source'
import { showFile } from '@/files/transfers/shown-file'
import type { MobileAttachment } from '../../../outbox/attachments/attachment-record'

/** Opens an attachment that is no picture. It lies on this phone, on the web or on the task's computer. */
export function showAttachment(
  { name, url, path, mimeType }: MobileAttachment,
  onComputer: (source: string, name: string) => FileSource,
): void {
  const source = url || path
  if (!source) return
  const isHere = /^(https?|data|file|blob):/i.test(source)
  showFile(isHere ? createResolvedSource(name, () => ({ url: source, mimeType })) : onComputer(source, name), mimeType)
}
