import { readBytesUpTo } from 'tamber-shared/limited-answers'

// A server may send without end, or nothing at all: both cost no more than their limit.

export async function readTextUpTo(response: Response, largestBytes: number): Promise<string> {
  const bytes = await readBytesUpTo(response, largestBytes)
  if (!bytes) throw new Error(`it is larger than ${largestBytes} bytes`)
  return new TextDecoder().decode(bytes)
}

/** A server may go on sending to somebody who no longer listens; the wait ends all the same. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return Promise.race([
    work,
    new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason), { once: true })),
  ])
}
