import { BATCH_BLOCKS, BLOCK_BYTES, FilePeerError, MAX_CREDIT } from './limits.ts'

/** Bytes handed out at once. */
const WRITE_BATCH_BYTES = 262_144

export interface ReceiveStats {
  size: number
  startedAt: number
  received: number
  written: number
  queued: number
  queuedMax: number
  granted: number
  writes: number
  writeMs: number
  writeMaxMs: number
  lastDataAt: number | null
}
export interface ReceiveOptions {
  channel: RTCDataChannel
  ticket: string
  size: number
  /** Resolves when the bytes are safe; only then the sender gets credit for more. */
  write: (offset: number, bytes: Uint8Array) => Promise<void>
}

/** One file, with never more of it in memory than the credit that the sender has. */
export class FileReceiver {
  readonly stats: ReceiveStats
  readonly done: Promise<number>
  private readonly options: ReceiveOptions
  private blocks: Uint8Array[] = []
  private blocksTaken = 0
  private settle: { resolve: (size: number) => void; reject: (error: Error) => void }
  private isWriting = false
  private hasEnded = false
  private isOver = false

  constructor(options: ReceiveOptions) {
    this.options = options
    const { channel, size } = options
    const startedAt = Date.now()
    const counts = {
      received: 0,
      written: 0,
      queued: 0,
      queuedMax: 0,
      granted: 0,
      writes: 0,
      writeMs: 0,
      writeMaxMs: 0,
    }
    this.stats = { size, startedAt, ...counts, lastDataAt: null }
    const settle = {} as typeof this.settle
    this.done = new Promise((resolve, reject) => Object.assign(settle, { resolve, reject }))
    this.settle = settle
    channel.onmessage = ({ data }) => this.take(data)
    this.start()
  }

  private get isStreaming(): boolean {
    return this.options.channel.label === 'files-v2'
  }

  /**
   * For the rest of the file and its end, beyond what the sender still holds. Credit for more would come when the stream is
   * over, and break the rules; less would stop a sender whose blocks are not all full.
   */
  private get neededCredit(): number {
    const { size, received, granted } = this.stats
    return Math.ceil((size - received) / BLOCK_BYTES) + 1 - (granted - this.blocksTaken)
  }

  /** The connection is gone. A file that had come to its end is still written. */
  lose(): void {
    if (!this.hasEnded) this.fail('FILE_PEER_CLOSED')
  }

  private fail(code: string): void {
    if (this.isOver) return
    this.isOver = true
    this.blocks = []
    this.options.channel.onmessage = null
    this.settle.reject(new FilePeerError(code))
  }

  private start(): void {
    const { ticket } = this.options
    if (this.isStreaming) this.grant(Math.min(MAX_CREDIT, this.neededCredit), { ticket, offset: 0 })
    else this.grant(BATCH_BLOCKS, { ticket, offset: this.stats.received })
  }

  private grant(credit: number, stream: object = {}): void {
    this.stats.granted += credit
    this.options.channel.send(JSON.stringify({ credit, ...stream }))
  }

  private take(data: unknown): void {
    const block = data instanceof ArrayBuffer ? new Uint8Array(data) : null
    if (this.isOver || this.hasEnded) return
    if (!block || block.length > BLOCK_BYTES || this.stats.received + block.length > this.stats.size) {
      this.fail('FILE_PEER_BLOCK')
      return
    }
    const { stats } = this
    stats.lastDataAt = Date.now()
    stats.received += block.length
    this.blocksTaken++
    stats.queued += block.length
    stats.queuedMax = Math.max(stats.queuedMax, stats.queued)
    if (block.length === 0) this.hasEnded = true
    else this.blocks.push(block)
    void this.drain()
  }

  private async drain(): Promise<void> {
    if (this.isWriting) return
    this.isWriting = true
    try {
      while (!this.isOver && this.blocks.length > 0) await this.writeNext()
      if (this.hasEnded && !this.isOver) {
        this.isOver = true
        this.settle.resolve(this.stats.written)
      }
    } catch {
      this.fail('FILE_PEER_WRITE')
    } finally {
      this.isWriting = false
    }
  }

  private async writeNext(): Promise<void> {
    const { stats } = this
    const taken = this.blocks.splice(0, WRITE_BATCH_BYTES / BLOCK_BYTES)
    const batch = new Uint8Array(taken.reduce((sum, block) => sum + block.length, 0))
    let at = 0
    for (const block of taken) {
      batch.set(block, at)
      at += block.length
    }
    const startedAt = Date.now()
    await this.options.write(stats.written, batch)
    const ms = Date.now() - startedAt
    stats.written += batch.length
    stats.queued -= batch.length
    stats.writes++
    stats.writeMs += ms
    stats.writeMaxMs = Math.max(stats.writeMaxMs, ms)
    if (this.isOver || this.hasEnded) return
    const credit = Math.min(taken.length, this.neededCredit)
    if (!this.isStreaming) this.askAgain(taken.length)
    else if (credit > 0) this.grant(credit)
  }

  /** The older form answers a whole request before it hears the next one. */
  private outstanding = BATCH_BLOCKS
  private askAgain(written: number): void {
    this.outstanding -= written
    if (this.outstanding > 0) return
    this.outstanding = BATCH_BLOCKS
    this.start()
  }
}
