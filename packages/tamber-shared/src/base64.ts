/** As many characters as one call takes as arguments. */
const SLICE = 8_192

/** Looks for what may not be there: a pattern of the whole text runs out of stack after some megabytes. */
function isBase64(text: string): boolean {
  const end = text.length - (text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0)
  return text.length % 4 === 0 && !/[^A-Za-z0-9+/]/.test(text.slice(0, end))
}

export function encodeBase64(bytes: Uint8Array): string {
  let binary = ''
  // Several times faster than to spread them: sound and files pass here all the time.
  for (let at = 0; at < bytes.length; at += SLICE)
    binary += String.fromCharCode.apply(null, bytes.subarray(at, at + SLICE) as unknown as number[])
  return btoa(binary)
}

/** Null for anything but padded base64 of the standard alphabet. */
export function decodeBase64(text: unknown): Uint8Array<ArrayBuffer> | null {
  if (typeof text !== 'string' || !isBase64(text)) return null
  const binary = atob(text)
  const bytes = new Uint8Array(binary.length)
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at)
  return bytes
}
