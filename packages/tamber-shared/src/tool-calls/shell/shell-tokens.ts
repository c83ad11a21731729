/** A word of a command line, its quotes and escapes resolved, and the index after it. */
export interface ShellToken {
  text: string
  end: number
}
export interface PosixShellToken extends ShellToken {
  /** Some part stood in quotes. */
  quoted: boolean
  /** Some character stood outside quotes and was not escaped. */
  hasUnquotedLiteral: boolean
}

export const isSpace = (char: string | undefined) => char !== undefined && /\s/.test(char)

export function skipSpace(text: string, start: number): number {
  let at = start
  while (at < text.length && isSpace(text[at])) at += 1
  return at
}

/** As a POSIX shell reads a word; null at the end of the text and for one that is not closed. */
export function readPosixShellToken(text: string, start: number): PosixShellToken | null {
  let at = skipSpace(text, start)
  if (at >= text.length) return null
  const token: PosixShellToken = { text: '', end: at, quoted: false, hasUnquotedLiteral: false }
  while (at < text.length && !isSpace(text[at])) {
    const char = text[at] as string
    if (char === "'") {
      const close = text.indexOf("'", at + 1)
      if (close < 0) return null
      token.text += text.slice(at + 1, close)
      token.quoted = true
      at = close + 1
    } else if (char === '"') {
      const part = readDoubleQuoted(text, at + 1)
      if (!part) return null
      token.text += part.text
      token.quoted = true
      at = part.end
    } else if (char === '\\') {
      const escaped = text[at + 1]
      if (escaped === undefined) return null
      if (escaped !== '\n') token.text += escaped
      at += 2
    } else {
      token.text += char
      token.hasUnquotedLiteral = true
      at += 1
    }
  }
  token.end = at
  return token
}

function readDoubleQuoted(text: string, start: number): ShellToken | null {
  let value = ''
  let at = start
  while (at < text.length) {
    const char = text[at] as string
    if (char === '"') return { text: value, end: at + 1 }
    if (char !== '\\') {
      value += char
      at += 1
      continue
    }
    const next = text[at + 1]
    if (next === undefined) return null
    if (next !== '\n') value += '$`"\\'.includes(next) ? next : char + next
    at += 2
  }
  return null
}

/** As PowerShell and cmd read a word: quotes count only at its start. */
export function readShellToken(text: string, start: number): ShellToken | null {
  const begin = skipSpace(text, start)
  if (begin >= text.length) return null
  const quote = text[begin] as string
  if (quote !== '"' && quote !== "'") {
    let end = begin
    while (end < text.length && !isSpace(text[end])) end += 1
    return { text: text.slice(begin, end), end }
  }
  let value = ''
  for (let at = begin + 1; at < text.length; at += 1) {
    const char = text[at] as string
    const next = text[at + 1]
    const escapes = quote === "'" ? char === "'" && next === "'" : (char === '\\' || char === '`') && next === '"'
    if (escapes) {
      value += quote
      at += 1
    } else if (char === quote) return { text: value, end: at + 1 }
    else value += char
  }
  return null
}
