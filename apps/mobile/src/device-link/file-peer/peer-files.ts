/*
 * Moves files between the phone and a computer over a peer connection held by a page, and offers
 * this to the app through hooks while a page is attached. A download or upload begins an
 * Operation, waits for its turn, connects and transfers, calling `check` between steps so that
 * outdated work stops. Null sends the caller to another road; an error means that the work was
 * cancelled or broke. A way that fails puts its computer on cooldown. Page, connection, reset
 * counts and the two flags are shared by all transfers.
 */
import { encodeBase64 } from 'tamber-shared/base64'
import {
  FILE_PEER_CHANNEL,
  type FilePeerFile,
  type FilePeerRange,
  parseFilePeerFile,
} from 'tamber-shared/file-peer/file-peer-messages'
import { canUsePeerInvoke } from 'tamber-shared/file-peer/peer-invokes'
import { type Clock, systemClock } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { asRecord, parseJson } from '@/lib/read-record'
import { randomUuid } from '@/platform/device/crypto'
import { files } from '@/platform/files/files'
import { newStagedPath, type PeerFileCache, stageFile } from '../media/peer-file-cache'
import {
  type FileProgress,
  installPeerFileDownload,
  installPeerInvoke,
  installPeerReset,
  installPeerUpload,
  installPeerUploadProbe,
  type PeerFileDownload,
  type PeerInvoke,
  type PeerUpload,
} from '../media/peer-hooks'
import { canStagePeerMedia, peerMediaUri, releasePeerMedia } from '../media/peer-media'
import type { RemoteMediaResult } from '../media/remote-media'
import { type ComputerConnection, type ComputerConnectionsOptions, CurrentConnection } from './computer-connection'
import { FileTurns } from './file-turns'
import { PageCommands } from './page-commands'
import type { PeerFileWriteReply } from './page-messages'
import { canSendPeerAttachment, uploadPeerAttachment } from './peer-attachment-upload'
import { receiveFile } from './receive-file'
import { ReceivedFiles } from './received-files'
import { createPeerTransferCooldown } from './transfer-guards'

const MEDIA_FETCH_CHANNEL = 'device-link:media:fetch'
const cancelled = () => new CodedError('FILE_PEER_CANCELLED')

export interface PeerFilesOptions extends Omit<ComputerConnectionsOptions, 'clock'> {
  openCache: () => Promise<PeerFileCache | null>
  isForeground: () => boolean
  clock?: Clock
}

/** An operation that stops by itself once the page, the account or the computer's link has changed. */
interface Operation {
  page: PageCommands
  device: string
  signal?: AbortSignal
  isCurrent: () => boolean
  /** Gives the result on, or frees what it holds and throws. */
  check: <Result extends RemoteMediaResult | null | undefined>(result?: Result) => Result
}

/** Files between the phone and a computer past the relay. Where that fails, callers have another road. */
export class PeerFiles {
  /** A page belongs to the one that it was attached to. */
  readonly name = randomUuid()
  private readonly options: PeerFilesOptions
  private readonly clock: Clock
  private readonly connection: CurrentConnection
  private readonly received = new ReceivedFiles()
  private readonly turns = new FileTurns()
  private readonly cooldown = createPeerTransferCooldown()
  /**
   * How often each computer was reset. An operation remembers the count from its start, and a
   * different one later makes it outdated.
   */
  private readonly resets = new Map<string, number>()
  private page: PageCommands | null = null
  private post: (text: string) => void = () => {}
  /** An attachment is being sent. */
  private isBusy = false
  /**
   * Small reads are still allowed during a receive, unlike while an attachment is sent, but they
   * must then leave the idle countdown alone.
   */
  private isReceiving = false

  constructor(options: PeerFilesOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    this.connection = new CurrentConnection({ ...options, clock: this.clock })
  }

  /** The page runs. Returns what is to be done when it goes. */
  attach(post: (text: string) => void): () => void {
    const page = new PageCommands(post, this.clock)
    this.page = page
    this.post = post
    const uninstall = [
      installPeerFileDownload(this.download),
      installPeerUpload(this.upload),
      installPeerUploadProbe(async (device) => this.mayTry(device)),
      installPeerInvoke(this.invoke),
      installPeerReset(this.reset),
    ]
    return () => {
      for (const end of uninstall) end()
      // Another page may have been attached since; its state and connection are not this one's to
      // clear.
      if (this.page !== page) return
      this.page = null
      this.connection.forget()
      // With the page gone, `check` fails in every operation that these rejections wake, so they
      // end as cancelled and cause no cooldown.
      page.rejectAll('FILE_PEER_CANCELLED')
    }
  }

