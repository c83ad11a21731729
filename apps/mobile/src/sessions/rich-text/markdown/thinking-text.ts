/**
 * Scans a text once from left to right and cuts it into plain, code and strong tokens. A marker
 * becomes a token only when its closing partner is found; otherwise it stays in the plain text,
 * which is collected until the next token or the end.
 */
export interface ThinkingTextToken {
  kind: 'text' | 'code' | 'strong'
  value: string
}

function isEscaped(text: string, at: number): boolean {
  // An even number of backslashes escape each other, so only an odd number reaches the marker.
  let backslashes = 0
  while (text[at - 1 - backslashes] === '\\') backslashes++
  return backslashes % 2 === 1
}

const BACKTICKS = /`+/g

function codeEnd(text: string, from: number, length: number): number {
  // The expression is shared and has the g flag, so its position must be set before each search.
  BACKTICKS.lastIndex = from
  for (let run = BACKTICKS.exec(text); run; run = BACKTICKS.exec(text)) {
    if (run[0].length === length && !isEscaped(text, run.index)) return run.index
  }
  return -1
}

function strongEnd(text: string, from: number): number {
  for (let at = text.indexOf('**', from); at >= 0; at = text.indexOf('**', at + 2)) {
    // No closer may follow a blank or a star or stand before a star, so "**b ***" stays text.
    if (!isEscaped(text, at) && !/[*\s]/.test(text[at - 1] ?? '') && text[at + 2] !== '*') return at
  }
  return -1
}

function codeValue(raw: string): string {
  const value = raw.replace(/[\r\n]+/g, ' ')
  // One blank on each side is dropped, so that code can begin with a backtick: "`` ` ``" gives
  // "`". Code of blanks alone keeps them.
  return /^ .* $/.test(value) && value.trim() ? value.slice(1, -1) : value
}

/** Sets code and emphasis apart in what an agent thought. */
export function tokenizeThinkingText(text: string): ThinkingTextToken[] {
  const tokens: ThinkingTextToken[] = []
  let plainFrom = 0
  const emit = (kind: 'code' | 'strong', start: number, value: string, next: number) => {
    if (start > plainFrom) tokens.push({ kind: 'text', value: text.slice(plainFrom, start) })
    tokens.push({ kind, value })
    plainFrom = next
    return next
  }
  // A marker that was searched in vain is not searched again: thousands of stray ones stay cheap.
  const unclosedCode = new Set<number>()
  let isStrongUnclosed = false
  for (let at = 0; at < text.length; ) {
    if (text[at] === '`' && !isEscaped(text, at)) {
      let open = at
      while (text[open] === '`') open++
      const length = open - at
      const end: number = unclosedCode.has(length) ? -1 : codeEnd(text, open, length)
      if (end < 0) unclosedCode.add(length)
      at = end < 0 ? open : emit('code', at, codeValue(text.slice(open, end)), end + open - at)
    } else if (
      text.startsWith('**', at) &&
      !isEscaped(text, at) &&
      text[at - 1] !== '*' &&
      /[^*\s]/.test(text[at + 2] ?? ' ')
    ) {
      // Begins one character into the content, which the test above found to be neither star nor
      // blank, so strong text is never empty.
      const end: number = isStrongUnclosed ? -1 : strongEnd(text, at + 3)
      isStrongUnclosed = end < 0
      at = end < 0 ? at + 2 : emit('strong', at, text.slice(at + 2, end), end + 2)
    } else at++
  }
  if (plainFrom < text.length) tokens.push({ kind: 'text', value: text.slice(plainFrom) })
  return tokens
}
