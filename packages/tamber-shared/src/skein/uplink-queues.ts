/*
 * Gathers datagrams by destination under fixed limits and packs them into frames. `add` stores a
 * copy and counts its bytes; `takeFrames` empties the queues and packs each destination's
 * datagrams in the order they came, starting a new frame when the next one doesn't fit.
 */
import { MAX_DATAGRAM_FRAME_BYTES } from '../skein.ts'
import { DATAGRAM_HEAD_BYTES, encodeDatagrams, frameHeadBytes } from './datagram-frames.ts'

const MAX_QUEUED_BYTES = 1_048_576
const MAX_DESTINATIONS = 256
const MAX_DATAGRAM_BYTES = 65_000

/** Datagrams of one turn, by destination. What does not fit is dropped: whoever sent it sends again. */
export class UplinkQueues {
  private queues = new Map<string, Uint8Array[]>()
  private bytes = 0

  /** Whether the datagram was taken. */
  add(deviceId: string, datagram: Uint8Array): boolean {
    const { length } = datagram
    const queue = this.queues.get(deviceId)
    // Refusals come before anything is stored, so `bytes` stays the sum of the queued lengths.
    if (length === 0 || length > MAX_DATAGRAM_BYTES || this.bytes + length > MAX_QUEUED_BYTES) return false
    // A full table turns away new destinations, while known ones may still add.
    if (!queue && this.queues.size >= MAX_DESTINATIONS) return false
    if (queue) queue.push(datagram.slice())
    else this.queues.set(deviceId, [datagram.slice()])
    this.bytes += length
    return true
  }

  /** Everything, in as few frames as hold it. */
  takeFrames(): Uint8Array<ArrayBuffer>[] {
    // Keeps hold of the old map, which clear() replaces; were it emptied instead, the datagrams
    // would be lost here.
    const { queues } = this
    this.clear()
    const frames: Uint8Array<ArrayBuffer>[] = []
    for (const [deviceId, datagrams] of queues) {
      let packed: Uint8Array[] = []
      let size = frameHeadBytes(deviceId)
      const finish = () => {
        if (packed.length > 0) frames.push(encodeDatagrams(deviceId, packed))
      }
      for (const datagram of datagrams) {
        const needed = DATAGRAM_HEAD_BYTES + datagram.length
        if (size + needed > MAX_DATAGRAM_FRAME_BYTES) {
          finish()
          packed = []
          size = frameHeadBytes(deviceId)
        }
        packed.push(datagram)
        size += needed
      }
      finish()
    }
    return frames
  }

  clear(): void {
    this.queues = new Map()
    this.bytes = 0
  }
}
