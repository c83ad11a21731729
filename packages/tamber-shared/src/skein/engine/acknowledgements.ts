import type { ByteWriter } from './bytes.ts'
import { writeAck } from './frames.ts'
import { PacketNumbers } from './packet-numbers.ts'
import { MAX_ACK_DELAY_MS } from './recovery.ts'

const PACKETS_PER_ACK = 4

/** Remembers what came, and when the other side should hear of it. */
export class Acknowledgements {
  /** Packets that came. */
  count = 0
  /** When a confirmation has to leave, if nothing takes it along before. */
  dueAt = Number.POSITIVE_INFINITY
  private readonly numbers = new PacketNumbers()
  private newestAt = 0
  private waiting = 0

  /** False for a packet that came before. */
  add(number: number, now: number): boolean {
    if (!this.numbers.add(number)) return false
    this.count++
    if (this.numbers.ranges[0]?.last === number) this.newestAt = now
    return true
  }
  /** Soon; and at once after several packets or a gap, which may be a loss. */
  plan(number: number, now: number): void {
    const [newest] = this.numbers.ranges
    const isInOrder = number === 0 || (newest?.last === number && newest.first < number)
    const isDue = ++this.waiting >= PACKETS_PER_ACK || !isInOrder
    this.dueAt = isDue ? now : Math.min(this.dueAt, now + MAX_ACK_DELAY_MS)
  }
  write(packet: ByteWriter, now: number): void {
    writeAck(packet, this.numbers.ranges, now - this.newestAt)
    this.waiting = 0
    this.dueAt = Number.POSITIVE_INFINITY
  }
}
