import { decodeBase64 } from 'tamber-shared/base64'
import { FILE_PEER_WRITE_BATCH_BYTES } from 'tamber-shared/file-peer/file-peer-messages'
import type { FileWriter } from '@/platform/files/files-types'
import type { FileProgress } from '../media/peer-hooks'

const MAX_BASE64 = Math.ceil(FILE_PEER_WRITE_BATCH_BYTES / 3) * 4

interface Target {
  writer: FileWriter
  offset: number
  size: number
  isWriting: boolean
  onProgress?: FileProgress
}

/** Files that are arriving, by the connection that brings them. */
export class ReceivedFiles {
  private readonly targets = new Map<string, Target>()

  open(connection: string, writer: FileWriter, size: number, onProgress?: FileProgress): void {
    this.targets.set(connection, { writer, size, offset: 0, isWriting: false, onProgress })
  }

  /** Bytes that stand in the file. */
  written(connection: string): number {
    return this.targets.get(connection)?.offset ?? 0
  }

  /** Ends the file as it is. */
  async close(connection: string): Promise<void> {
    const target = this.targets.get(connection)
    this.targets.delete(connection)
    await target?.writer.close()
  }

  /** Rejects whatever does not continue the file exactly. */
  async write([connection, offset, data]: unknown[]): Promise<void> {
    const target = typeof connection === 'string' ? this.targets.get(connection) : undefined
    const bytes = typeof data === 'string' && data.length <= MAX_BASE64 ? decodeBase64(data) : null
    if (!target || target.isWriting || offset !== target.offset || !bytes) throw new Error('FILE_PEER_WRITE')
    if (bytes.length > FILE_PEER_WRITE_BATCH_BYTES || target.offset + bytes.length > target.size)
      throw new Error('FILE_PEER_WRITE')
    target.isWriting = true
    try {
      await target.writer.write(bytes)
      target.offset += bytes.length
    } finally {
      target.isWriting = false
    }
    try {
      target.onProgress?.(target.offset, target.size)
    } catch {
      // The file does not depend on who watches it.
    }
  }
}
