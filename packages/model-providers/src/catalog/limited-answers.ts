// A server may send without end, or nothing at all: both cost no more than their limit.

export async function readTextUpTo(response: Response, largestBytes: number): Promise<string> {
  const decoder = new TextDecoder()
  const reader = response.body?.getReader()
  let text = ''
  let size = 0
  for (;;) {
    const part = await reader?.read()
    if (!part || part.done) return text + decoder.decode()
    size += part.value.byteLength
    if (size > largestBytes) {
      void reader?.cancel().catch(() => {})
      throw new Error(`it is larger than ${largestBytes} bytes`)
    }
    text += decoder.decode(part.value, { stream: true })
  }
}

/** A server may go on sending to somebody who no longer listens; the wait ends all the same. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return Promise.race([
    work,
    new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(signal.reason), { once: true })),
  ])
}
