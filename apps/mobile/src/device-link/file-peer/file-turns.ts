import { createFileReadQueue } from '../media/file-read-queue'

const LANE = 'connection'
/** What is larger may take minutes. */
const SHORT_BYTES = 33_554_432

/** One file after the other on the one connection. */
export class FileTurns {
  private readonly queue = createFileReadQueue()
  /** Those that move or wait. */
  private longOnes = 0

  /** A photo does not wait until a film has come: there are other roads for it. */
  isHeldUp(size: number): boolean {
    return size <= SHORT_BYTES && this.longOnes > 0
  }

  async take<Result>(size: number, move: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const isLong = size > SHORT_BYTES
    if (isLong) this.longOnes++
    try {
      return await this.queue(LANE, move, signal)
    } finally {
      if (isLong) this.longOnes--
    }
  }
}
