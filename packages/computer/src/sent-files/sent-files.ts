import { parseAttachmentOssRef, parsePeerAttachmentRef } from 'tamber-shared/attachments'
import { digestOf } from 'tamber-shared/digest'
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { asRecord, readFitting } from 'tamber-shared/read-record'
import type { HostObjects } from '../types.ts'
import type { Blobs } from './blobs.ts'

/** A file that came with a message, as the agent finds it. */
export interface SentFile {
  name: string
  path: string
  mimeType: string
  size: number
}

/** Photos and documents of users' messages. The phone names them by where it left them; they are kept here. */
export class SentFiles {
  private readonly blobs: Blobs
  private readonly objects: HostObjects

  constructor(blobs: Blobs, objects: HostObjects) {
    this.blobs = blobs
    this.objects = objects
  }

  /** Fetches what lies in the object storage. What is gone from there stays a mere name. */
  async fetch(files: unknown): Promise<void> {
    for (const { path } of readFitting(files, asRecord)) {
      const reference = parseAttachmentOssRef(String(path))
      const name = reference && this.blobs.nameOf(reference)
      if (!name || this.blobs.has(name)) continue
      const bytes = await this.objects.get(reference.ossKey)
      if (bytes && digestOf(bytes) === reference.sha256) await this.blobs.write(name, bytes)
    }
  }

  /** The files of a message that are here. */
  of(files: unknown): SentFile[] {
    return readFitting(files, asRecord).flatMap(({ name, path: reference, mimeType }) => {
      const blob = this.find(reference)
      if (!blob) return []
      const path = this.blobs.pathOf(blob)
      return [{ name: String(name), path, mimeType: String(mimeType), size: this.blobs.disk.stat(path)?.size ?? 0 }]
    })
  }

  /** What the history keeps of a message: with addresses that hold for every phone, and for longer than an upload. */
  settle(content: PlainRecord): PlainRecord {
    const settle = (member: 'url' | 'path') => (entry: unknown) => {
      const blob = isRecord(entry) ? this.find(entry[member]) : null
      if (!blob) return entry
      return {
        ...(entry as PlainRecord),
        [member]: member === 'url' ? this.blobs.addressOf(blob) : this.blobs.pathOf(blob),
      }
    }
    const { images, files } = content
    return {
      ...content,
      ...(Array.isArray(images) && { images: images.map(settle('url')) }),
      ...(Array.isArray(files) && { files: files.map(settle('path')) }),
    }
  }

  private find(reference: unknown): string | null {
    const given = parsePeerAttachmentRef(reference) ?? parseAttachmentOssRef(String(reference))
    const name = given ? this.blobs.nameOf(given) : this.blobs.nameIn(reference)
    return name && this.blobs.has(name) ? name : null
  }
}
