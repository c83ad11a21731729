import { gunzipSync } from 'fflate'
import { decodeBase64 } from 'tamber-shared/base64'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readNumber, readText } from '@/lib/read-record'
import { files } from '@/platform/files/files'
import type { FileSource, OpenedFile } from './file-source'

export const MAX_TEXT_BYTES = 10_485_760

export type FileText =
  | { ok: true; text: string; truncated: boolean }
  /** `OVERSIZE` and `BINARY_FILE` are final; others may go by. */
  | { ok: false; code: string; size?: number }

export function decodeGzipBase64Text(base64: string): string {
  const bytes = decodeBase64(base64)
  if (!bytes) throw new CodedError('READ_FAILED', 'The text is damaged')
  return new TextDecoder().decode(gunzipSync(bytes))
}

/** Reads a text file of a computer as it is now. */
export async function readFileText(
  transport: MobileTamberTransport,
  workdir: string,
  relPath: string,
): Promise<FileText> {
  const answer = await withTransientRemoteRetry(() =>
    transport.fileBrowser.readFile(workdir, relPath, { acceptGzip: true }),
  )
  const data = asRecord(answer.data)
  const content = readText(data?.content)
  if (!answer.ok || content === null) {
    const size = readNumber(asRecord(answer.stat)?.size)
    return { ok: false, code: readText(answer.code) ?? 'READ_FAILED', ...(size !== null && { size }) }
  }
  const text = data?.contentEncoding === 'gzip' ? decodeGzipBase64Text(content) : content
  return { ok: true, text, truncated: data?.truncated === true }
}

/** The same by an address with a limit: the computer refuses a larger file before it reads it. */
export async function readLimitedText({ open }: Pick<FileSource, 'open'>, signal?: AbortSignal): Promise<FileText> {
  try {
    return await readOpenedText(await open({ signal }))
  } catch (error) {
    if (remoteErrorCode(error) === 'PAYLOAD_TOO_LARGE') return { ok: false, code: 'OVERSIZE' }
    throw error
  }
}

/** The same of a file that came as it is. It is released here. */
export async function readOpenedText({ url, size, release }: OpenedFile): Promise<FileText> {
  try {
    if (size > MAX_TEXT_BYTES) return { ok: false, code: 'OVERSIZE', size }
    const bytes = await files.readBytes(url)
    if (bytes.includes(0)) return { ok: false, code: 'BINARY_FILE', size }
    return { ok: true, text: new TextDecoder().decode(bytes), truncated: false }
  } finally {
    release()
  }
}