  receive(message: Record<string, unknown>): void {
    const { type, id, args, connection } = message
    if (type === 'reply') this.page?.takeReply(id, message.ok, message.result)
    // Its commands are answered all the same: a file that had come to its end is still being written.
    else if (type === 'closed' && typeof connection === 'string') this.connection.forget(connection)
    else if (type === 'write' && typeof id === 'string') void this.takeWrite(id, Array.isArray(args) ? args : [])
  }

  private async takeWrite(id: string, args: unknown[]): Promise<void> {
    const { page, post } = this
    const ok = await this.received.write(args).then(
      () => true,
      () => false,
    )
    // A page that came during the write does not know this id, so the reply is dropped.
    if (this.page !== page) return
    // Only bytes that were accepted prolong the receive; refused ones let its limit run on.
    if (ok) page?.noteWrite()
    const reply: PeerFileWriteReply = { type: 'writeReply', id, ok }
    try {
      post(JSON.stringify(reply))
    } catch {
      // The page is going.
    }
  }

  private mayTry(device: string): boolean {
    return this.page !== null && this.options.isForeground() && this.cooldown.remaining(device) === 0
  }

  private begin(device: string, signal?: AbortSignal): Operation | null {
    const { page } = this
    const reset = this.resets.get(device)
    if (!page) return null
    // The foreground is asked anew at each call: an app that went away and came back between two
    // checks passes. A changed page, a reset or an abort is final.
    const isCurrent = () =>
      this.page === page && this.options.isForeground() && this.resets.get(device) === reset && !signal?.aborted
    return {
      page,
      device,
      signal,
      isCurrent,
      check(result) {
        if (isCurrent()) return result as never
        if (result) releasePeerMedia(peerMediaUri(result))
        throw cancelled()
      },
    }
  }

  private readonly reset = (device: string): void => {
    // Counted even when no connection is open, so operations that still wait for their turn or are
    // just connecting become outdated too.
    this.resets.set(device, (this.resets.get(device) ?? 0) + 1)
    const connection = this.connection.to(device)
    if (!connection) return
    this.page?.rejectReceive(connection.id, 'FILE_PEER_CANCELLED')
    void this.connection.close(false)
  }

  private readonly download: PeerFileDownload = async (device, url, signal, trace, file, onProgress, range) => {
    const operation = this.begin(device, signal)
    if (!operation) return null
    const { check, isCurrent } = operation
    // A range passes by the cache and the hold-up, and its turn is measured by its own length:
    // 1,000,000 bytes out of a film count as short.
    if (range)
      return this.turns.take(
        range.end - range.start,
        async () => {
          check()
          return check(await this.transfer(operation, url, { trace, range }))
        },
        signal,
      )
    const openCache = () => this.options.openCache().catch(() => null)
    const takeCopy = async (cache: PeerFileCache | null) => {
      if (file?.skipCache) return null
      // A cache that fails counts as a miss. An outdated operation throws here, and `check` first
      // releases the copy that was found.
      const copy = check(await cache?.read(device, url, file, isCurrent).catch(() => null))
      if (!copy) return null
      reportProgress(onProgress, copy.size ?? 0)
      log('debug', 'files', 'file cache hit', { trace, size: copy.size })
      return copy
    }
    const size = file?.size ?? 0
    // Behind a long file only a cached copy can be given; without one the caller gets null at once
    // instead of waiting. An unknown size counts as 0, so as short.
    if (this.turns.isHeldUp(size)) return takeCopy(await openCache())
    return this.turns.take(
      size,
      async () => {
        check()
        // Looked up inside the turn, so a second request for the same file finds what the first
        // one stored while it waited.
        const cache = await openCache()
        // The old entry has to go first: if the transfer or the storing fails, a later read must
        // not find it again.
        if (file?.skipCache) await cache?.invalidate(device, url).catch(() => undefined)
        const copy = await takeCopy(cache)
        if (copy) return copy
        if (file) await cache?.prune(device, url, file.size).catch(() => undefined)
        check()
        const result = await this.transfer(operation, url, { trace, onProgress })
        // A failed store costs only the next cache hit; the file is still given on.
        if (result && isCurrent()) await cache?.store(device, url, result).catch(() => undefined)
        return check(result)
      },
      signal,
    )
  }

