/*
 * Receives a file in steps. A begin announces size and digest and returns a ticket, writes append
 * pieces to a file named after it, and finish hands the whole over to the blobs. Any other
 * operation on a known ticket drops it and its file. The announcements live in memory, so a ticket
 * does not outlast this object.
 */
import { isValidAttachmentIntegrity } from 'tamber-shared/attachments'
import { decodeBase64 } from 'tamber-shared/base64'
import type { PlainRecord } from 'tamber-shared/is-record'
import { join } from '../paths.ts'
import { Refusal } from '../refusal.ts'
import type { Blobs, NamedContent } from './blobs.ts'

const MAX_WRITE_BYTES = 1_048_576

/** Files that phones send with a message, straight to this computer. */
export class ReceivedAttachments {
  private readonly folder: string
  private readonly blobs: Blobs
  private readonly expected = new Map<string, NamedContent & { size: number }>()

  /** What has not come whole lies in the folder. */
  constructor(folder: string, blobs: Blobs) {
    this.folder = folder
    this.blobs = blobs
  }

  async handle({ op, ticket, size, sha256, originalName, offset, data }: PlainRecord): Promise<unknown> {
    if (op === 'begin') {
      if (!isValidAttachmentIntegrity({ size, sha256 })) throw refused()
      const begun = globalThis.crypto.randomUUID()
      const name = typeof originalName === 'string' && { originalName }
      this.expected.set(begun, { size: size as number, sha256: sha256 as string, ...name })
      return { ticket: begun }
    }
    const expected = typeof ticket === 'string' ? this.expected.get(ticket) : undefined
    if (typeof ticket !== 'string' || !expected) throw refused()
    const path = join(this.folder, ticket)
    const { disk } = this.blobs
    if (op === 'write') {
      const bytes = decodeBase64(data)
      const written = disk.stat(path)?.size ?? 0
      // The offset must equal what is already on the disk, so a piece that comes twice or out of
      // order is refused.
      if (offset !== written || !bytes?.length || bytes.length > MAX_WRITE_BYTES) throw refused()
      if (written + bytes.length > expected.size) throw refused()
      await disk.append(path, bytes)
    } else if (op === 'finish') {
      // A file that is still short fails here too. Its ticket stays, so the remaining pieces can
      // follow.
      if ((await disk.digest(path)) !== expected.sha256) throw refused()
      // The ticket goes only after the move, so a failed move leaves it in place.
      await this.blobs.take(this.blobs.nameOf(expected), path)
      this.expected.delete(ticket)
    } else {
      this.expected.delete(ticket)
      await disk.remove(path)
    }
    return {}
  }
}

const refused = () => new Refusal('INVALID_PEER_ATTACHMENT', 'This attachment is not as announced')
