import type { ByteWriter } from './bytes.ts'
import { LIMIT_BYTES, writePing, writeStreamLimit, writeTotalLimit } from './frames.ts'
import type { Cargo } from './recovery.ts'
import type { Streams } from './streams.ts'

/** What the two ends tell each other beside their streams. Lost with a packet, it is said anew with its present value. */
export class Notices {
  /** Asks for a sign of life. */
  mustPing = false
  private readonly streams: Streams
  private mustGrantTotal = false
  private readonly limits = new Set<number>()

  constructor(streams: Streams) {
    this.streams = streams
  }
  get any(): boolean {
    return this.mustPing || this.mustGrantTotal || this.limits.size > 0
  }
  /** Lets the other side send on, as far as there is room again. True when it has to hear so. */
  grant(): boolean {
    const renewed = this.streams.renewGrants()
    for (const { id } of renewed) this.limits.add(id)
    const isTotalRenewed = this.streams.renewTotal()
    this.mustGrantTotal ||= isTotalRenewed
    return renewed.length > 0 || isTotalRenewed
  }

  write(packet: ByteWriter): Cargo[] {
    const cargo: Cargo[] = []
    if (this.mustPing) {
      this.mustPing = false
      writePing(packet)
      cargo.push(again(() => (this.mustPing = true)))
    }
    if (this.mustGrantTotal) {
      this.mustGrantTotal = false
      writeTotalLimit(packet, this.streams.granted)
      cargo.push(again(() => (this.mustGrantTotal = true)))
    }
    for (const id of this.limits) {
      if (packet.room < LIMIT_BYTES) break
      this.limits.delete(id)
      const stream = this.streams.incoming.get(id)
      if (!stream) continue
      writeStreamLimit(packet, id, stream.granted)
      cargo.push(again(() => this.limits.add(id)))
    }
    return cargo
  }
}

const again = (repeat: () => unknown): Cargo => ({ acked: () => {}, lost: repeat, repeat })