  /** A connection to the computer, or null when there is no way to it now. */
  private async connect({ page, device, check }: Operation): Promise<ComputerConnection | null> {
    // Asked again here because the cooldown may have begun while the operation waited for its
    // turn.
    if (this.cooldown.remaining(device) > 0) return null
    try {
      return await this.connection.open(page, device, check)
    } catch (error) {
      // Throws for an outdated operation, so a connection that was cut off on purpose is not held
      // against the computer.
      check()
      log('debug', 'files', 'no direct way to the computer', { reason: errorCode(error) ?? 'failed' })
      this.cooldown.fail(device)
      return null
    }
  }

  private async transfer(
    operation: Operation,
    url: string,
    { trace, onProgress, range }: { trace?: number; onProgress?: FileProgress; range?: FilePeerRange },
  ): Promise<RemoteMediaResult | null> {
    const { page, device, signal, check } = operation
    const connection = await this.connect(operation)
    if (!connection) return null
    const { id, remote } = connection
    this.isReceiving = true
    // The page has no command that ends a single receive, so cancelling one closes the whole
    // connection.
    const cancel = () => {
      page.rejectReceive(id, 'FILE_PEER_CANCELLED')
      void this.connection.close()
    }
    // An abort before the receive has begun finds nothing to reject; the `check` after the open
    // request ends the transfer then.
    signal?.addEventListener('abort', cancel, { once: true })
    try {
      const request = { action: 'open', connection: remote, url, ...(range && { range }) }
      const file = parseFilePeerFile(await this.options.invoke(device, FILE_PEER_CHANNEL, [request]))
      check()
      const { size, mimeType, version } = file
      // Too little room on the phone is no fault of the way, so this gives null without a
      // cooldown.
      if (!canStagePeerMedia(size, await files.freeBytes())) return null
      const path = await newStagedPath()
      const { received, clock } = this
      // `failTransfer` always throws, so what follows runs only for a complete receive. A range
      // passes null for the file, which leaves out the question whether it has changed.
      await receiveFile({ page, connection, received, file, path, trace, onProgress, clock }).catch((error) =>
        this.failTransfer(operation, url, range ? null : file, error),
      )
      this.cooldown.success(device)
      return await stageFile(path, { size, mimeType, ...(version && { version }), ossKey: '' })
    } finally {
      signal?.removeEventListener('abort', cancel)
      this.isReceiving = false
      this.connection.scheduleIdle()
    }
  }

  /** Finds out what the failure means: a file that changed is no fault of the way to it. */
  private async failTransfer(
    { device, check }: Operation,
    url: string,
    file: FilePeerFile | null,
    error: unknown,
  ): Promise<never> {
    // Comes first so that a cancelled transfer neither asks the computer nor starts a cooldown.
    check()
    if (errorCode(error) === 'FILE_PEER_CHANGED') throw error
    await this.connection.close()
    const hasChanged = file !== null && (await this.hasChanged(device, url, file))
    // Closing and asking took time, and the operation may have become outdated meanwhile; without
    // this the computer would get a cooldown for it.
    check()
    if (hasChanged) throw new CodedError('FILE_PEER_CHANGED')
    this.cooldown.fail(device)
    throw error
  }

  /** A computer whose file ended early takes the credit for its rest as a fault, and hangs up before it can say so. */
  private async hasChanged(device: string, url: string, { size, version }: FilePeerFile): Promise<boolean> {
    // Goes through the relay, since the peer connection is closed by now, and asks for the
    // description alone.
    const request = { url, prepareOnly: true, metadataOnly: true }
    const now = asRecord(await this.options.invoke(device, MEDIA_FETCH_CHANNEL, [request]).catch(() => null))
    // No answer counts as unchanged, so the way gets the blame. A file opened with 24,000,001
    // bytes that now has 1,000,000 has changed; versions are compared only if the opened file had
    // one.
    return now !== null && (now.size !== size || (version !== undefined && now.version !== version))
  }

