import { concatBytes, utf8 } from 'tamber-shared/skein/encodings'
import { CodedError } from '@/lib/coded-error'

const tooLarge = () => new CodedError('SHARING_RESPONSE_TOO_LARGE')

/** The text of an answer, given up as soon as it is longer than anybody may send. `check` runs after each wait. */
export async function readLimited(
  response: Response,
  maxBytes: number,
  check: () => void,
  decode: (bytes: Uint8Array) => string,
): Promise<string> {
  const declared = response.headers.get('content-length') ?? ''
  if (/^\d+$/.test(declared) && Number(declared) > maxBytes) throw tooLarge()
  // Not every platform gives the body in pieces.
  const reader = response.body?.getReader?.()
  if (!reader) {
    const text = await response.text()
    check()
    if (utf8(text).length > maxBytes) throw tooLarge()
    return text
  }
  const pieces: Uint8Array[] = []
  let size = 0
  for (;;) {
    const { done, value } = await reader.read()
    check()
    if (done) return decode(concatBytes(pieces))
    size += value.length
    if (size > maxBytes) {
      reader.cancel().catch(() => undefined)
      throw tooLarge()
    }
    pieces.push(value)
  }
}
