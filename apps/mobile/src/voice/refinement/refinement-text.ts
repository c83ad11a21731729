/**
 * Cuts context to a length the request can carry, and reads a string field out of JSON that is
 * still incomplete. Line ends become \n before lengths are measured.
 */
const MAX_SIDE_CONTEXT_CHARS = 1_200
const MAX_REPLY_CHARS = 500

const withPlainLines = (text: string) => text.replace(/\r\n?/g, '\n')

export const takeRefinementContextHead = (text: string, limit = MAX_SIDE_CONTEXT_CHARS): string =>
  withPlainLines(text).slice(0, Math.max(0, limit))
/**
 * The check is needed because slice(-0) would return the whole text.
 */
export const takeRefinementContextTail = (text: string, limit = MAX_SIDE_CONTEXT_CHARS): string =>
  limit > 0 ? withPlainLines(text).slice(-limit) : ''

/** A long message keeps its beginning and its end. */
export function truncateRefinementReply(text: string, limit = MAX_REPLY_CHARS): string {
  const whole = withPlainLines(text).trim()
  const gap = '\n…\n'
  if (whole.length <= limit) return whole
  if (limit <= gap.length) return whole.slice(0, Math.max(0, limit))
  const head = Math.floor((limit - gap.length) / 2)
  // The start is negative and counts from the end: with limit 10, head is 3 and 3 - 7 takes the
  // last 4 characters.
  return whole.slice(0, head) + gap + whole.slice(head - (limit - gap.length))
}

const ESCAPES: Record<string, string> = { b: '\b', f: '\f', n: '\n', r: '\r', t: '\t' }

/** The text of a field in JSON that is still arriving; null while nothing of it is there. */
export function extractJsonStringFieldSnapshot(json: string, field: string): string | null {
  const name = field.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  const start = new RegExp(`"${name}"\\s*:\\s*"`).exec(json)
  if (!start) return null
  let text = ''
  for (let at = start.index + start[0].length; at < json.length; at++) {
    const character = json[at] as string
    if (character === '"') return text
    if (character !== '\\') {
      text += character
      continue
    }
    const escaped = json[++at]
    // A backslash at the very end waits for its partner in the next snapshot.
    if (escaped === undefined) break
    if (escaped !== 'u') {
      // Quote, slash and backslash are not in the table and stand for themselves.
      text += ESCAPES[escaped] ?? escaped
      continue
    }
    const code = json.slice(at + 1, at + 5)
    if (!/^[0-9a-f]{4}$/i.test(code)) return text
    // The two halves of a surrogate pair come as separate escapes and join in the string.
    text += String.fromCharCode(Number.parseInt(code, 16))
    at += 4
  }
  return text || null
}
