/*
 * Answers a phone's requests to set up a peer connection, then serves files and calls over it. An
 * offer comes first and yields a connection id, which later requests must name over the same link.
 * Opening a file yields a ticket, by which the runtime then reads block by block. When the runtime
 * reports a connection closed, its link and its open files are dropped with it.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import {
  FILE_PEER_IDLE_MS,
  FILE_PEER_VERSION,
  type FilePeerRange,
  parseFilePeerRequest,
} from 'tamber-shared/file-peer/file-peer-messages'
import { canServePeerInvoke } from 'tamber-shared/file-peer/peer-invokes'
import { createFilePeerRuntime } from 'tamber-shared/file-peer/runtime'
import { isRecord } from 'tamber-shared/is-record'
import type { PhoneLink } from '../link/phone-link.ts'
import type { Machine, OpenFile } from '../machine.ts'
import type { MediaFiles } from '../media-files.ts'
import { Refusal, refusalOf } from '../refusal.ts'
import type { ReceivedAttachments } from '../sent-files/received-attachments.ts'

/**
 * An open file, or a range of it, that a ticket stands for. It keeps its connection's id so that
 * its handle can be closed when that connection ends.
 */
interface ServedFile {
  connection: string
  handle: OpenFile
  start: number
  /** Behind the last byte. */
  end: number
}
export interface FilePeerOptions {
  machine: Machine
  media: MediaFiles
  attachments: ReceivedAttachments
  /** What the phone may call over its link. */
  invoke: (link: PhoneLink, channel: string, args: unknown[]) => Promise<unknown>
}

/** Serves this computer's files to its phones past the relay. */
export class FilePeer {
  private readonly options: FilePeerOptions
  /**
   * By connection id, the link over which the offer came; it decides who may use the connection
   * and for whom calls are made.
   */
  private readonly links = new Map<string, PhoneLink>()
  private readonly files = new Map<string, ServedFile>()
  private readonly runtime: ReturnType<typeof createFilePeerRuntime>

  constructor(options: FilePeerOptions) {
    this.options = options
    this.runtime = createFilePeerRuntime(
      {
        closed: (connection) => this.forget(connection),
        invoke: (connection, text) => this.serveCall(connection, text),
        // A plain read names no size, so it gets one block of 16,384 bytes; a batch says itself
        // how much it takes.
        read: (_connection, ticket, offset) => this.read(ticket, offset, 16_384),
        readBatch: (_connection, ticket, offset, maxBytes) => this.read(ticket, offset, maxBytes),
      },
      options.machine.createPeer,
    )
  }

  async handle(link: PhoneLink, value: unknown): Promise<unknown> {
    const request = parse(value)
    const support = { version: FILE_PEER_VERSION, attachments: true, largeAttachments: true, idleMs: FILE_PEER_IDLE_MS }
    if (request.action === 'caps') return support
    if (request.action === 'offer') {
      if (!this.options.machine.createPeer)
        throw new Refusal('UNSUPPORTED_CAPABILITY', 'Files only take the relay here')
      const connection = globalThis.crypto.randomUUID()
      // The link is noted before the offer is accepted, because calls over the new connection are
      // refused without it.
      this.links.set(connection, link)
      // The connection does not outlive the link that asked for it.
      link.onEnd(() => this.runtime.close(connection))
      return { sdp: await this.runtime.accept(connection, [], request.sdp), connection, ...support }
    }
    const { connection } = request
    // Another phone's connection does not exist for this one.
    if (this.links.get(connection) !== link) throw new Refusal('FILE_PEER_CLOSED', 'This connection is not there')
    if (request.action === 'open') return this.open(connection, request.url, request.range)
    if (request.action === 'attachment') return this.options.attachments.handle(request.request)
    this.runtime.close(connection)
    return {}
  }

  stop(): void {
    this.runtime.dispose()
  }

  private async open(connection: string, url: string, range?: FilePeerRange) {
    const { path, size, mimeType, version } = await this.options.media.find(url)
    // The end of a range is its last byte, so for a file of 200 bytes 199 is the highest that
    // passes. A phone that goes on with a file it has in part must name the same version, or it
    // would join pieces of two different files.
    if (range && (range.version !== version || range.end >= size))
      throw new Refusal('FILE_PEER_CHANGED', 'The file is no longer the same')
    const ticket = globalThis.crypto.randomUUID()
    const start = range?.start ?? 0
    // From here on the end lies behind the last byte: a range from 100 to 199 becomes start 100
    // and end 200, with a size of 100.
    const end = range ? range.end + 1 : size
    this.files.set(ticket, { connection, handle: await this.options.machine.disk.open(path), start, end })
    return { ticket, size: end - start, mimeType, version }
  }

  private async read(ticket: string, offset: number, maxBytes: number): Promise<string> {
    const file = this.files.get(ticket)
    if (!file) throw new Refusal('FILE_PEER_CLOSED', 'This file is not open')
    // Offsets count from the start of the served range, not of the file.
    const at = file.start + offset
    // With start 100 and end 200, offset 90 leaves 10 bytes however many are asked for. At offset
    // 100 or beyond, the length is 0 instead of negative.
    const length = Math.max(0, Math.min(maxBytes, file.end - at))
    const bytes = await file.handle.read(at, length)
    // An empty read marks the end and gives up the ticket; another read with it is refused as not
    // open.
    if (bytes.length === 0) await this.close(ticket)
    return encodeBase64(bytes)
  }

  private async close(ticket: string): Promise<void> {
    const file = this.files.get(ticket)
    // The ticket goes before the handle is closed, so a second close meanwhile finds nothing and
    // the handle is closed once.
    this.files.delete(ticket)
    await file?.handle.close()
  }

  private forget(connection: string): void {
    this.links.delete(connection)
    // A Map allows its entries to be deleted while it is walked through. Nobody waits for the
    // handles to close.
    for (const [ticket, file] of this.files) if (file.connection === connection) void this.close(ticket)
  }

  private async serveCall(connection: string, text: string): Promise<string> {
    // Whatever fails in here, even text that is no JSON, becomes an answer with ok false, so the
    // phone hears why.
    try {
      const { channel, args } = JSON.parse(text)
      const link = this.links.get(connection)
      if (!link || !Array.isArray(args) || !canServePeerInvoke(channel, args))
        throw new Refusal('CHANNEL_NOT_ALLOWED', 'This call takes the relay')
      // JSON leaves out fields that are undefined; null keeps the result in the answer.
      return JSON.stringify({ ok: true, result: (await this.options.invoke(link, channel, args)) ?? null })
    } catch (error) {
      return JSON.stringify({ ok: false, error: refusalOf(error) })
    }
  }
}

function parse(value: unknown) {
  try {
    return parseFilePeerRequest(value)
  } catch (error) {
    // The parser's message becomes the code of the refusal, and the action is named only if the
    // value is a record.
    throw new Refusal((error as Error).message, isRecord(value) ? `${value.action} is not as expected` : 'No request')
  }
}
