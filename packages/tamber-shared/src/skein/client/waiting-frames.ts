/*
 * Holds outgoing frames per device, in the order they came, until take hands over and forgets a
 * device's whole queue; bytes is kept equal to the body bytes held over all queues.
 */
import type { DeviceLinkEnvelope } from '../../envelope.ts'

const MAX_FRAMES = 64

export interface WaitingFrame {
  frame: DeviceLinkEnvelope
  body: Uint8Array
}

/** What goes to devices that are still being dialled. */
export class WaitingFrames {
  bytes = 0
  private readonly queues = new Map<string, WaitingFrame[]>()

  /** False when the device's queue is full. */
  add(deviceId: string, waiting: WaitingFrame): boolean {
    const queue = this.queues.get(deviceId) ?? []
    // Counts frames, not bytes: the 64th is accepted, the 65th refused.
    if (queue.length >= MAX_FRAMES) return false
    this.queues.set(deviceId, [...queue, waiting])
    this.bytes += waiting.body.length
    return true
  }
  take(deviceId: string): WaitingFrame[] {
    const queue = this.queues.get(deviceId) ?? []
    this.queues.delete(deviceId)
    for (const { body } of queue) this.bytes -= body.length
    return queue
  }
  clear(): void {
    this.queues.clear()
    this.bytes = 0
  }
}