  private readonly upload: PeerUpload = async (device, uri, metadata, signal) => {
    const operation = this.begin(device, signal)
    if (!operation) return null
    const { check, isCurrent, page } = operation
    if (this.turns.isHeldUp(metadata.size)) return null
    return this.turns.take(
      metadata.size,
      async () => {
        check()
        try {
          const connection = await this.connect(operation)
          check()
          if (!connection || !canSendPeerAttachment(connection, metadata.size)) return null
          // An idle countdown left from earlier use could otherwise close the connection in the
          // middle of the upload.
          this.connection.stopIdle()
          // From here on small reads are turned away, until the `finally` below.
          this.isBusy = true
          const startedAt = this.clock.monotonic()
          const reference = await uploadPeerAttachment(
            metadata,
            async (offset, length) => {
              const chunk = await files.readBytes(uri, { offset, length })
              // The file on the phone is shorter than its metadata says; going on would send fewer
              // bytes than were announced.
              if (chunk.length < length) throw new CodedError('FILE_PEER_CHANGED')
              return encodeBase64(chunk)
            },
            async (request, timeoutMs) => {
              // A cancel must get through even when the operation is outdated, for that is often
              // why it is sent.
              if (request.op !== 'cancel') check()
              const args = [{ action: 'attachment', connection: connection.remote, request }]
              const answer = await this.call(page, connection, FILE_PEER_CHANNEL, args, timeoutMs)
              if (request.op !== 'cancel') check()
              if (answer?.ok !== true) throw new CodedError('FILE_PEER_UPLOAD')
              return answer.result
            },
            () => void check(),
          )
          const transferMs = Math.round(this.clock.monotonic() - startedAt)
          // The lower bound of 1 ms avoids a division by zero. 2,500,000 bytes in 500 ms give
          // 5,000,000 per second.
          const bytesPerSecond = Math.round((metadata.size * 1_000) / Math.max(1, transferMs))
          log('debug', 'files', 'peer attachment uploaded', { bytes: metadata.size, transferMs, bytesPerSecond })
          return reference
        } catch {
          // Throws if the operation was cancelled. Any other failure, a refusal by the computer
          // included, starts the cooldown and gives null.
          check()
          this.cooldown.fail(device)
          return null
        } finally {
          this.isBusy = false
          // After a reset or a change of page the current connection may be another one, whose
          // countdown is not for this upload to start.
          if (isCurrent()) this.connection.scheduleIdle()
        }
      },
      signal,
    )
  }

  /** Small reads take the way that a file opened; none is opened for them. */
  private readonly invoke: PeerInvoke = async (device, channel, args) => {
    const { page } = this
    const connection = this.connection.to(device)
    if (!page || !connection || this.isBusy || !canUsePeerInvoke(channel, args)) return null
    try {
      const answer = await this.call(page, connection, channel, args)
      // A file that comes or goes on the same connection needs it for longer.
      const isUnused = !this.isBusy && !this.isReceiving
      // The connection may have been replaced during the call; the countdown is started only for
      // the one that was used.
      if (isUnused && this.connection.get() === connection) this.connection.scheduleIdle()
      // The result is wrapped so that a null from the computer differs from null for "no answer
      // this way".
      return answer?.ok === true ? { ok: true, result: answer.result } : null
    } catch {
      return null
    }
  }

  private async call(
    page: PageCommands,
    { id }: ComputerConnection,
    channel: string,
    args: unknown[],
    timeoutMs?: number,
  ): Promise<Record<string, unknown> | null> {
    const request = JSON.stringify({ channel, args })
    // The limit goes to the page as an argument and to PageCommands as well, which raises it to at
    // least its default. An answer that is not text becomes null, and callers treat that as a
    // failure.
    const answer = await page.send('invoke', [id, request, timeoutMs ?? null], timeoutMs)
    return typeof answer === 'string' ? asRecord(parseJson(answer)) : null
  }
}

function reportProgress(onProgress: FileProgress | undefined, size: number): void {
  try {
    // A cached copy is reported as complete in one step, with the same number for done and total.
    onProgress?.(size, size)
  } catch {
    // The file does not depend on who watches it.
  }
}
