/*
 * Scans a shell command line character by character, without running or expanding anything. One
 * scanner cuts it into steps at the separators the caller names, one looks for a background "&",
 * and one splits a single step into words. All three track the open quote, so an operator inside
 * quotes is plain text. They share no state and can be called in any order.
 */
import { isSpace } from './shell-tokens.ts'

/** A word of a simple command. */
export interface CommandToken {
  text: string
  /** An unquoted "<", ">" or "(" stands in it. */
  unquotedMeta: boolean
  hasQuoted: boolean
}

/** Cuts a command line at separators outside quotes. Null for an open quote, and for "||" where that is no separator. */
export function splitTopLevel(text: string, separators: readonly string[]): string[] | null {
  const pieces: string[] = []
  let quote = ''
  let start = 0
  for (let at = 0; at < text.length; at += 1) {
    const char = text[at] as string
    if (quote) {
      if (char === quote && (quote === "'" || text[at - 1] !== '\\')) quote = ''
    } else if (char === '\\') at += 1
    else if (char === '"' || char === "'") quote = char
    else if (char === '&' && (text[at - 1] === '>' || text[at + 1] === '>')) continue
    else {
      const separator = separators.find((candidate) => text.startsWith(candidate, at))
      // Has to come before the next check. With only "|" as separator, "a || b" would otherwise be
      // cut into "a" and "b" and look like a pipe.
      if (text.startsWith('||', at) && !separators.includes('||')) return null
      if (separator === undefined) continue
      pieces.push(text.slice(start, at))
      // The loop adds one more. In "a && b" the match is at 2, so `at` becomes 3 and the next
      // piece starts at 4.
      at += separator.length - 1
      start = at + 1
    }
  }
  if (quote) return null
  pieces.push(text.slice(start))
  // Empty pieces vanish, so a trailing ";" adds no step.
  return pieces.map((piece) => piece.trim()).filter((piece) => piece !== '')
}

/** An "&" that sends a step to the background, not one of "&&", "&>" or ">&". */
export function hasTopLevelBackgroundOperator(text: string): boolean {
  let quote = ''
  for (let at = 0; at < text.length; at += 1) {
    const char = text[at] as string
    if (quote) {
      if (char === quote && (quote === "'" || text[at - 1] !== '\\')) quote = ''
    } else if (char === '\\') at += 1
    else if (char === '"' || char === "'") quote = char
    else if (char === '&' && !'&>'.includes(text[at - 1] ?? ' ') && !'&>'.includes(text[at + 1] ?? ' ')) return true
  }
  return false
}

/**
 * A backslash before any other character stays in the word, which keeps `C:\Users` whole, while
 * `a\ b` becomes the one word "a b".
 */
const ESCAPABLE = /[\s"'\\<>();&|]/

export function tokenize(text: string): CommandToken[] | null {
  const tokens: CommandToken[] = []
  let token: CommandToken | null = null
  let quote = ''
  // Called as soon as a quote opens, so `""` still yields a word with empty text.
  const open = () => {
    token ??= { text: '', unquotedMeta: false, hasQuoted: false }
    return token
  }
  for (let at = 0; at < text.length; at += 1) {
    const char = text[at] as string
    if (quote) {
      if (char === quote) quote = ''
      else if (quote === '"' && char === '\\' && text[at + 1] === '"') {
        open().text += '"'
        at += 1
      } else open().text += char
    } else if (char === '"' || char === "'") {
      quote = char
      open().hasQuoted = true
    } else if (char === '\\') {
      const next = text[at + 1]
      if (next !== undefined && ESCAPABLE.test(next)) {
        open().text += next
        at += 1
      } else open().text += char
    } else if (isSpace(char)) {
      if (token) tokens.push(token)
      token = null
    } else {
      const current = open()
      current.text += char
      // Reached only outside quotes and for unescaped characters, so `">"` and `\>` never set the
      // flag.
      if ('<>('.includes(char)) current.unquotedMeta = true
    }
  }
  if (quote) return null
  if (token) tokens.push(token)
  return tokens
}
