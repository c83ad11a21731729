/*
 * Keeps at most one peer connection to a computer and reuses it while page and device stay the
 * same. Opening makes an offer in the page, carries it to the computer over the device link and
 * brings the answer back; the connection is stored only when all of that has worked. Callers
 * schedule the idle timer when they are done, and the next open stops it. Closing tells the page
 * and usually the computer, without waiting for either.
 */
import { FILE_PEER_CHANNEL } from 'tamber-shared/file-peer/file-peer-messages'
import type { Clock, Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { randomUuid } from '@/platform/device/crypto'
import type { PageCommands } from './page-commands'
import type { PeerAttachmentSupport } from './peer-attachment-upload'
import { filePeerReuseMs, type TransferPath } from './transfer-guards'

export interface ComputerConnection extends PeerAttachmentSupport {
  /** Its name in the page. */
  id: string
  device: string
  /** Its name at the computer. */
  remote: string
  path: TransferPath
  /**
   * How long it may stand idle before it is closed; null sets no idle timer.
   */
  reuseMs: number | null
}
export interface ComputerConnectionsOptions {
  /** A call over the device link. */
  invoke: (deviceId: string, channel: string, args: unknown[]) => Promise<unknown>
  iceServers: () => Promise<RTCIceServer[]>
  clock: Clock
}

/** The one connection that the page keeps to a computer. */
export class CurrentConnection {
  private readonly options: ComputerConnectionsOptions
  private current: ComputerConnection | null = null
  private page: PageCommands | null = null
  private idle: Timer | null = null

  constructor(options: ComputerConnectionsOptions) {
    this.options = options
  }

  get(): ComputerConnection | null {
    return this.current
  }
  to(device: string): ComputerConnection | null {
    return this.current?.device === device ? this.current : null
  }

  /** Opens a connection unless one stands. `check` throws once nobody wants it any more. */
  async open(page: PageCommands, device: string, check: () => void): Promise<ComputerConnection> {
    // Stopped before anything else, so the timer cannot close a connection that is about to be
    // reused.
    this.stopIdle()
    // A connection made in another page is of no use here, even to the same device.
    const known = this.page === page ? this.to(device) : null
    if (known) return known
    await this.close()
    // Failing to get servers is not fatal; the offer is then made without them.
    const iceServers = await this.options.iceServers().catch(() => [])
    // Repeated after the waits below too, since the wish for the connection may end during each of
    // them.
    check()
    const id = randomUuid()
    // Stays empty until the computer has named its side, so the cleanup knows whether there is
    // anything to close there.
    let remote = ''
    try {
      const sdp = await page.send('offer', [id, iceServers, true])
      check()
      const answer = asRecord(await this.options.invoke(device, FILE_PEER_CHANNEL, [{ action: 'offer', sdp }]))
      if (typeof answer?.sdp !== 'string' || typeof answer.connection !== 'string')
        throw new CodedError('FILE_PEER_UNAVAILABLE')
      remote = answer.connection
      check()
      await page.send('answer', [id, answer.sdp])
      check()
      this.page = page
      this.current = {
        id,
        device,
        remote,
        path: 'unknown',
        attachments: answer.attachments === true,
        largeAttachments: answer.largeAttachments === true,
        reuseMs: filePeerReuseMs(answer.idleMs, answer.sessionBound),
      }
      return this.current
    } catch (error) {
      // Not awaited, and its failure is swallowed, so the caller gets the first error and not one
      // from the cleanup.
      page.send('close', [id]).catch(() => undefined)
      if (remote) this.tellComputer(device, remote)
      throw error
    }
  }

  async close(tellComputer = true): Promise<void> {
    this.stopIdle()
    // Copied before forget clears both fields; they are still needed for the two messages below.
    const { current, page } = this
    this.forget()
    if (!current) return
    page?.send('close', [current.id]).catch(() => undefined)
    if (tellComputer) this.tellComputer(current.device, current.remote)
  }

  /** The page is gone, or ended the connection by itself. */
  forget(id = this.current?.id): void {
    // An id that is not the current one changes nothing, so late news about an old connection
    // leaves its successor alone.
    if (this.current?.id !== id) return
    this.stopIdle()
    this.current = null
    this.page = null
  }

  scheduleIdle(): void {
    this.stopIdle()
    const { current } = this
    // Null is compared explicitly, so a reuse time of 0 would still set a timer.
    if (!current || current.reuseMs === null) return
    this.idle = this.options.clock.setTimeout(() => void this.close(), current.reuseMs)
  }
  stopIdle(): void {
    this.options.clock.clearTimeout(this.idle)
    this.idle = null
  }

  /**
   * Best effort: a computer that cannot be reached causes no error here.
   */
  private tellComputer(device: string, connection: string): void {
    this.options.invoke(device, FILE_PEER_CHANNEL, [{ action: 'close', connection }]).catch(() => undefined)
  }
}
