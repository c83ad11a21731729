import { abortError } from '@/lib/abort'
import { createSerialQueue } from '@/lib/serial-queue'

export type FileReadQueue = <Result>(lane: string, task: () => Promise<Result>, signal?: AbortSignal) => Promise<Result>

/** One read after the other in each lane. Whoever gives up waiting is not run at all. */
export function createFileReadQueue(): FileReadQueue {
  const lanes = new Map<string, ReturnType<typeof createSerialQueue>>()
  return (lane, task, signal) => {
    const queue = lanes.get(lane) ?? createSerialQueue()
    lanes.set(lane, queue)
    return queue(() => {
      if (signal?.aborted) throw abortError(signal)
      return task()
    })
  }
}
