import { concatBytes } from './concat-bytes.ts'

/** An answer's body; null as soon as it is longer than that, whatever the server goes on to send. */
export async function readBytesUpTo(response: Response, maxBytes: number): Promise<Uint8Array | null> {
  if (Number(response.headers.get('content-length')) > maxBytes) return null
  // Not every platform gives the body in pieces.
  const reader = response.body?.getReader?.()
  if (!reader) {
    const bytes = new Uint8Array(await response.arrayBuffer())
    return bytes.length <= maxBytes ? bytes : null
  }
  const pieces: Uint8Array[] = []
  let size = 0
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return concatBytes(pieces)
    size += value.length
    if (size > maxBytes) {
      reader.cancel().catch(() => undefined)
      return null
    }
    pieces.push(value)
  }
}
